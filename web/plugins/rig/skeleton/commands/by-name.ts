import { App } from "../../../../core/app";
import type { Layer, Matrix } from "../../../../core/records";
import { Renderer } from "../../../../engine/renderer/api";
import { withoutAutoKey } from "../../../../model/anim/auto-key";
import { UI } from "../../../../ui/api";
import { Skeleton, type SkeletonApi } from "../../skeleton-api";
import { groupsOf } from "../binding/groups";
import { restackSides } from "../binding/order";
import { keepWorld } from "../binding/place";
import { isSkel } from "../figure/find";
import { BY } from "../figure/tables";

const NO_SKELETON = 'Chưa có bộ xương. Dùng "Tạo bộ xương ảo..." trước.';
const NO_NAMES =
  'Không có lớp / hình nào có tên bộ phận (vd "tay trái", "đầu", "đùi phải", "cẳng chân trái").';
const MOST_NOTES = 4;
const SAME_PLACE = 1e-6;

/** Hangs the layer, or else its groups, on the bones that they are named after; answers what went where. */
function attach(layer: Layer, s: Layer): string[] {
  const boneOf = (name: string) => {
    const id = Skeleton.nameToBone(name);
    return id && Skeleton.isOn(s, id) ? id : null;
  };
  if (layer.bone?.s === s.id) return [];
  const bone = boneOf(layer.name);
  if (bone) return Skeleton.attachRigid(layer, s, bone) ? [`${layer.name} → ${BY[bone]!.label}`] : [];
  return groupsOf(layer).flatMap(({ id, name, store }) => {
    const own = store.bone ? null : boneOf(name);
    if (!own || !Skeleton.attachGroup(layer, id, s, own)) return [];
    return `${layer.name} › ${name} → ${BY[own]!.label}`;
  });
}

function keepPlace(layer: Layer, place: Matrix): void {
  const { time } = App.state;
  const now = Renderer.worldMatrix(layer, time);
  if (layer.bone && now.some((value, i) => Math.abs(value - place[i]!) > SAME_PLACE))
    withoutAutoKey(() => keepWorld(layer, place, time));
}

export const byName = {
  autoAttachByName() {
    const s = Skeleton.activeSkel();
    if (!s) {
      UI.toast(NO_SKELETON, "warn");
      return 0;
    }
    const done = App.edit("Gắn theo tên lớp vào bộ xương", () => {
      const free = App.project.layers.filter((layer) => !isSkel(layer) && !layer.locked);
      const places = free.map((layer) => Renderer.worldMatrix(layer, App.state.time));
      const notes = free.flatMap((layer) => attach(layer, s));
      // Freeing one limb may end what bent the others: a chain that reaches for a target.
      for (const [i, layer] of free.entries()) keepPlace(layer, places[i]!);
      restackSides(s);
      return notes;
    });
    if (!done.length) UI.toast(NO_NAMES, "warn");
    else {
      const list = done.slice(0, MOST_NOTES).join(", ") + (done.length > MOST_NOTES ? "…" : "");
      UI.toast(`Đã gắn ${done.length} mục theo tên: ${list}`, "ok");
    }
    return done.length;
  },
} satisfies Partial<SkeletonApi>;
