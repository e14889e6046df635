import { App } from "../../../../core/app";
import type { Layer } from "../../../../core/records";
import { withoutAutoKey } from "../../../../model/anim/auto-key";
import { freeFromParents } from "../../../../model/project/leaving";
import { UI } from "../../../../ui/api";
import { OWN_SIDES } from "../../../../ui/own-sides";
import { Skeleton, type SkeletonApi } from "../../skeleton-api";
import { groupsOf } from "../binding/groups";
import { canAttachLayer } from "../binding/layers";
import { restackSides } from "../binding/order";
import { attachedTo } from "../figure/active";
import { BONE_BY_ID } from "../figure/tables";
import { staysElsewhere, whyNothingAttached } from "./left-out";
import { isSided, keepingPictures, SWAP_LABEL, swapSides } from "./sides";

const NO_SKELETON = 'Chưa có bộ xương. Dùng "Tạo bộ xương ảo..." trước.';
const MAX_SHOWN_BINDINGS = 4;

function boneOf(name: string, skeleton: Layer): string | null {
  const id = Skeleton.nameToBone(name);
  return id && Skeleton.isOn(skeleton, id) ? id : null;
}

/**
 * Attaches the layer to the bone that its name stands for. If there is no such bone, attaches each of the layer's
 * groups by the name of the group. Returns a description of each binding.
 */
function attach(layer: Layer, skeleton: Layer): string[] {
  if (attachedTo(skeleton)(layer)) return [];
  const bone = boneOf(layer.name, skeleton);
  if (bone)
    return Skeleton.attachRigid(layer, skeleton, bone) ? [`${layer.name} → ${BONE_BY_ID[bone]!.label}`] : [];
  return groupsOf(layer).flatMap(({ id, name, store }) => {
    const boneOfGroup = store.bone ? null : boneOf(name, skeleton);
    if (!boneOfGroup || !Skeleton.attachGroup(layer, id, skeleton, boneOfGroup)) return [];
    return `${layer.name} › ${name} → ${BONE_BY_ID[boneOfGroup]!.label}`;
  });
}

/** Whether pictures are attached to left or right bones of the skeleton, such as the bones of an arm. */
function hasPicturesOnSides(skeleton: Layer): boolean {
  const isAttached = attachedTo(skeleton);
  return App.project.layers.some((layer) =>
    [layer, ...groupsOf(layer).map(({ store }) => store)].some(
      (item) => isAttached(item) && isSided(item.bone?.b ?? ""),
    ),
  );
}

export const byName = {
  autoAttachByName() {
    const skeleton = Skeleton.activeSkel();
    if (!skeleton) {
      UI.toast(NO_SKELETON, "warn");
      return 0;
    }
    const done = App.edit("Gắn theo tên lớp vào bộ xương", () => {
      const stays = staysElsewhere(skeleton);
      const notes = keepingPictures((movable) => {
        const free = movable.filter((layer) => !stays(layer));
        const isAttached = attachedTo(skeleton);
        const coming = free.filter(
          (layer) => !isAttached(layer) && boneOf(layer.name, skeleton) && canAttachLayer(layer, skeleton),
        );
        withoutAutoKey(() => freeFromParents(coming, { motion: true }));
        return free.flatMap((layer) => attach(layer, skeleton));
      });
      restackSides(skeleton);
      return notes;
    });
    if (!done.length) UI.toast(whyNothingAttached(skeleton), "warn");
    else {
      if (hasPicturesOnSides(skeleton)) UI.toast(OWN_SIDES, undefined, { label: SWAP_LABEL, run: swapSides });
      const list =
        done.slice(0, MAX_SHOWN_BINDINGS).join(", ") + (done.length > MAX_SHOWN_BINDINGS ? "…" : "");
      UI.toast(`Đã gắn ${done.length} mục theo tên: ${list}`, "ok");
    }
    return done.length;
  },
} satisfies Partial<SkeletonApi>;
