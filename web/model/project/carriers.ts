/**
 * What becomes of everything that carries layers (parents, `frameSources` and `placeSources`) when one layer
 * is made out of another, leaves its composition or is freed. No edit has to know which kinds there are.
 */

import { App } from "../../core/app";
import type { Layer } from "../../core/records";
import { util } from "../../core/util";
import { withoutAutoKey } from "../anim/auto-key";
import { piecesOf } from "../pieces";
import { Tracks } from "../tracks/api";
import { frameSources, Project, placeSources } from "./api";
import { showsFigure } from "./figure-parts";
import { hold } from "./hanging";
import { dropInherited } from "./inherited";
import { handInherited } from "./inheriting";
import { MOVERS, shareOf } from "./parents-motion";
import { isFlat } from "./standing";

/**
 * Hangs a layer wherever the one hangs in whose place it comes. Both have the same values. `from` may be a copy of a record,
 * taken before its layer was freed.
 */
export function hangAlike(from: Readonly<Layer>, to: Layer): void {
  to.parent = App.Renderer.parentOf(from, from.start)?.id ?? null;
  handInherited(from, to);
  frameSources.each((source) => source.handOn(from, to));
  if (showsFigure()) to.figurePart = true;
}

/** The same for a layer that was made out of the other one, and is to move as that one does by itself, too. */
export function handOn(from: Readonly<Layer>, to: Layer): void {
  hangAlike(from, to);
  placeSources.each((source) => source.handOn(from, to));
  for (const prop of MOVERS) {
    const expression = from.expr?.[prop];
    if (expression) to.expr = { ...to.expr, [prop]: util.clone(expression) };
  }
}

/** For a layer with values of its own, such as one that shows others: its picture stays at that time. */
export function hangBeside(other: Readonly<Layer>, layer: Layer, t = App.state.time): void {
  const settle = hold(layer, t);
  hangAlike(other, layer);
  withoutAutoKey(settle);
}

/** To copy a layer must not take long, however long it lasts. */
const MOST_MOMENTS_COPIED = 2000;

/**
 * Notes where layers are shown, before copies of them go elsewhere. Each answer is for a copy of that layer which stands in
 * its composition already, at its former times: one that has lost what carried it stays where it was seen.
 */
export function takeAlong(layers: readonly Layer[]): ((copy: Layer) => void)[] {
  const isLeft = (carrier: Layer | null) => carrier !== null && !layers.includes(carrier);
  const canLose = (layer: Layer) =>
    isLeft(App.getLayer(layer.parent)) ||
    frameSources.sorted().some((source) => isLeft(source.carrier(layer))) ||
    placeSources.sorted().some((source) => source.holds(layer));
  const losing = new Set(layers.filter(canLose));
  const how = { moments: Math.ceil(MOST_MOMENTS_COPIED / losing.size), whole: true };
  return layers.map((layer) => {
    if (!losing.has(layer)) return () => {};
    const sources = [...frameSources, ...placeSources].filter((source) => source.holds(layer));
    const settle = hold(layer, momentFor(layer, null), how);
    return (copy) => {
      const lost = sources.filter((source) => !source.holds(copy));
      if (!lost.length && (copy.parent || !layer.parent)) return;
      for (const source of lost) source.release(copy);
      withoutAutoKey(() => settle(copy));
    };
  });
}

/**
 * For layers that hang on something else than a layer, such as a bone, before its owner goes: their own values count
 * from the bone and mean nothing without it. Answers what puts them back where they are now.
 */
export function keepCarried(layers: readonly Layer[], gone: ReadonlySet<string>, t: number): () => void {
  const carried = layers
    .filter(({ parent }) => !parent)
    .filter((layer) => {
      const carrier = frameSources.first((source) => source.matrix(layer, t) && source.carrier(layer));
      return carrier && gone.has(carrier.id);
    });
  const held = carried.map((layer) => hold(layer, t));
  return () =>
    withoutAutoKey(() => {
      for (const settle of held) settle();
    });
}

