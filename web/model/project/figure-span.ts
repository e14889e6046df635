import { App } from "../../core/app";
import type { Layer } from "../../core/records";
import { hasPicture } from "../layer";
import { isPiece, pieceAt, writeAlong } from "../pieces";
import { Project } from "./api";
import { lengthen, successorOf } from "./lengthen";
import { hostedComp } from "./nesting";
import { ceilToFrame, longestClip, offsetAt } from "./timing";
import { timeInside } from "./within";

const TOLERANCE_S = 1e-3;

/**
 * Extends the clip, so that it begins at `from`. It can't begin earlier than the film, sound or composition that it
 * shows.
 */
function beginEarlier(clip: Layer, from: number): void {
  const isTimed = Number.isFinite(longestClip(clip)) || hostedComp(clip) !== null;
  const hidden = isTimed ? (clip.srcOffset || 0) / App.clipSpeed(clip) : Number.POSITIVE_INFINITY;
  const start = Math.max(from, clip.start - hidden);
  if (start >= clip.start) return;
  const end = Project.layerEnd(clip);
  if (isTimed) clip.srcOffset = offsetAt(clip, start);
  Object.assign(clip, { start, dur: end - start });
}

/** Extends the clip, so that it lasts until `to`, or until the next part of the same cut clip begins. */
function endLater(clip: Layer, to: number): void {
  if (Project.layerEnd(clip) >= to) return;
  const inside = hostedComp(clip);
  if (inside) lengthen(inside, timeInside([clip], to), { host: clip });
  const end = Math.min(to, successorOf(clip)?.start ?? to);
  clip.dur = Math.max(clip.dur, Math.min(end - clip.start, longestClip(clip)));
}

/**
 * Returns for each of the `movers` the layers that it moves. `timeOf` returns the time at which a layer is checked.
 */
function movedBy(
  movers: readonly Layer[],
  layers: readonly Layer[],
  timeOf: (layer: Layer) => number,
): Map<Layer, Layer[]> {
  const moved = new Map<Layer, Layer[]>(movers.map((mover) => [mover, []]));
  for (const layer of layers) {
    const t = timeOf(layer);
    const carriers = App.Renderer.carriersOf(layer, t).map((one) => pieceAt(one, t));
    const mover = carriers.find((one) => moved.has(one));
    if (mover) moved.get(mover)!.push(layer);
  }
  return moved;
}

/**
 * Makes a character visible during its whole movement from `from` to `to`. `movers` are its moved body parts, or its
 * skeleton.
 *
 * Layers that are attached to a body part and begin or end together with it, such as the eyes of a head, are extended
 * too. A skeleton itself is invisible. So the pictures that are attached to it tell when the character begins and ends.
 */
export function extendFigure(movers: readonly Layer[], from: number, to: number): void {
  const clips = movers.map((mover) => writeAlong(mover, from, to, (piece) => piece));
  const others = App.project.layers.filter((one) => !movers.some((mover) => isPiece(one, mover)));
  const firstClips = clips.map((pieces) => pieces[0]!);
  for (const [mover, moved] of movedBy(firstClips, others, ({ start }) => start)) {
    const seen = hasPicture(mover) ? [mover] : moved;
    const start = Math.min(...seen.map((one) => one.start));
    const together = moved.filter(
      (one) => one.start - start < TOLERANCE_S && one.start > start - TOLERANCE_S,
    );
    for (const clip of [mover, ...together]) beginEarlier(clip, from);
  }
  const lastClips = clips.map((pieces) => pieces.at(-1)!);
  const until = ceilToFrame(to);
  for (const [mover, moved] of movedBy(lastClips, others, (one) => Project.layerEnd(one) - TOLERANCE_S)) {
    const seen = hasPicture(mover) ? [mover] : moved;
    const end = Math.max(...seen.map(Project.layerEnd));
    const together = moved.filter((one) => Math.abs(Project.layerEnd(one) - end) < TOLERANCE_S);
    for (const clip of [mover, ...together]) endLater(clip, until);
  }
}

/**
 * Extends all layers that lasted until `oldEnd` or longer, to the new end of the open composition. In nested
 * compositions, extends what was visible when the clip that shows them ended.
 */
function extendThoseUntil(oldEnd: number): void {
  const { comp, layers } = App.project;
  for (const layer of layers) {
    // A nested composition may have another frame rate than the clip that shows it.
    if (Project.layerEnd(layer) < oldEnd - 1 / comp.fps) continue;
    const inside = hostedComp(layer);
    const endInside = inside ? timeInside([layer], Project.layerEnd(layer)) : 0;
    endLater(layer, comp.duration);
    if (inside && !Project.compUses(inside, comp.id))
      Project.withComp(inside, () => extendThoseUntil(endInside));
  }
}

/**
 * Call this after the open composition was lengthened. `oldEnd` is its former end. Extends the pictures that were
 * visible last until the new end, with all layers that ended at the same time or later. Layers that ended earlier
 * stay as they are.
 */
export function extendLastPictures(oldEnd: number): void {
  const ends = App.project.layers.filter(hasPicture).map(Project.layerEnd);
  extendThoseUntil(Math.min(oldEnd, Math.max(0, ...ends)));
}
