import { App } from "../../../core/app";
import { type Pair, pairOf } from "../../../core/geometry";
import type { Keyframe, Layer, PropValue } from "../../../core/records";
import { util } from "../../../core/util";
import { Renderer } from "../../../engine/renderer/api";
import { moveAnchor } from "../../../model/anchor";
import { Anim } from "../../../model/anim/api";
import { withoutAutoKey } from "../../../model/anim/auto-key";
import { isDriven } from "../../../model/anim/driven";
import { reframed } from "../../../model/project/api";
import { attachInPlace } from "../../../model/project/carriers";
import { MOVING_PROPS } from "../../../model/project/parents-motion";
import { PLACE } from "../../../model/project/standing";
import { newId } from "../../../model/refs";

/** State of a layer before another layer replaces it. `was` is a copy of the replaced layer. */
export interface ReplacedLayer {
  was: Layer;
  /** The layer's pivot in the composition at the time `t`. */
  joint: Pair;
  t: number;
}

export const rememberLayer = (layer: Layer, t: number): ReplacedLayer => ({
  was: { ...util.clone({ ...layer, rt: {} }), rt: {} },
  joint: pairOf(Renderer.anchorWorld(layer, t)),
  t,
});

/**
 * A new layer is going to replace all `layers`. Returns the one whose position and parent the new layer takes over: a
 * character's body part if there is exactly one, else a layer that is attached to a parent or bone.
 */
export function mainLayerOf(layers: readonly Layer[], t: number): Layer {
  const outermost = layers.filter((layer) => !layers.includes(Renderer.parentOf(layer, t)!));
  const parts = outermost.filter(({ rig }) => rig?.part);
  const attached = outermost.find((layer) => layer.inherited || Renderer.carriersOf(layer, t).length);
  return (parts.length === 1 ? parts[0] : attached) ?? outermost[0] ?? layers[0]!;
}

export const isMovedItself = (layer: Layer): boolean =>
  MOVING_PROPS.some((prop) => layer.keys[prop]?.length) || isDriven(layer, MOVING_PROPS);

const mapNumbers = (value: PropValue, change: (one: number, i: number) => number): PropValue =>
  Array.isArray(value) ? value.map(change) : change(value, 0);

/**
 * Converts keyframes of a replaced layer for the new layer. Positions and rotations are shifted by the difference of
 * the two layers' values, scales are multiplied by their ratio.
 */
function convertedKeys(
  prop: string,
  keys: readonly Keyframe[],
  oldValue: PropValue,
  newValue: PropValue,
): Keyframe[] {
  const [from, to] = [[oldValue].flat(), [newValue].flat()];
  const grows = prop === "scale";
  const factor = (i: number) => (grows ? to[i]! / (from[i] || 1) : 1);
  return keys.map((key) => ({
    ...util.clone(key),
    v: mapNumbers(key.v, (one, i) => (grows ? one * factor(i) : one + to[i]! - from[i]!)),
    // `md` is the part of the value that a motion, such as walking, has added.
    ...(key.md !== undefined && { md: mapNumbers(key.md, (one, i) => one * factor(i)) }),
  }));
}

/**
 * Copies the animation of the replaced layer (`was`) to the new layer. Both must turn about the same point, so the
 * new layer's pivot is moved to the pivot of the replaced layer (`joint`) first.
 */
function copyMovements(layer: Layer, { was, joint, t }: ReplacedLayer): void {
  const { x, y } = Renderer.toLocal(layer, t, ...joint);
  moveAnchor(layer, [x, y], t);
  const taken = PLACE.flatMap((prop) => {
    const keys = was.keys[prop] ?? [];
    if (!keys.length) return [];
    const convertedKeyframes = convertedKeys(prop, keys, Anim.valueRaw(was, prop, t)!, layer[prop]);
    layer.keys[prop] = convertedKeyframes.map((key) => ({ ...key, id: newId("k") }));
    return [{ from: was, prop, own: prop, keys: convertedKeyframes }];
  });
  reframed.each((one) => one.gotKeys?.(layer, taken));
}

/**
 * Gives a layer the role that the replaced layer had as a body part of a character. Motions find body parts through a
 * list in the root layer, so this list is updated.
 */
function becomeBodyPart(layer: Layer, { rig, id }: Layer): void {
  if (!rig) return;
  layer.rig = util.clone(rig);
  delete App.findLayer(id)?.rig;
  for (const { rig: other } of App.project.layers) {
    for (const [part, named] of Object.entries(other?.parts ?? {}))
      if (named === id) Object.assign(other!.parts!, { [part]: layer.id });
  }
  const { comp } = App.project;
  if (comp.rig?.rootId === id) comp.rig.rootId = layer.id;
}

/**
 * Attaches the new layer to the parent or bone of the replaced layer (`was`). If `moving` is true, the new layer also
 * gets the replaced layer's own animation.
 */
export function takePlace(layer: Layer, replaced: ReplacedLayer, { moving = true } = {}): void {
  const { was, t } = replaced;
  withoutAutoKey(() => {
    attachInPlace(was, layer, t);
    if (moving && !was.keys["anchor"]?.length) copyMovements(layer, replaced);
  });
  becomeBodyPart(layer, was);
}

/**
 * Removes the layer's own animation and keeps its pose at the time `t`. Does nothing if the layer's pivot (`anchor`)
 * is animated.
 */
export function removeMovements(layer: Layer, t: number): void {
  for (const prop of layer.keys["anchor"]?.length ? [] : PLACE) {
    if (!layer.keys[prop]?.length) continue;
    Anim.setStatic(layer, prop, Anim.valueRaw(layer, prop, t)!);
    layer.keys[prop] = [];
  }
}
