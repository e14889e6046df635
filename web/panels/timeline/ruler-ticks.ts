import type { TimeMode } from "../../core/util/time";

const FRAME_STEPS = [2, 3, 4, 5, 6, 10, 12, 15, 20, 30];
const SECOND_STEPS = [1, 2, 5, 10, 15, 30, 60, 120, 300, 600, 1800, 3600];
const MIN_TICK = 4.5;
const MAX_TICKS = 6000;

/** A typical wide label of each time format, to measure how much space labels need. */
export const SAMPLE_LABELS: Record<TimeMode, string> = { tc: "0:00:00:00", sf: "00s 00f", frames: "000000" };

/**
 * Returns the possible distances between ticks, in frames. Ticks must fall on whole seconds or divide a second
 * evenly.
 */
function steps(nom: number): number[] {
  const parts = FRAME_STEPS.filter((step) => step < nom && nom % step === 0);
  return [1, ...parts, ...SECOND_STEPS.map((seconds) => seconds * nom)];
}

/**
 * Returns the distances between labels and between ticks, in frames. `minor` is 0 if there is only space for labels.
 */
export function tickSteps(nom: number, pf: number, labelWidth: number): { label: number; minor: number } {
  const all = steps(nom);
  const label = all.find((step) => step * pf >= labelWidth) ?? all.at(-1)!;
  const minor = all.find((step) => step < label && label % step === 0 && step * pf >= MIN_TICK) ?? 0;
  return { label, minor };
}

/** Returns the frames of the ticks between two x positions. */
export function ticksIn(from: number, to: number, pf: number, step: number): number[] {
  const first = Math.max(0, Math.floor(from / pf) - 1);
  const last = Math.ceil(to / pf) + 1;
  const ticks: number[] = [];
  for (let f = first - (first % step); f <= last && ticks.length <= MAX_TICKS; f += step) ticks.push(f);
  return ticks;
}

/** Rounds x to a whole device pixel. */
export function snapPx(x: number, ratio = globalThis.devicePixelRatio || 1): number {
  return Math.round(x * ratio) / ratio;
}
