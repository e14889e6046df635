import { App } from "../../core/app";
import type { CompData, Keyframe, Layer } from "../../core/records";
import { util } from "../../core/util";
import { putOnFrames } from "../anim/moving";
import { Project, type ProjectApi } from "./api";
import { settleInParent } from "./parenting";

const number = (value: unknown): number => Number(value) || 0;

/** So far beside a frame a time is still on it. */
const BESIDE = 1e-6;

/** The last frame that has begun at a time. */
export const frameUpTo = (t: number, fps?: number): number =>
  util.timeOfFrame(Math.floor(t * util.fpsOf(fps) + BESIDE), fps);

/** The first frame that begins no earlier. */
export const frameFrom = (t: number, fps?: number): number =>
  util.timeOfFrame(Math.ceil(t * util.fpsOf(fps) - BESIDE), fps);

/** The shortest clip that drags and fields leave: one that can still be seen and gripped. */
const SHORTEST = 0.05;
/** A cut at the playhead is meant to the frame: it may leave less. */
const SHORTEST_CUT = 0.03;

export const shortestClip = (fps?: number): number => frameFrom(SHORTEST, fps);

/**
 * How long a clip can be at its speed or at another one: up to the frame nearest to the end of its medium, and at
 * least one frame. Infinite without such an end.
 */
export function longestClip(layer: Layer, speed = App.clipSpeed(layer)): number {
  const medium = number(App.layerType(layer)?.mediaDuration?.(layer));
  if (!medium) return Number.POSITIVE_INFINITY;
  return Math.max(util.timeOfFrame(1), util.snapTime((medium - number(layer.srcOffset)) / speed));
}

/** Whether taking away what lies before ("in") or after a time shortens the clip and leaves enough of it. */
export function canTrimAt(layer: Layer, t: number, side: "in" | "out"): boolean {
  const [before, after] = [t - layer.start, Project.layerEnd(layer) - t];
  const [gone, left] = side === "in" ? [before, after] : [after, before];
  return gone > BESIDE && left > frameFrom(SHORTEST_CUT) - BESIDE;
}

/**
 * The source time under a new start of the clip. A source that runs frame by frame with the composition stays on
 * its frames; any other keeps the exact time, or its picture would jump.
 */
export function offsetAt(layer: Layer, start: number, fps?: number): number {
  const { exactTime, snapTime } = util;
  const offset = number(layer.srcOffset);
  const speed = App.clipSpeed(layer);
  const exact = exactTime(offset + (start - number(layer.start)) * speed, fps);
  const inStep = speed === 1 && Math.abs(snapTime(offset, fps) - offset) < 1e-9;
  return inStep ? snapTime(exact, fps) : exact;
}

function moveStart(layer: Layer, start: number, fps: number): void {
  layer.srcOffset = offsetAt(layer, start, fps);
  layer.start = start;
}

/** Of keyframes that come onto one frame, the one stays whose value was on show there: no other could be reached. */
function onFrames(keys: Keyframe[], fps: number): Keyframe[] {
  const before = keys.map(({ t }) => t);
  putOnFrames(keys, fps);
  const kept: Keyframe[] = [];
  for (const [i, key] of keys.entries()) {
    if (kept.at(-1)?.t !== key.t) kept.push(key);
    else if (before[i]! <= key.t + BESIDE) kept.splice(-1, 1, key);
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

/** Puts all clips of a composition on its frames. */
export function snapClips({ comp, layers }: CompData): void {
  for (const layer of layers) Project.snapLayerTiming(layer, comp.fps);
  Project.snapAdjacentCuts(layers, comp.fps);
}

/** Clips on the frame grid, and clips fitted into the picture. */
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
    const { fpsOf, frameOf, timeOfFrame } = util;
    const rate = fpsOf(fps);
    for (const row of byRow(layers)) {
      for (let i = 1; i < row.length; i++) {
        const layer = row[i]!;
        const end = frameOf(Project.layerEnd(row[i - 1]!), rate);
        if (Math.abs(frameOf(layer.start, rate) - end) !== 1) continue;
        const to = Math.max(end + 1, frameOf(Project.layerEnd(layer), rate));
        moveStart(layer, timeOfFrame(end, rate), rate);
        layer.dur = timeOfFrame(to - end, rate);
      }
    }
  },

  /** Each composition on its own grid: another rate would move its frames. */
  snapAllTiming(): void {
    Project.allComps().forEach(snapClips);
  },

  fit(layer: Layer, mode: string): void {
    const size = App.layerType(layer)?.getSize?.(layer, App.state.time);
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
    settleInParent(layer, App.state.time);
  },
} satisfies Partial<ProjectApi>;
