import type { TimeMode } from "../../core/util/time";

const FRAME_STEPS = [2, 3, 4, 5, 6, 10, 12, 15, 20, 30];
const SECOND_STEPS = [1, 2, 5, 10, 15, 30, 60, 120, 300, 600, 1800, 3600];
const MIN_TICK_PIXELS = 4.5;
const MAX_TICKS = 6000;

/** A typical wide label of each time format, to measure how much space labels need. */
export const SAMPLE_LABELS: Record<TimeMode, string> = { tc: "0:00:00:00", sf: "00s 00f", frames: "000000" };

/**
 * Returns the possible distances between ticks, in frames. Ticks must fall on whole seconds or divide a second
 * evenly.
 */
function steps(framesPerSecond: number): number[] {
  const parts = FRAME_STEPS.filter((step) => step < framesPerSecond && framesPerSecond % step === 0);
  return [1, ...parts, ...SECOND_STEPS.map((seconds) => seconds * framesPerSecond)];
}

/**
 * Returns the distances between labels and between ticks, in frames. `minor` is 0 if there is only space for labels.
 */
export function tickSteps(
  framesPerSecond: number,
  pixelsPerFrame: number,
  labelWidth: number,
): { label: number; minor: number } {
  const all = steps(framesPerSecond);
  const label = all.find((step) => step * pixelsPerFrame >= labelWidth) ?? all.at(-1)!;
  const minor =
    all.find((step) => step < label && label % step === 0 && step * pixelsPerFrame >= MIN_TICK_PIXELS) ?? 0;
  return { label, minor };
}

/** Returns the frames at which the ruler has ticks between two x positions. */
export function ticksIn(from: number, to: number, pixelsPerFrame: number, step: number): number[] {
  const first = Math.max(0, Math.floor(from / pixelsPerFrame) - 1);
  const last = Math.ceil(to / pixelsPerFrame) + 1;
  const ticks: number[] = [];
  for (let f = first - (first % step); f <= last && ticks.length <= MAX_TICKS; f += step) ticks.push(f);
  return ticks;
}

/** Rounds an x position in CSS pixels to a whole device pixel, so that lines look sharp. */
export function snapPx(x: number, ratio = globalThis.devicePixelRatio || 1): number {
  return Math.round(x * ratio) / ratio;
}
