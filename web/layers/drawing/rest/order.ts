import type { Layer, LayerRuntime } from "../../../core/records";
import { Engine } from "../../../engine/playback/api";
import { History } from "../../../model/history/api";
import { Inplace } from "../../../model/inplace/api";
import { Project } from "../../../model/project/api";
import { walkWithin } from "../../../model/project/within";

/** A drawing, and the time in seconds until it is visible; 0 if it is visible now. */
export type ExpectedDrawing = [rt: LayerRuntime, seconds: number];

/**
 * Returns the time in seconds until the playhead reaches the layer. `duration`: length of the displayed composition.
 */
function secondsUntil({ start, dur }: Layer, t: number, duration: number): number {
  if (t < start) return start - t;
  const past = t - start - dur;
  if (past < 0) return 0;
  // While paused, the user may step in both directions. Playback reaches earlier clips only after the end.
  return Engine.playing || Engine.exporting ? Math.max(past, duration - past) : past;
}

/** Yields the drawings of deleted layers, which undo or redo can bring back. */
function* removedDrawings(): Generator<LayerRuntime> {
  for (const { before, _bytes } of History.undoStack) if (before && _bytes) yield* before.runtimes();
  for (const { after } of History.redoStack) if (after) yield* after.runtimes();
}

/**
 * Returns all drawings, those first that are visible now or will be soon. Drawings outside the displayed composition
 * come last.
 */
export function expectedDrawings(): ExpectedDrawing[] {
  const waits = new Map<LayerRuntime, number>();
  const { layers, comp } = Inplace.hostData();
  walkWithin({ layers, t: Inplace.hostTime() }, 0, (layer, { t }, outer: number) => {
    const own = layer.visible ? secondsUntil(layer, t, comp.duration) : comp.duration;
    const seconds = Math.max(outer, own);
    if (layer.type === "drawing") {
      waits.set(layer.rt, Math.min(seconds, waits.get(layer.rt) ?? Number.POSITIVE_INFINITY));
    }
    return seconds;
  });
  const addLast = (rt: LayerRuntime) => void (waits.has(rt) || waits.set(rt, Number.POSITIVE_INFINITY));
  for (const { type, rt } of Project.allLayers()) if (type === "drawing") addLast(rt);
  if (!Engine.playing) for (const rt of removedDrawings()) if ("canvas" in rt) addLast(rt);
  return [...waits].sort(([, a], [, b]) => a - b);
}
