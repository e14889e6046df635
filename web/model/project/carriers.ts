/**
 * A layer can be moved by a parent layer, by the bone of a skeleton (`frameSources`) or by a path (`placeSources`).
 * This code calls them the layer's carriers. The functions here tell which of several layers an edit must change,
 * because some of them may carry others, and attach a new layer to the carriers of those that it replaces.
 * `leaving.ts` detaches layers from their carriers.
 */

import { App } from "../../core/app";
import type { Layer } from "../../core/records";
import { util } from "../../core/util";
import { withoutAutoKey } from "../anim/auto-key";
import { frameSources, placeSources } from "./api";
import { isCharacterOpen } from "./figure-parts";
import { keepInPlace } from "./hanging";
import { copyInherited } from "./inheriting";
import type { PlaceProp } from "./standing";

/**
 * Returns everything that moves the layer along at time `t`: its parent, the skeleton to whose bone it is attached, the
 * layer whose path it follows, and whatever moves these. `prop` is the property that moves along: a path changes a
 * layer's position, but not its scale.
 */
function allCarriersOf(layer: Layer, t: number, prop: PlaceProp): Set<Layer> {
  const found = new Set<Layer>();
  const follow = (start: Layer): void => {
    for (const one of [start, ...App.Renderer.carriersOf(start, t)]) {
      if (found.has(one)) return;
      found.add(one);
      placeSources.each((source) => {
        const carrier = source.carrier?.(one, t, prop);
        if (carrier) follow(carrier);
      });
    }
  };
  follow(layer);
  found.delete(layer);
  return found;
}

/**
 * Returns those layers that an edit must move, scale or rotate in order to change all of them alike. Leaves out layers
 * that are carried by another one of them at time `t`, because they would change twice. `prop` is the edited property.
 */
export function outermost(layers: readonly Layer[], t: number, prop: PlaceProp = "pos"): Layer[] {
  const all = new Set(layers);
  return layers.filter((layer) => ![...allCarriersOf(layer, t, prop)].some((one) => all.has(one)));
}

/**
 * Returns the layer that an edit of all `layers` must change in order to change `layer`, one of them: the outermost one
 * that carries it at time `t`, or `layer` itself.
 */
export const outermostFor = (layer: Layer, layers: readonly Layer[], t: number): Layer =>
  App.Renderer.carriersOf(layer, t).findLast((carrier) => layers.includes(carrier)) ?? layer;

/**
 * Sorts layers so that each comes after those that carry it at time `t`. Use this order to give every layer its own
 * place in the frame: whoever moves a carrier later would move the finished layers again.
 */
export function parentsFirst(layers: readonly Layer[], t: number): Layer[] {
  const depths = new Map(layers.map((layer) => [layer, allCarriersOf(layer, t, "pos").size]));
  return layers.toSorted((a, b) => depths.get(a)! - depths.get(b)!);
}

/**
 * Attaches the layer `to` to the same parent or bone as the layer `from`, and gives it the same track matte. Both
 * layers must already have the same position, scale and rotation. `from` may also be a copy of a layer's data that
 * was made before an edit.
 */
export function attachAlike(from: Readonly<Layer>, to: Layer): void {
  to.parent = App.Renderer.parentOf(from, from.start)?.id ?? null;
  copyInherited(from, to);
  frameSources.each((source) => source.handOn(from, to));
  if (isCharacterOpen()) to.figurePart = true;
  // Keep the matte only if it is in the open composition. An edit may have moved the matte to another composition,
  // together with the layer `from`.
  if (from.matte && App.getLayer(from.matte.src)) to.matte = util.clone(from.matte);
}

/**
 * Makes `to` move like `from`, from which it was created: attaches it to the same parent, bone and path. Both must
 * already have the same values, keyframes and expressions.
 */
export function attachAndMoveAlike(from: Readonly<Layer>, to: Layer): void {
  attachAlike(from, to);
  placeSources.each((source) => source.handOn(from, to));
}

/**
 * Attaches a layer to the same parent or bone as another one. The layer's property values are converted so that its
 * picture stays in place at time `t`.
 */
export function attachInPlace(other: Readonly<Layer>, layer: Layer, t = App.state.time): void {
  const settle = keepInPlace(layer, t);
  attachAlike(other, layer);
  withoutAutoKey(settle);
}
