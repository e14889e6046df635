import type { Layer } from "../../../core/records";
import { Renderer } from "../../../engine/renderer/api";
import { Project } from "../../../model/project/api";
import { hold } from "../../../model/project/hanging";
import { dropInherited } from "../../../model/project/inherited";
import { besideOthers } from "../../../model/project/parents-motion";

/** Smaller differences are the rounding of the matrices. */
const SAME = 1e-3;
const PLACE = ["pos", "scale", "rotation", "anchor"];

/** What the layer has inherited from its former parents it gets from the new ones. */
export function leaveMoves(layer: Layer, t: number): void {
  if (!layer.inherited) return;
  const settle = hold(layer, t);
  dropInherited(layer);
  settle();
}

/**
 * Hangs a layer that lies on a part on it. Who has animated both has made them move together: the layer would move
 * twice, and stays as it is.
 */
export function hangAlong(layer: Layer, parent: Layer, t: number): void {
  const times = PLACE.flatMap((prop) => (layer.keys[prop] ?? []).map((key) => key.t));
  const now = Renderer.childMatrix(parent, t);
  const isStill = (time: number) =>
    Renderer.childMatrix(parent, time).every((value, i) => Math.abs(value - now[i]!) < SAME);
  if (!times.every(isStill)) return;
  const settle = layer.inherited && besideOthers(layer, [parent], t);
  Project.setParent(layer, parent);
  leaveMoves(layer, t);
  settle?.();
}
