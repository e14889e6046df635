import { App } from "../../../../core/app";
import type { Layer } from "../../../../core/records";
import { listOfLayers } from "../../../../core/text";
import { eachClipOnce, isPiece } from "../../../../model/pieces";
import { Skeleton } from "../../skeleton-api";
import { groupsOf } from "../binding/groups";
import { attachedTo, skeletonsOf } from "../figure/active";
import { isSkel } from "../figure/find";
import { isWorn } from "./names";

const NO_NAMES =
  'Không có lớp / hình nào có tên bộ phận (vd "tay trái", "đầu", "đùi phải", "cẳng chân trái").';
const MAX_SHOWN_LAYERS = 3;
const MIN_BONES_OF_FIGURE = 3;

const namesIn = (layer: Layer): string[] => [layer, ...groupsOf(layer)].map(({ name }) => name);

const bonesIn = (names: readonly string[]): string[] =>
  names.flatMap((name) => Skeleton.nameToBone(name) ?? []);

const bonesNamedBy = (layer: Layer): string[] => bonesIn(namesIn(layer));

/**
 * Whether the layers are a figure of their own: their names mean several bones, among them the trunk. If all
 * of them are clothes, they are meant for another figure.
 */
function isFigure(layers: readonly Layer[]): boolean {
  const names = layers.flatMap(namesIn).filter((name) => Skeleton.nameToBone(name));
  const bones = new Set(bonesIn(names));
  return (
    bones.size >= MIN_BONES_OF_FIGURE && (bones.has("chest") || bones.has("hips")) && !names.every(isWorn)
  );
}

/**
 * Returns the main body part of the figure to which the layer belongs, if this figure is rigged without a
 * skeleton.
 */
const rootOf = (layer: Layer): Layer | null =>
  skeletonsOf(layer).length ? null : (App.CharRig?.rootOfLayer(layer, App.project.layers) ?? null);

/**
 * Users who have rigged a figure without a skeleton may want to attach the figure to a skeleton later. Returns the
 * main body parts of the figures that are going to be attached: those of the selected layers, or else the only rigged
 * figure. Returns an empty list if the user has probably created the skeleton for other layers.
 */
function riggedFiguresFor(skeleton: Layer): Layer[] {
  const selected = App.getSelectedLayers().flatMap((layer) => rootOf(layer) ?? []);
  if (selected.length) return selected;
  const { layers } = App.project;
  const isFree = ({ visible, locked }: Layer) => Boolean(visible && !locked);
  const roots = eachClipOnce(layers.filter((layer) => layer.rig?.root && rootOf(layer)));
  // Find the layers that belong to no rigged figure. Parts of a figure that are already attached to the skeleton are
  // recognised by the ids in `rig.parts`.
  const partIds = new Set(roots.flatMap(({ rig }) => Object.values(rig?.parts ?? {})));
  const parts = layers.filter(({ id }) => partIds.has(id));
  const others = layers.filter((layer) => !rootOf(layer) && !parts.some((part) => isPiece(part, layer)));
  const isCandidate = (layer: Layer) => {
    const movers = skeletonsOf(layer);
    return movers.length ? movers.includes(skeleton) : isFree(layer);
  };
  // If these other layers form a figure, the user has probably created the skeleton for them.
  if (isFigure(others.filter(isCandidate))) return [];
  const free = roots.filter(isFree);
  const figures = free.length ? free : roots;
  return figures.length > 1 ? [] : figures;
}

/**
 * Layers can be attached to the skeleton by their names. Returns a function that tells whether a layer must not be
 * attached, because it belongs to another figure. Layers that the user has selected are always attached.
 */
export function staysElsewhere(skeleton: Layer): (layer: Layer) => boolean {
  const figuresToAttach = riggedFiguresFor(skeleton);
  return (layer) => {
    if (App.state.selection.includes(layer.id)) return false;
    const movers = skeletonsOf(layer);
    if (movers.length) return !movers.includes(skeleton);
    const root = rootOf(layer);
    return root !== null && !figuresToAttach.some((one) => isPiece(root, one));
  };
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
