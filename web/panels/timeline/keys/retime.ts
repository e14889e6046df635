import { App } from "../../../core/app";
import type { Keyframe } from "../../../core/records";
import { util } from "../../../core/util";

/** A dragged keyframe as it stood at the press, and the list that it belongs to. */
export interface HeldKey {
  key: Keyframe;
  t: number;
  list: Keyframe[];
}

/** Keys dragged over the first one keep their order, in this part of their old distances. */
const LEAST_FACTOR = 0.02;
const APART = 1e-6;

/** The fixed end when the timing of several keys is stretched by their first or last one; null otherwise. */
export function pivotFor(times: readonly number[], anchor: number): number | null {
  const first = Math.min(...times);
  const last = Math.max(...times);
  if (last - first <= APART) return null;
  if (Math.abs(anchor - first) < APART) return last;
  return Math.abs(anchor - last) < APART ? first : null;
}

/** Where every key goes when the grabbed one goes from `anchor` to `to`. */
export function retimed(
  times: readonly number[],
  anchor: number,
  to: number,
  pivot: number | null,
): number[] {
  const onFrame = (t: number) => util.snapTime(Math.max(0, t));
  if (Math.abs(to - anchor) < 1e-9) return [...times];
  if (pivot !== null) {
    const factor = Math.max(LEAST_FACTOR, (to - pivot) / (anchor - pivot));
    return times.map((t) => onFrame(pivot + (t - pivot) * factor));
  }
  const shift = Math.max(to - anchor, -Math.min(...times));
  return times.map((t) => onFrame(t + shift));
}

/** A dragged key replaces those that stayed on its frame; dragged ones never replace each other. */
export function mergeKeys(held: readonly HeldKey[]): void {
  const near = 0.5 / (App.project.comp.fps || 30) / 4;
  const dragged = new Set(held.map(({ key }) => key));
  for (const list of new Set(held.map((one) => one.list))) {
    const moved = list.filter((key) => dragged.has(key));
    const covered = (key: Keyframe) =>
      !dragged.has(key) && moved.some(({ t }) => Math.abs(t - key.t) <= near);
    const kept = list.filter((key) => !covered(key));
    if (kept.length < list.length) list.splice(0, list.length, ...kept);
  }
}
