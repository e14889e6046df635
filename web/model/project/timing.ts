import { App } from "../../core/app";
import type { CompData, Keyframe, Layer } from "../../core/records";
import { util } from "../../core/util";
import { putOnFrames } from "../anim/moving";
import { momentOf } from "../moment";
import { Project, type ProjectApi } from "./api";
import { settleInParent } from "./parenting";

const number = (value: unknown): number => Number(value) || 0;

/** Tolerance in frames: a time that differs by less counts as being on the frame. */
const FRAME_TOLERANCE = 1e-6;

/** Rounds a time in seconds down to the start of a frame. */
export const floorToFrame = (t: number, fps?: number): number =>
  util.timeOfFrame(Math.floor(t * util.fpsOf(fps) + FRAME_TOLERANCE), fps);

/** Rounds a time in seconds up to the start of a frame. */
export const ceilToFrame = (t: number, fps?: number): number =>
  util.timeOfFrame(Math.ceil(t * util.fpsOf(fps) - FRAME_TOLERANCE), fps);

/** Minimum length in seconds that a clip can get by dragging or typing, so that it remains visible. */
const MIN_CLIP_SECONDS = 0.05;
/** If a clip is cut off at the playhead, the remaining part must last at least this many seconds. */
const MIN_CUT_SECONDS = 0.03;

export const shortestClip = (fps?: number): number => ceilToFrame(MIN_CLIP_SECONDS, fps);

/**
 * Returns the maximum length of a clip in seconds, at the given speed. The clip can't last longer than its video or
 * sound. The length is a whole number of frames, at least one. Infinite if the clip can have any length.
 */
export function longestClip(layer: Layer, speed = App.clipSpeed(layer)): number {
  const medium = number(App.layerType(layer)?.mediaDuration?.(layer));
  if (!medium) return Number.POSITIVE_INFINITY;
  return Math.max(util.timeOfFrame(1), util.snapTime((medium - number(layer.srcOffset)) / speed));
}

/**
 * Whether the clip can be trimmed at a time: the start ("in") or the end ("out") is cut off, and enough must remain.
 */
export function canTrimAt(layer: Layer, t: number, side: "in" | "out"): boolean {
  const [before, after] = [t - layer.start, Project.layerEnd(layer) - t];
  const [removed, remaining] = side === "in" ? [before, after] : [after, before];
  return removed > FRAME_TOLERANCE && remaining > ceilToFrame(MIN_CUT_SECONDS) - FRAME_TOLERANCE;
}

/**
 * Returns the new `srcOffset` of a clip whose start moves to `start`. `srcOffset` is the time in the clip's video,
 * sound or nested composition at which the clip begins. The new value is rounded to a frame only if the old one was
 * on a frame, because the picture would jump otherwise.
 */
export function offsetAt(layer: Layer, start: number, fps?: number): number {
  const { exactTime, snapTime } = util;
  const offset = number(layer.srcOffset);
  const speed = App.clipSpeed(layer);
  const exact = exactTime(offset + (start - number(layer.start)) * speed, fps);
  const isAligned = speed === 1 && Math.abs(snapTime(offset, fps) - offset) < 1e-9;
  return isAligned ? snapTime(exact, fps) : exact;
}

function moveStart(layer: Layer, start: number, fps: number): void {
  layer.srcOffset = offsetAt(layer, start, fps);
  layer.start = start;
}

/** Rounds keyframes to frames. If several get the same frame, the one whose value was visible there is kept. */
function onFrames(keys: Keyframe[], fps: number): Keyframe[] {
  const before = keys.map(({ t }) => t);
  putOnFrames(keys, fps);
  const kept: Keyframe[] = [];
  for (const [i, key] of keys.entries()) {
    if (kept.at(-1)?.t !== key.t) kept.push(key);
    else if (before[i]! <= key.t + FRAME_TOLERANCE) kept.splice(-1, 1, key);
  }
  return kept;
}

function byRow(layers: readonly Layer[]): Layer[][] {
  const rows = new Map<string, Layer[]>();
  for (const layer of layers) {
    const row = rows.get(layer.row ?? "");
    if (row) row.push(layer);
    else rows.set(layer.row ?? "", [layer]);
  }
  return [...rows.values()].map((row) => row.sort((a, b) => a.start - b.start));
}

