/**
 * A layer can be moved by a parent layer, by the bone of a skeleton (`frameSources`) or by a path (`placeSources`).
 * This code calls them the layer's carriers. The functions here tell which of several layers an edit must change,
 * because some of them may carry others, and attach a new layer to the carriers of those that it replaces.
 * `leaving.ts` detaches layers from their carriers.
 */

import { App } from "../../core/app";
import { pairOf } from "../../core/geometry";
import type { Layer } from "../../core/records";
import { util } from "../../core/util";
import { withoutAutoKey } from "../anim/auto-key";
import { originOf } from "../pieces";
import { passRefsOn, refs } from "../refs";
import { Tracks } from "../tracks/api";
import { frameSources, Project, placeSources } from "./api";
import { isCharacterOpen } from "./figure-parts";
import { keepInPlace } from "./hanging";
import { copyInherited } from "./inheriting";
import { leaveCarriers } from "./leaving";
import { copyMovements, isMovedItself, turnAbout } from "./movements";
import { cutLike, makeWholeInside } from "./regrow";
import type { PlaceProp } from "./standing";

/**
 * Returns everything whose movement changes the property `prop` of the layer at time `t`: the layer's parent, the
 * skeleton to whose bone it is attached, the layer whose path it follows, and whatever moves these. A path changes a
 * layer's position, for example, but not its scale.
 */
export function allCarriersOf(layer: Layer, t: number, prop: PlaceProp): Set<Layer> {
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
 * When all `layers` are edited together, a layer that is attached to another one of them isn't changed itself, but
 * follows the other one. Returns the layer that `layer` follows in this way, or `layer` itself if it follows none.
 */
export const outermostFor = (layer: Layer, layers: readonly Layer[], t: number): Layer =>
  App.Renderer.carriersOf(layer, t).findLast((carrier) => layers.includes(carrier)) ?? layer;

/**
 * Sorts layers so that each comes after its parents and everything else that moves it at time `t`. Use this order to
 * move layers one by one: a parent that is moved later would move its finished children again.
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

const rolesOf = (layer: Layer) => refs.sorted().flatMap(({ role }) => (role?.has(layer) ? [role] : []));

/** Whether other layers need this one, because it is a body part of a character, for example. */
export const hasRole = (layer: Layer): boolean => rolesOf(layer).length > 0;

/**
 * A new layer is going to replace all `layers`. Returns the one whose position and parent the new layer takes over: the
 * one that has a role, such as a body part, if there is exactly one; else a layer that hangs on a parent or bone.
 */
export function mainLayerOf(layers: readonly Layer[], t: number): Layer {
  const free = outermost(layers, t);
  const parts = free.filter(hasRole);
  return (
    (parts.length === 1 ? parts[0] : free.find((layer) => isAttached(layer, t))) ?? free[0] ?? layers[0]!
  );
}

const isAttached = (layer: Layer, t: number): boolean =>
  Boolean(layer.inherited) || App.Renderer.carriersOf(layer, t).length > 0;

/**
 * Remembers which layers use one of the layers `old` as their matte. The returned function gives all of them a new
 * matte.
 */
function rememberMattes(old: readonly Layer[]): (matte: Layer) => void {
  const ids = new Set(old.map(({ id }) => id));
  const users = App.project.layers
    .filter((layer) => !old.includes(layer) && ids.has(layer.matte?.src ?? ""))
    .map((layer) => ({
      layer,
      mode: layer.matte!.mode,
      isRow: Boolean(layer.row && Tracks.meta(layer.row)?.matte),
    }));
  return (matte) => {
    for (const { layer, mode, isRow } of users) {
      if (isRow) Tracks.setRowMatte(layer.row!, matte, { mode });
      else layer.matte = { src: matte.id, mode };
      matte.visible = false;
    }
  };
}

interface ReplaceOptions {
  /**
   * Whether the new layer moves like one of the old layers, which `mainLayerOf` chooses. Default: only if that old
   * layer has a role, such as a body part of a character.
   */
  moving?: boolean;
  /**
   * Whether the new layer becomes the parent of the old layers' children, and the matte of the layers that used the
   * old ones as mattes. Default: yes.
   */
  followers?: boolean;
}

/**
 * Replaces several layers by a new one at time `t`. `make` creates the new layer where it must be visible, and
 * deletes, hides or moves away the old ones. The new layer is then attached to the same parent or bone and turns
 * about the same joint, and references to the old layers lead to it. Call this inside an edit.
 */
export function replaceLayers<T extends Layer | null>(
  old: readonly Layer[],
  make: () => T,
  t: number,
  { followers = true, moving }: ReplaceOptions = {},
): T {
  const cutAsBefore = cutLike(old);
  makeWholeInside(old);
  const main = mainLayerOf(old, t);
  const isMoving = moving ?? hasRole(main);
  const carried = followers ? carriedBy(old, isMoving ? main : null) : [];
  const takeMattes = followers ? rememberMattes(old) : null;
  const giveRoles = rolesOf(main).map((role) => role.release(main, t));
  const was: Layer = { ...util.clone({ ...main, rt: {} }), rt: {} };
  const joint = isAttached(main, t) || isMoving ? pairOf(App.Renderer.anchorWorld(main, t)) : null;
  return withoutAutoKey(() => {
    leaveCarriers(carried, { motion: false, t });
    const by = make();
    if (!by) return by;
    by.origin = originOf(was);
    attachInPlace(was, by, t);
    if (joint && !was.keys["anchor"]?.length) {
      turnAbout(by, joint, t);
      if (isMoving) copyMovements(was, by, t);
    }
    for (const layer of carried) Project.setParent(layer, by);
    for (const give of giveRoles) give(by);
    takeMattes?.(by);
    passRefsOn(new Map(old.map(({ id }) => [id, by.id])), { instead: true });
    // The old layers may still be there, for example hidden.
    for (const layer of [by, ...old]) if (App.project.layers.includes(layer)) cutAsBefore(layer);
    return by;
  });
}

/**
 * The `old` layers are about to be replaced by a new one. Returns the layers that become its children, because their
 * parent is one of the old layers.
 *
 * The new layer takes over the animation of one old layer, `mover`. Children of other animated layers are left out,
 * because they would no longer follow the animation of their parent.
 */
function carriedBy(old: readonly Layer[], mover: Layer | null): Layer[] {
  const parents = old.filter((layer) => layer === mover || !isMovedItself(layer));
  const isChild = ({ parent }: Layer) => parents.some(({ id }) => id === parent);
  return App.project.layers.filter((layer) => !old.includes(layer) && isChild(layer));
}
