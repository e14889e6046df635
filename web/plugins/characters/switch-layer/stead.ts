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
import { hangBeside } from "../../../model/project/carriers";
import { MOVERS } from "../../../model/project/parents-motion";
import { PLACE } from "../../../model/project/standing";
import { newId } from "../../../model/refs";

/** A layer as it was before another one takes its place. */
export interface Stead {
  was: Layer;
  /** Where it turned, in the composition, and when. */
  joint: Pair;
  t: number;
}

export const noteStead = (layer: Layer, t: number): Stead => ({
  was: { ...util.clone({ ...layer, rt: {} }), rt: {} },
  joint: pairOf(Renderer.anchorWorld(layer, t)),
  t,
});

/** The layer whose place counts: a part of the figure, or else the lowest that hangs on anything but the others. */
export function leaderOf(layers: readonly Layer[], t: number): Layer {
  const free = layers.filter((layer) => !layers.includes(Renderer.parentOf(layer, t)!));
  const parts = free.filter(({ rig }) => rig?.part);
  const hung = free.find((layer) => layer.inherited || Renderer.carriersOf(layer, t).length);
  return (parts.length === 1 ? parts[0] : hung) ?? free[0] ?? layers[0]!;
}

export const isMovedItself = (layer: Layer): boolean =>
  MOVERS.some((prop) => layer.keys[prop]?.length) || isDriven(layer, MOVERS);

const each = (value: PropValue, change: (one: number, i: number) => number): PropValue =>
  Array.isArray(value) ? value.map(change) : change(value, 0);

/** The values of one layer on another that stands otherwise: turned and moved by as much, grown by the same factor. */
function movedAlike(prop: string, keys: readonly Keyframe[], then: PropValue, now: PropValue): Keyframe[] {
  const [from, to] = [[then].flat(), [now].flat()];
  const grows = prop === "scale";
  const factor = (i: number) => (grows ? to[i]! / (from[i] || 1) : 1);
  return keys.map((key) => ({
    ...util.clone(key),
    v: each(key.v, (one, i) => (grows ? one * factor(i) : one + to[i]! - from[i]!)),
    ...(key.md !== undefined && { md: each(key.md, (one, i) => one * factor(i)) }),
  }));
}

/** The layer makes the other one's own movements, about the same joint. */
function moveLike(layer: Layer, { was, joint, t }: Stead): void {
  const { x, y } = Renderer.toLocal(layer, t, ...joint);
  moveAnchor(layer, [x, y], t);
  const taken = PLACE.flatMap((prop) => {
    const keys = was.keys[prop] ?? [];
    if (!keys.length) return [];
    const own = movedAlike(prop, keys, Anim.valueRaw(was, prop, t)!, layer[prop]);
    layer.keys[prop] = own.map((key) => ({ ...key, id: newId("k") }));
    return [{ from: was, prop, own: prop, keys: own }];
  });
  reframed.each((one) => one.gotKeys?.(layer, taken));
}

/** The layer is the part that the other one was: motions find it by the root of the figure. */
function becomePart(layer: Layer, { rig, id }: Layer): void {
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

/** Hangs a layer where another one hung, and leaves its picture where it is at that time. */
export function takePlace(layer: Layer, stead: Stead, { moving = true } = {}): void {
  const { was, t } = stead;
  withoutAutoKey(() => {
    hangBeside(was, layer, t);
    if (moving && !was.keys["anchor"]?.length) moveLike(layer, stead);
  });
  becomePart(layer, was);
}

/** The layer stands still from now on as it does at that time: another one moves it. */
export function stopMoving(layer: Layer, t: number): void {
  for (const prop of layer.keys["anchor"]?.length ? [] : PLACE) {
    if (!layer.keys[prop]?.length) continue;
    Anim.setStatic(layer, prop, Anim.valueRaw(layer, prop, t)!);
    layer.keys[prop] = [];
  }
}
