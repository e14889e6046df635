import { App } from "../../../../core/app";
import type { Layer } from "../../../../core/records";
import { withoutAutoKey } from "../../../../model/anim/auto-key";
import { freeFromParents } from "../../../../model/project/carriers";
import { UI } from "../../../../ui/api";
import { OWN_SIDES } from "../../../../ui/own-sides";
import { Skeleton, type SkeletonApi } from "../../skeleton-api";
import { groupsOf } from "../binding/groups";
import { canAttachLayer } from "../binding/layers";
import { restackSides } from "../binding/order";
import { BY } from "../figure/tables";
import { isSided, SWAP, staying, swapSides } from "./sides";

const NO_SKELETON = 'Chưa có bộ xương. Dùng "Tạo bộ xương ảo..." trước.';
const NO_NAMES =
  'Không có lớp / hình nào có tên bộ phận (vd "tay trái", "đầu", "đùi phải", "cẳng chân trái").';
const MOST_NOTES = 4;

function boneOf(name: string, s: Layer): string | null {
  const id = Skeleton.nameToBone(name);
  return id && Skeleton.isOn(s, id) ? id : null;
}

/** Hangs the layer, or else its groups, on the bones that they are named after; answers what went where. */
function attach(layer: Layer, s: Layer): string[] {
  if (layer.bone?.s === s.id) return [];
  const bone = boneOf(layer.name, s);
  if (bone) return Skeleton.attachRigid(layer, s, bone) ? [`${layer.name} → ${BY[bone]!.label}`] : [];
  return groupsOf(layer).flatMap(({ id, name, store }) => {
    const own = store.bone ? null : boneOf(name, s);
    if (!own || !Skeleton.attachGroup(layer, id, s, own)) return [];
    return `${layer.name} › ${name} → ${BY[own]!.label}`;
  });
}

const hangsOnSide = (s: Layer): boolean =>
  App.project.layers.some((layer) =>
    [layer.bone, ...groupsOf(layer).map(({ store }) => store.bone)].some(
      (bone) => bone?.s === s.id && isSided(bone.b ?? ""),
    ),
  );

export const byName = {
  autoAttachByName() {
    const s = Skeleton.activeSkel();
    if (!s) {
      UI.toast(NO_SKELETON, "warn");
      return 0;
    }
    const done = App.edit("Gắn theo tên lớp vào bộ xương", () => {
      const notes = staying((free) => {
        const coming = free.filter(
          (layer) => layer.bone?.s !== s.id && boneOf(layer.name, s) && canAttachLayer(layer, s),
        );
        withoutAutoKey(() => freeFromParents(coming, { motion: true }));
        return free.flatMap((layer) => attach(layer, s));
      });
      restackSides(s);
      return notes;
    });
    if (!done.length) UI.toast(NO_NAMES, "warn");
    else {
      if (hangsOnSide(s)) UI.toast(OWN_SIDES, undefined, { label: SWAP, run: swapSides });
      const list = done.slice(0, MOST_NOTES).join(", ") + (done.length > MOST_NOTES ? "…" : "");
      UI.toast(`Đã gắn ${done.length} mục theo tên: ${list}`, "ok");
    }
    return done.length;
  },
} satisfies Partial<SkeletonApi>;
