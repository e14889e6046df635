import { App } from "../../core/app";
import type { CompData, Layer } from "../../core/records";
import { util } from "../../core/util";
import { Project } from "./api";
import { endsAtCut, growEnd } from "./cut-comps";

/**
 * Call this before the end of a cut composition is extended. Gives the composition its old duration again, and extends
 * those background layers that last until its end.
 *
 * `isOld`: whether a layer already existed before the cut. If such a layer ended exactly at the cut by itself, it keeps
 * its end: another background may follow it.
 */
export function extendBackgrounds({ comp, layers }: CompData, isOld: (layer: Layer) => boolean): void {
  const { duration } = comp;
  const halfFrame = util.timeOfFrame(0.5, comp.fps);
  comp.duration = Math.max(duration, comp.cut!.duration);
  for (const layer of layers) {
    if (!App.layerType(layer)?.followsDuration) continue;
    const isFull = layer.start < halfFrame && Math.abs(Project.layerEnd(layer) - duration) < halfFrame;
    if (endsAtCut(layer, comp)) growEnd(layer, comp.fps, Number.POSITIVE_INFINITY);
    else if (isFull && !isOld(layer)) layer.dur = comp.duration - layer.start;
  }
}
