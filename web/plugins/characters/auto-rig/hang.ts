import type { Layer } from "../../../core/records";
import { Renderer } from "../../../engine/renderer/api";
import { Project } from "../../../model/project/api";
import { keepInPlace } from "../../../model/project/hanging";
import { dropInherited } from "../../../model/project/inherited";
import { withoutParentsMovement } from "../../../model/project/parents-motion";

/** Largest difference between two matrices that counts as a rounding error. */
const MATRIX_TOLERANCE = 1e-3;
const PLACE = ["pos", "scale", "rotation", "anchor"];

/**
 * Removes movements that the layer has taken over from former parents, so that only its new parent moves it. The
 * layer stays in place at time `t`.
 */
export function dropInheritedMoves(layer: Layer, t: number): void {
  if (!layer.inherited) return;
  const restorePlace = keepInPlace(layer, t);
  dropInherited(layer);
  restorePlace();
}

/**
 * Makes a layer a child of the body part on which it lies, such as a hat on the head.
 *
 * If the layer has its own animation and the part moves during it, the user has probably animated both to move
 * together. A parent would then move the layer twice, so nothing changes.
 */
export function attachToPart(layer: Layer, parent: Layer, t: number): void {
  const times = PLACE.flatMap((prop) => (layer.keys[prop] ?? []).map((key) => key.t));
  const now = Renderer.childMatrix(parent, t);
  const isStill = (time: number) =>
    Renderer.childMatrix(parent, time).every((value, i) => Math.abs(value - now[i]!) < MATRIX_TOLERANCE);
  if (!times.every(isStill)) return;
  // An animated layer must keep exactly the movement that the user gave it. If its new parent moves too, `restorePlace`
  // adds keyframes to the layer that cancel the parent's movement.
  const restorePlace = withoutParentsMovement(layer, [parent], t);
  Project.setParent(layer, parent);
  dropInheritedMoves(layer, t);
  restorePlace();
}