/** Moves the start of the later clip to the end of the earlier one. The later clip keeps its own end. */
function closeCut(earlier: Layer, later: Layer, fps: number): void {
  const { frameOf, timeOfFrame } = util;
  const cut = frameOf(Project.layerEnd(earlier), fps);
  const end = Math.max(cut + 1, frameOf(Project.layerEnd(later), fps));
  moveStart(later, timeOfFrame(cut, fps), fps);
  later.dur = timeOfFrame(end - cut, fps);
}

/** Returns all pairs of clips that follow each other in a timeline row. */
const neighbours = (layers: readonly Layer[]): [earlier: Layer, later: Layer][] =>
  byRow(layers).flatMap((row) => row.slice(1).map((later, i): [Layer, Layer] => [row[i]!, later]));

/** Whether the end of the earlier clip and the start of the later one are exactly one frame apart. */
const isFrameApart = (earlier: Layer, later: Layer, fps: number): boolean =>
  Math.abs(util.frameOf(later.start, fps) - util.frameOf(Project.layerEnd(earlier), fps)) === 1;

/**
 * Rounds all clips of a composition to frames. Rounding may separate two clips that followed each other without a
 * gap; they are then joined again. Gaps and overlaps that were already a frame long before the rounding are intended,
 * so they stay.
 */
export function snapClips({ comp, layers }: CompData): void {
  const fps = util.fpsOf(comp.fps);
  const frame = util.timeOfFrame(1, fps) - FRAME_TOLERANCE;
  const touching = neighbours(layers).filter(
    ([earlier, later]) => Math.abs(later.start - Project.layerEnd(earlier)) < frame,
  );
  for (const layer of layers) Project.snapLayerTiming(layer, fps);
  // Layers that a cut has shortened still have to end or begin exactly at this cut. They are recognised by that.
  const { cut } = comp;
  if (cut?.from !== undefined) cut.from = util.snapTime(cut.from, fps);
  if (cut?.to !== undefined) cut.to = util.snapTime(cut.to, fps);
  for (const pair of touching) if (isFrameApart(...pair, fps)) closeCut(...pair, fps);
}

/**
 * Part of `Project` that rounds the times of clips to frames, and scales layers so that they fit into the composition
 * or fill it.
 */
export const timing = {
  snapLayerTiming(layer: Layer, fps?: number): Layer {
    if (!layer) return layer;
    const { fpsOf, frameOf, timeOfFrame, snapTime } = util;
    const rate = fpsOf(fps);
    const from = frameOf(number(layer.start), rate);
    const to = Math.max(from + 1, frameOf(number(layer.start) + number(layer.dur), rate));
    moveStart(layer, timeOfFrame(from, rate), rate);
    layer.dur = timeOfFrame(to - from, rate);
    if (layer.fadeIn) layer.fadeIn = Math.max(0, snapTime(layer.fadeIn, rate));
    if (layer.fadeOut) layer.fadeOut = Math.max(0, snapTime(layer.fadeOut, rate));
    for (const [prop, keys] of Object.entries(layer.keys ?? {})) layer.keys[prop] = onFrames(keys, rate);
    return layer;
  },

  snapAdjacentCuts(layers: Layer[], fps?: number): void {
    const rate = util.fpsOf(fps);
    for (const pair of neighbours(layers)) if (isFrameApart(...pair, rate)) closeCut(...pair, rate);
  },

  /** Rounds the times of all clips to frames of their own composition. */
  snapAllTiming(): void {
    Project.storedComps().forEach(snapClips);
  },

  fit(layer: Layer, mode: string): void {
    const t = momentOf(layer);
    const size = App.layerType(layer)?.getSize?.(layer, t);
    if (!size?.w || !size.h) return;
    const { width, height } = App.project.comp;
    const choose = mode === "fill" ? Math.max : Math.min;
    const k = choose(width / size.w, height / size.h);
    layer.scale = [k * 100, k * 100];
    layer.rotation = 0;
    const [ax, ay] = layer.anchor;
    layer.pos = [width / 2 + (layer.flipH ? -ax : ax) * k, height / 2 + (layer.flipV ? -ay : ay) * k];
    layer.keys.pos = [];
    layer.keys.scale = [];
    settleInParent(layer, t);
  },
} satisfies Partial<ProjectApi>;
