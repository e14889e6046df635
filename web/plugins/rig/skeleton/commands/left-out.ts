import { App } from "../../../../core/app";
import type { Layer } from "../../../../core/records";
import { listOfLayers } from "../../../../core/text";
import { eachClipOnce } from "../../../../model/pieces";
import { Skeleton } from "../../skeleton-api";
import { groupsOf } from "../binding/groups";
import { attachedTo, skeletonsOf } from "../figure/active";
import { isSkel } from "../figure/find";

const NO_NAMES =
  'Không có lớp / hình nào có tên bộ phận (vd "tay trái", "đầu", "đùi phải", "cẳng chân trái").';
const MAX_SHOWN_LAYERS = 3;

/** Layers that name at least this many bones are a figure, and not only single parts. */
const MIN_BONES_OF_FIGURE = 3;

const bonesNamedBy = (layer: Layer): string[] =>
  [layer, ...groupsOf(layer)].flatMap(({ name }) => Skeleton.nameToBone(name) ?? []);

/**
 * Returns a function that tells whether a layer stays where it is when layers are attached to the skeleton by their
 * names: it belongs to another figure, and the user hasn't selected it in order to move it to this skeleton.
 *
 * A figure may also be rigged without a skeleton. If it is the only one that the skeleton can be meant for, it doesn't
 * count as another figure.
 */
export function staysElsewhere(skeleton: Layer): (layer: Layer) => boolean {
  const { layers } = App.project;
  const isElsewhere = (layer: Layer) => {
    const movers = skeletonsOf(layer);
    return movers.length > 0 && !movers.includes(skeleton);
  };
  const isRigged = (layer: Layer) =>
    !skeletonsOf(layer).length && Boolean(App.CharRig?.rootOfLayer(layer, layers));
  const rigged = new Set(layers.filter(isRigged));
  const roots = [...rigged].filter(({ rig }) => rig?.root);
  // Some parts of the same figure may hang on the skeleton already.
  const partIds = new Set(roots.flatMap(({ rig }) => Object.values(rig?.parts ?? {})));
  const others = layers.filter(
    (layer) => !rigged.has(layer) && !partIds.has(layer.id) && !isElsewhere(layer),
  );
  const isOneOfSeveral =
    eachClipOnce(roots).length > 1 || new Set(others.flatMap(bonesNamedBy)).size >= MIN_BONES_OF_FIGURE;
  return (layer) =>
    !App.state.selection.includes(layer.id) && (isElsewhere(layer) || (isOneOfSeveral && rigged.has(layer)));
}

/** Returns why a layer with the name of a body part wasn't attached, as the end of a sentence. */
function reasonFor(layer: Layer, skeleton: Layer, stays: boolean): string {
  const isAttached = attachedTo(skeleton);
  if (isAttached(layer) || groupsOf(layer).some(({ store }) => isAttached(store)))
    return "đã gắn vào bộ xương này";
  if (layer.locked) return "đang khóa";
  if (stays) {
    const owner = skeletonsOf(layer).length ? "bộ xương" : "nhân vật";
    return `thuộc ${owner} khác (chọn lớp rồi gắn lại để chuyển sang)`;
  }
  return bonesNamedBy(layer).some((id) => Skeleton.isOn(skeleton, id))
    ? "không gắn được"
    : "chưa có xương tương ứng";
}

/** Explains why no layer was attached to the skeleton by its name. */
export function whyNothingAttached(skeleton: Layer): string {
  const reasons = new Map<string, Layer[]>();
  const stays = staysElsewhere(skeleton);
  for (const layer of App.project.layers) {
    if (isSkel(layer) || !bonesNamedBy(layer).length) continue;
    const reason = reasonFor(layer, skeleton, stays(layer));
    reasons.set(reason, [...(reasons.get(reason) ?? []), layer]);
  }
  if (!reasons.size) return NO_NAMES;
  const parts = [...reasons].map(([reason, layers]) => `${listOfLayers(layers, MAX_SHOWN_LAYERS)} ${reason}`);
  return `Không gắn thêm lớp nào: ${parts.join("; ")}.`;
}
