import type { Keyframe } from "../../../core/records";
import { util } from "../../../core/util";

/** State of a dragged keyframe at the start of the drag, and the list that contains the keyframe. */
export interface DraggedKey {
  key: Keyframe;
  t: number;
  list: Keyframe[];
}

/**
 * Smallest factor by which a drag can shrink the distances between keyframes. With a factor of 0, all keyframes would
 * fall on the same time.
 */
const MIN_STRETCH = 0.02;
const MIN_DISTANCE = 1e-6;

/**
 * Dragging the first or last of several keyframes stretches their timing. Returns the time of the keyframe at the
 * other end, which doesn't move. Returns null if the dragged keyframe lies between others, or if all have the same
 * time.
 */
export function pivotFor(times: readonly number[], draggedTime: number): number | null {
  const first = Math.min(...times);
  const last = Math.max(...times);
  if (last - first <= MIN_DISTANCE) return null;
  if (Math.abs(draggedTime - first) < MIN_DISTANCE) return last;
  return Math.abs(draggedTime - last) < MIN_DISTANCE ? first : null;
}

/**
 * Returns the new times of the selected keyframes when the dragged one moves from `draggedTime` to `to`. The keyframe
 * at the time `pivot` stays, and the distances to it are stretched. If `pivot` is null, all keyframes move by the
 * same distance.
 */
export function retimed(
  times: readonly number[],
  draggedTime: number,
  to: number,
  pivot: number | null,
): number[] {
  const onFrame = (t: number) => util.snapTime(Math.max(0, t));
  if (Math.abs(to - draggedTime) < 1e-9) return [...times];
  if (pivot !== null) {
    const factor = Math.max(MIN_STRETCH, (to - pivot) / (draggedTime - pivot));
    return times.map((t) => onFrame(pivot + (t - pivot) * factor));
  }
  const shift = Math.max(to - draggedTime, -Math.min(...times));
  return times.map((t) => onFrame(t + shift));
}

/** Deletes keyframes on whose frame a dragged keyframe has landed. Dragged keyframes never delete each other. */
export function mergeKeys(held: readonly DraggedKey[]): void {
  const near = util.timeOfFrame(1 / 8);
  const dragged = new Set(held.map(({ key }) => key));
  for (const list of new Set(held.map((one) => one.list))) {
    const moved = list.filter((key) => dragged.has(key));
    const covered = (key: Keyframe) =>
      !dragged.has(key) && moved.some(({ t }) => Math.abs(t - key.t) <= near);
    const kept = list.filter((key) => !covered(key));
    if (kept.length < list.length) list.splice(0, list.length, ...kept);
  }
}
