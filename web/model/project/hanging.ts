import { App } from "../../core/app";
import { invMat, isMirror, mulMat } from "../../core/geometry";
import type { Layer, Matrix } from "../../core/records";
import { Anim } from "../anim/api";
import { reframed } from "./api";
import { reframeInherited } from "./inherited";
import { recordMotion } from "./parents-motion";
import { changeAll, isFlat, PLACE, type Place, placeThrough, showAs, shownPlace } from "./standing";

/**
 * Converts the layer's values and keyframes after its parent or bone has changed. `frame` is the transform from the
 * old reference frame to the new one. `place` is where the layer was visible at time `t`.
 */
function convertValues(layer: Layer, frame: Matrix, place: Place, t: number): void {
  const goal = placeThrough(frame, place);
  const side = isMirror(frame) ? -1 : 1;
  const { scale: size } = placeThrough(frame, { ...place, scale: [1, 1] });
  const turn = goal.rotation[0]! - side * place.rotation[0]!;
  changeAll(layer, "pos", (pos) => placeThrough(frame, { ...place, pos }).pos);
  changeAll(layer, "scale", (scale) => scale.map((one, i) => one * size[i]!));
  changeAll(layer, "rotation", ([angle]) => [side * angle! + turn]);
  reframed.each((one) => one.run(layer, frame));
  for (const prop of PLACE) showAs(layer, prop, goal[prop], t);
}

/** Runs `change`. If automatic keyframing is on, the changed properties get keyframes. */
function withAutoKey(layer: Layer, t: number, change: () => void): void {
  const before = PLACE.map((prop) => layer[prop]);
  change();
  if (!App.state.autoKey) return;
  for (const [i, prop] of PLACE.entries())
    if (layer[prop] !== before[i] && !Anim.hasKeys(layer, prop)) Anim.setKey(layer, prop, t, layer[prop]);
}

/**
 * Call this before a layer gets another parent or bone, and the returned function afterwards. The function converts the
 * layer's values and keyframes, so that the picture stays in place at time `t`. If a copy of the layer is passed to the
 * function, it converts the copy instead.
 *
 * If `maxFrames` isn't 0, the layer also gets keyframes that repeat the movement of its old parent, at most this many
 * for each property. If `whole` is set too, these keyframes also repeat the movement of its old bone or path.
 */
export function keepInPlace(
  layer: Layer,
  t: number,
  { maxFrames = 0, whole = false } = {},
): (copy?: Layer) => void {
  const { parentMatrix } = App.Renderer;
  const before = parentMatrix(layer, t);
  const place = shownPlace(layer, t);
  const { inherited } = layer;
  const moved = maxFrames ? recordMotion(layer, t, maxFrames, whole) : null;
  return (target = layer) => {
    const now = parentMatrix(target, t);
    if (isFlat(before) || isFlat(now)) return;
    const frame = mulMat(invMat(now), before);
    withAutoKey(target, t, () => {
      // `inherited` contains movements that the layer keeps from former parents. They must be relative to its new
      // parent. If the edit has replaced `inherited`, this is already the case.
      if (target !== layer || inherited === layer.inherited) reframeInherited(target, frame, t);
      convertValues(target, frame, place, t);
      moved?.(target);
    });
  };
}

/**
 * Moves the layer, including all keyframes, so that its transform in the composition is `world` at time `t`. If the
 * layer is attached to a bone, the bone's position at the time `carriedAt` counts. A fixed time leaves out the bone's
 * movement.
 */
export function placeAt(layer: Layer, world: Matrix, t: number, carriedAt = t): void {
  const { parentMatrix, localMatrix } = App.Renderer;
  const [now, own] = [parentMatrix(layer, t, carriedAt), localMatrix(layer, t)];
  if (isFlat(now) || isFlat(own)) return;
  const frame = mulMat(mulMat(invMat(now), world), invMat(own));
  withAutoKey(layer, t, () => {
    reframeInherited(layer, frame, t);
    convertValues(layer, frame, shownPlace(layer, t), t);
  });
}
