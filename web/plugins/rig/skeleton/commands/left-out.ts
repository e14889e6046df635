import { App } from "../../../../core/app";
import type { Layer } from "../../../../core/records";
import { listOfLayers } from "../../../../core/text";
import { Skeleton } from "../../skeleton-api";
import { groupsOf } from "../binding/groups";
import { attachedTo, skeletonsOf } from "../figure/active";
import { isSkel } from "../figure/find";

const NO_NAMES =
  'Không có lớp / hình nào có tên bộ phận (vd "tay trái", "đầu", "đùi phải", "cẳng chân trái").';
const MAX_SHOWN_LAYERS = 3;

/** Whether the layer belongs to another skeleton, and the user hasn't selected it in order to move it to this one. */
export const staysElsewhere = (layer: Layer, skeleton: Layer): boolean => {
  const movers = skeletonsOf(layer);
  return movers.length > 0 && !movers.includes(skeleton) && !App.state.selection.includes(layer.id);
};

/** Returns why a layer with the name of a body part wasn't attached, as the end of a sentence. */
function reasonFor(layer: Layer, skeleton: Layer, bones: readonly string[]): string {
  const isAttached = attachedTo(skeleton);
  if (isAttached(layer) || groupsOf(layer).some(({ store }) => isAttached(store)))
    return "đã gắn vào bộ xương này";
  if (layer.locked) return "đang khóa";
  if (staysElsewhere(layer, skeleton)) return "thuộc bộ xương khác (chọn lớp rồi gắn lại để chuyển sang)";
  return bones.some((id) => Skeleton.isOn(skeleton, id)) ? "không gắn được" : "chưa có xương tương ứng";
}

/** Explains why no layer was attached to the skeleton by its name. */
export function whyNothingAttached(skeleton: Layer): string {
  const reasons = new Map<string, Layer[]>();
  for (const layer of App.project.layers) {
    const names = [layer, ...groupsOf(layer)].map(({ name }) => name);
    const bones = names.flatMap((name) => Skeleton.nameToBone(name) ?? []);
    if (isSkel(layer) || !bones.length) continue;
    const reason = reasonFor(layer, skeleton, bones);
    reasons.set(reason, [...(reasons.get(reason) ?? []), layer]);
  }
  if (!reasons.size) return NO_NAMES;
  const parts = [...reasons].map(([reason, layers]) => `${listOfLayers(layers, MAX_SHOWN_LAYERS)} ${reason}`);
  return `Không gắn thêm lớp nào: ${parts.join("; ")}.`;
}
