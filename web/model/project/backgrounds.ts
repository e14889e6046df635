import { App } from "../../core/app";
import type { CompData, Composition, Layer } from "../../core/records";
import { util } from "../../core/util";
import { isCounterpart } from "../pieces";
import { Project } from "./api";
import { beginsAtCut, endsAtCut, isSeen, limitsOf, TOLERANCE } from "./cut-comps";

/** Whether the layer follows the composition's duration, such as a solid, and ends together with it. */
const endsWithComp = (layer: Layer, comp: Composition): boolean =>
  Boolean(App.layerType(layer)?.followsDuration) &&
  Math.abs(Project.layerEnd(layer) - comp.duration) <= util.timeOfFrame(0.5, comp.fps);

/**
 * Whether the layer is a background: it follows the composition's duration, and lasts from its beginning to its end. In
 * a part of a cut scene, it may begin where the scene was cut.
 */
export function isBackground(layer: Layer, comp: Composition): boolean {
  const start = beginsAtCut(layer, comp) ? layer.uncut!.start! : layer.start;
  return endsWithComp(layer, comp) && start <= util.timeOfFrame(0.5, comp.fps);
}

/**
 * Whether the background was the last one of its composition when this was cut, so that no other background followed
 * it. A background that the user has added or extended since then is also the last one.
 */
function isLastBackground(layer: Layer, comp: Composition): boolean {
  if (!isBackground(layer, comp)) return false;
  const limits = limitsOf(comp);
  const whole = Project.getCompData(comp.cut?.whole);
  // If the background was cut into parts, only the same part counts.
  const span = { from: layer.start, to: Math.min(limits.to, Project.layerEnd(layer)) };
  const original = whole?.layers.find((one) => isCounterpart(one, layer) && isSeen(one, span));
  const end = layer.uncut?.end ?? (original && Project.layerEnd(original)) ?? 0;
  const sceneEnd = layer.uncut?.end === undefined && whole ? whole.comp.duration : comp.cut!.duration;
  return end < limits.to - TOLERANCE || end > sceneEnd - TOLERANCE;
}

/**
 * If the user adds a longer clip to a cut composition, automatic length extends the backgrounds beyond the cut. Many of
 * them ended even later before the cut. Lets these end at the cut again, so that they can get back their old end like
 * all other layers. Call this before the composition is extended or cut again.
 *
 * Returns the backgrounds that must last until the composition's end.
 */
export function endBackgroundsAtCut(comp: Composition, layers: readonly Layer[]): Layer[] {
  const { to } = limitsOf(comp);
  const extended = layers.filter(
    (layer) => endsWithComp(layer, comp) && Project.layerEnd(layer) > to - TOLERANCE,
  );
  const last = extended.filter((layer) => isLastBackground(layer, comp));
  for (const layer of extended)
    if ((layer.uncut?.end ?? 0) > Project.layerEnd(layer))
      layer.dur = util.exactTime(to - layer.start, comp.fps);
  return last;
}

/**
 * Call this after the layers of a cut composition were extended or restored at its end. Extends the composition's
 * duration, and with it the `backgrounds`. Those that the cut still shortens stay as they are, so that they can get back
 * their old end later.
 */
export function extendBackgrounds({ comp, layers }: CompData, backgrounds: readonly Layer[]): void {
  const { to = 0, duration } = comp.cut!;
  const lastEnd = Math.max(to, ...layers.map(Project.layerEnd));
  comp.duration = Math.max(comp.duration, Math.min(lastEnd, duration));
  // With a longer clip, the scene may now last longer than before the cut.
  comp.cut!.duration = Math.max(duration, Math.min(to, comp.duration));
  for (const layer of backgrounds) if (!endsAtCut(layer, comp)) layer.dur = comp.duration - layer.start;
}
