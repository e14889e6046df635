import { App } from "../../core/app";
import type { CompData, Composition, Layer } from "../../core/records";
import { util } from "../../core/util";
import { isCounterpart } from "../pieces";
import { Project } from "./api";
import { beginsAtCut, endsAtCut, growEnd, isSeen, limitsOf, TOLERANCE } from "./cut-comps";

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
 * Gives backgrounds of a cut composition the end that they had before the cut. Call this before the composition gets
 * longer: other backgrounds may have followed them, and are then restored.
 *
 * This is needed because automatic length extends backgrounds if the user adds a longer clip. `whole`: the composition
 * before the cut.
 */
export function restoreBackgroundEnds({ comp, layers }: CompData, whole: CompData | null): void {
  const limits = limitsOf(comp);
  for (const layer of layers) {
    if (!isBackground(layer, comp) || Project.layerEnd(layer) <= limits.to + TOLERANCE) continue;
    const original = whole?.layers.find((one) => isSeen(one, limits) && isCounterpart(one, layer));
    const end = layer.uncut?.end ?? Project.layerEnd(original ?? layer);
    const reachedCut = end > limits.to - TOLERANCE;
    if (reachedCut && end < comp.cut!.duration - TOLERANCE)
      layer.dur = util.exactTime(end - layer.start, comp.fps);
  }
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
