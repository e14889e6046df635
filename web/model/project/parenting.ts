import { App } from "../../core/app";
import { invMat } from "../../core/geometry";
import type { Layer } from "../../core/records";
import { util } from "../../core/util";
import { withoutAutoKey } from "../anim/auto-key";
import { piecesOf } from "../pieces";
import { Tracks } from "../tracks/api";
import { frameSources, Project, type ProjectApi } from "./api";
import { hold } from "./hanging";
import { shareOf } from "./parents-motion";
import { isFlat, placeThrough, shownPlace } from "./standing";

const MAX_CHAIN = 100;

/** Puts a layer whose own values were chosen for the composition at that place under what it hangs on. */
export function settleInParent(layer: Layer, t: number): void {
  const { carriersOf, parentMatrix } = App.Renderer;
  const frame = carriersOf(layer, t).length && parentMatrix(layer, t);
  if (!frame || isFlat(frame)) return;
  const { pos, scale, rotation } = placeThrough(invMat(frame), shownPlace(layer, t));
  Object.assign(layer, { pos, scale, rotation: rotation[0] });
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

/** Runs the work as if the layer's row had no parent: that goes before the layer's own. */
function besideRow<T>(layer: Layer, work: () => T): T {
  const meta = Tracks.metaOf(layer);
  const row = meta?.parent;
  if (!row) return work();
  delete meta.parent;
  try {
    return work();
  } finally {
    meta.parent = row;
  }
}

/**
 * The time whose picture stays exactly: the playhead's, or the nearest at which the clip is shown. In a parent that is
 * squeezed to nothing, as before it pops in, nothing has a place: then it's the next moment at which that stands still.
 */
function momentFor(child: Layer, parent: Layer | null): number {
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
 * Takes layers off what they hang on, at once, as they may hang on each other. All stay, with `motion` also as their
 * parents moved them. Parents are a row's: its other clips are freed as well.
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

/**
 * Takes layers off their parents, one after another. They go on moving as they did there. Their rows follow no other
 * one any more, or its next clip would move them a second time.
 */
export function leaveParents(layers: readonly Layer[]): void {
  const share = { moments: shareOf(layers.length) };
  for (const layer of layers) {
    const settle = hold(layer, momentFor(layer, null), share);
    layer.parent = null;
    if (layer.row) Tracks._setMeta(layer.row, "parent", null);
    settle();
  }
}

export const parenting = {
  canParent(child: Layer, parent: Layer | null): boolean {
    if (!parent) return true;
    const { layers } = App.project;
    if (child === parent || !layers.includes(child) || !layers.includes(parent)) return false;
    let at: Layer | null = parent;
    for (let step = 0; at && step < MAX_CHAIN; step++) {
      if (at.parent === child.id) return false;
      at = at.parent ? App.getLayer(at.parent) : null;
    }
    return true;
  },

  setParent(child: Layer, parent: Layer | null, compensate = true): boolean {
    if (!Project.canParent(child, parent)) return false;
    const settle = compensate && hold(child, momentFor(child, parent));
    const id = parent?.id ?? null;
    if ((child.parent ?? null) !== id) child.parent = id;
    if (settle) besideRow(child, settle);
    return true;
  },

  childrenOf(layer: Layer): Layer[] {
    return App.project.layers.filter((one) => one.parent === layer.id);
  },
} satisfies Partial<ProjectApi>;
