import { App } from "../../core/app";
import type { CompData, Composition, Layer } from "../../core/records";
import { util } from "../../core/util";
import { Project } from "./api";
import { beginsAtCut, endsAtCut, growEnd } from "./cut-comps";

/**
 * Whether the layer is a background: it follows the composition's duration, and lasts from its beginning to its end. In
 * a part of a cut scene, it may begin where the scene was cut.
 */
export function isBackground(layer: Layer, comp: Composition): boolean {
  if (!App.layerType(layer)?.followsDuration) return false;
  const halfFrame = util.timeOfFrame(0.5, comp.fps);
  const start = beginsAtCut(layer, comp) ? layer.uncut!.start! : layer.start;
  return start <= halfFrame && Math.abs(Project.layerEnd(layer) - comp.duration) <= halfFrame;
}

/**
 * Call this after the layers of a cut composition were extended or restored at its end. Extends the composition's
 * duration and its backgrounds.
 *
 * `isComplete`: whether a layer ends where it ended before the cut. Such a layer stays as it is: another background may
 * follow it.
 */
export function extendBackgrounds({ comp, layers }: CompData, isComplete: (layer: Layer) => boolean): void {
  const backgrounds = layers.filter((layer) => isBackground(layer, comp) && !isComplete(layer));
  const { to = 0, duration } = comp.cut!;
  const lastEnd = Math.max(to, ...layers.map(Project.layerEnd));
  comp.duration = Math.max(comp.duration, Math.min(lastEnd, duration));
  for (const layer of backgrounds) layer.dur = comp.duration - layer.start;
  for (const layer of layers)
    if (App.layerType(layer)?.followsDuration && endsAtCut(layer, comp))
      growEnd(layer, comp.fps, comp.duration);
}
