import { App } from "../../core/app";
import type { CompData, Layer } from "../../core/records";
import { Project } from "./api";
import { endsAtCut, growEnd, TOLERANCE } from "./cut-comps";

/**
 * Call this before the end of a cut composition is extended. Gives the composition its old duration again, and extends
 * those background layers that last until its end.
 *
 * `isOld`: whether a layer already existed before the cut. If such a layer ended exactly at the cut by itself, it keeps
 * its end: another background may follow it.
 */
export function extendBackgrounds({ comp, layers }: CompData, isOld: (layer: Layer) => boolean): void {
  const { duration } = comp;
  comp.duration = Math.max(duration, comp.cut!.duration);
  for (const layer of layers) {
    if (!App.layerType(layer)?.followsDuration) continue;
    const isFull = layer.start < TOLERANCE && Math.abs(Project.layerEnd(layer) - duration) < TOLERANCE;
    if (endsAtCut(layer, comp)) growEnd(layer, comp.fps, Number.POSITIVE_INFINITY);
    else if (isFull && !isOld(layer)) layer.dur = comp.duration - layer.start;
  }
}
