import { App } from "../../core/app";
import type { CompData, Composition, Layer } from "../../core/records";
import { util } from "../../core/util";
import { isCounterpart } from "../pieces";
import { Project } from "./api";
import { beginsAtCut, isSeen, limitsOf, TOLERANCE } from "./cut-comps";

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

/** Returns when the layer ended before its composition was cut, or undefined if it is new. */
function endBeforeCut(layer: Layer, comp: Composition): number | undefined {
  const whole = Project.getCompData(comp.cut?.whole);
  const isOriginal = (one: Layer) => isCounterpart(one, layer) && isSeen(one, limitsOf(comp));
  const original = whole?.layers.find(isOriginal);
  return layer.uncut?.end ?? (original && Project.layerEnd(original));
}

/**
 * If the user adds a longer clip to a cut composition, automatic length extends the backgrounds beyond the cut. Lets
 * them end at the cut again. Call this before the composition is extended or cut again.
 *
 * Returns the backgrounds that no other background followed: those that lasted until the composition's end before the
 * cut, and those that are new or that the user has extended since.
 */
export function endBackgroundsAtCut({ comp, layers }: CompData): Layer[] {
  const { to } = limitsOf(comp);
  if (to === Number.POSITIVE_INFINITY) return [];
  const reachesCut = (layer: Layer) => Project.layerEnd(layer) > to - TOLERANCE;
  const lasting: Layer[] = [];
  for (const layer of layers.filter((one) => isBackground(one, comp) && reachesCut(one))) {
    const end = endBeforeCut(layer, comp) ?? 0;
    const reachedCut = end > to - TOLERANCE;
    if (!reachedCut || end > comp.cut!.duration - TOLERANCE) lasting.push(layer);
    if (reachedCut) layer.dur = util.exactTime(to - layer.start, comp.fps);
  }
  return lasting;
}

/**
 * Call this after the layers of a cut composition were extended or restored at its end. Extends the composition's
 * duration, and with it the `backgrounds`.
 */
export function extendBackgrounds({ comp, layers }: CompData, backgrounds: readonly Layer[]): void {
  const { to = 0, duration } = comp.cut!;
  const lastEnd = Math.max(to, ...layers.map(Project.layerEnd));
  comp.duration = Math.max(comp.duration, Math.min(lastEnd, duration));
  for (const layer of backgrounds) layer.dur = comp.duration - layer.start;
}