/**
 * The time whose picture stays exactly: the playhead's, or the nearest at which the clip is shown. In a parent that is
 * squeezed to nothing, as before it pops in, nothing has a place: then it's the next moment at which that stands still.
 */
export function momentFor(child: Layer, parent: Layer | null): number {
  const { parentMatrix, childMatrix } = App.Renderer;
  const clips = piecesOf(child);
  const first = util.frameOf(clips[0]?.start ?? child.start);
  const last = Math.max(first, util.frameOf(Math.max(child.start, ...clips.map(Project.layerEnd))) - 1);
  const { time } = App.state;
  const now = util.clamp(time, util.timeOfFrame(first), util.timeOfFrame(last));
  const framesAt = (t: number) => [parentMatrix(child, t), ...(parent ? [childMatrix(parent, t)] : [])];
  const hasPlace = (t: number) => !framesAt(t).some(isFlat);
  if (hasPlace(now)) return now;
  const isStill = (t: number) =>
    hasPlace(t) && String(framesAt(t)) === String(framesAt(t + util.timeOfFrame(1)));
  const from = util.frameOf(now);
  const later = Array.from({ length: last - from + 1 }, (_, i) => util.timeOfFrame(from + i));
  const earlier = Array.from({ length: from - first + 1 }, (_, i) => util.timeOfFrame(from - i));
  const all = [...later, ...earlier];
  return all.find(isStill) ?? all.find(hasPlace) ?? now;
}

/**
 * Takes layers off their parents, at once, as they may hang on each other. On bones and the like they stay, or go there
 * next. Their pictures stay, with `motion` also as their parents moved them. Parents are a row's: its other clips are
 * freed as well.
 */
export function freeFromParents(layers: readonly Layer[], { motion = false } = {}): void {
  const rows = new Set(layers.map(({ row }) => row).filter((row) => row && Tracks.meta(row)?.parent));
  const freed = new Set([...layers, ...[...rows].flatMap((row) => Tracks.clipsOf(row!))]);
  const share = { moments: motion ? shareOf(freed.size) : 0 };
  const held = [...freed].map((layer) => hold(layer, momentFor(layer, null), share));
  for (const row of rows) Tracks.setRowParent(row!, null, false);
  for (const layer of freed) if (layer.parent) Project.setParent(layer, null, false);
  for (const settle of held) settle();
}

interface LeaveOptions {
  /** Whether the layer and what carries it are parted; always when absent. */
  isParted?(layer: Layer, carrier: Layer): boolean;
  /** Without it only the picture at the playhead stays: something else is going to move the layers in the same way. */
  motion?: boolean;
  /** The moment whose picture stays exactly, where the playhead is not meant. */
  t?: number;
}

/**
 * Takes layers off whatever carries them, one after another. They go on moving as they did there. Their rows follow no
 * other one any more, or its next clip would move them a second time.
 */
export function leaveCarriers(
  layers: readonly Layer[],
  { isParted = () => true, motion = true, t }: LeaveOptions = {},
): void {
  const leaving = layers.flatMap((layer) => {
    const parent = App.getLayer(layer.parent);
    const isOrphan = Boolean(parent && isParted(layer, parent));
    const sources = frameSources.sorted().filter((source) => {
      const carrier = source.carrier(layer);
      return carrier && isParted(layer, carrier);
    });
    const isLeaving = isOrphan || sources.length > 0 || (!motion && layer.inherited);
    return isLeaving ? [{ layer, isOrphan, sources }] : [];
  });
  const how = { moments: motion ? shareOf(leaving.length) : 0, whole: true };
  for (const { layer, isOrphan, sources } of leaving) {
    const settle = hold(layer, t ?? momentFor(layer, null), how);
    if (!motion) dropInherited(layer);
    if (isOrphan) {
      layer.parent = null;
      if (layer.row) Tracks._setMeta(layer.row, "parent", null);
    }
    for (const source of sources) source.release(layer);
    settle();
  }
}
