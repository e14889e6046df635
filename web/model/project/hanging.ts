import { App } from "../../core/app";
import { invMat, isMirror, mulMat } from "../../core/geometry";
import type { Layer, Matrix } from "../../core/records";
import { Anim } from "../anim/api";
import { reframed } from "./api";
import { reframeInherited } from "./inherited";
import { motionOf } from "./parents-motion";
import { changeAll, isFlat, PLACE, type Place, placeThrough, showAs, shownPlace } from "./standing";

/**
 * Gives the layer, with all its keyframes, the values that it needs after a change of what it hangs on: `frame` leads
 * from there to what it hangs on now. It was shown at `place` at that time.
 */
function reframe(layer: Layer, frame: Matrix, place: Place, t: number): void {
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

/** While changes are keyed by themselves, what has changed and is without keyframes afterwards gets one. */
function keying(layer: Layer, t: number, change: () => void): void {
  const before = PLACE.map((prop) => layer[prop]);
  change();
  if (!App.state.autoKey) return;
  for (const [i, prop] of PLACE.entries())
    if (layer[prop] !== before[i] && !Anim.hasKeys(layer, prop)) Anim.setKey(layer, prop, t, layer[prop]);
}

/**
 * Notes where a layer stands. The answer leaves its picture there after what it hangs on has changed, and takes all
 * keyframes along: an animated layer goes on moving as before, with so many `moments` also as its parents moved it then.
 * `whole`: and as bones, paths and the like did. A copy that hangs elsewhere can be given instead.
 */
export function hold(layer: Layer, t: number, { moments = 0, whole = false } = {}): (copy?: Layer) => void {
  const { parentMatrix } = App.Renderer;
  const before = parentMatrix(layer, t);
  const place = shownPlace(layer, t);
  const { inherited } = layer;
  const moved = moments ? motionOf(layer, t, moments, whole) : null;
  return (one = layer) => {
    const now = parentMatrix(one, t);
    if (isFlat(before) || isFlat(now)) return;
    const frame = mulMat(invMat(now), before);
    keying(one, t, () => {
      // What the layer has inherited only now counts from here already.
      if (one !== layer || inherited === layer.inherited) reframeInherited(one, frame, t);
      reframe(one, frame, place, t);
      moved?.(one);
    });
  };
}

/**
 * Puts the layer, with all its keyframes, where it fills this place of the composition, whatever it hangs on. Bones and
 * the like stand as at `carriedAt`.
 */
export function standAt(layer: Layer, world: Matrix, t: number, carriedAt = t): void {
  const { parentMatrix, localMatrix } = App.Renderer;
  const [now, own] = [parentMatrix(layer, t, carriedAt), localMatrix(layer, t)];
  if (isFlat(now) || isFlat(own)) return;
  const frame = mulMat(mulMat(invMat(now), world), invMat(own));
  keying(layer, t, () => {
    reframeInherited(layer, frame, t);
    reframe(layer, frame, shownPlace(layer, t), t);
  });
}
