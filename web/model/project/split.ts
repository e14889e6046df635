import { App } from "../../core/app";
import type { CompData, Layer } from "../../core/records";
import { util } from "../../core/util";
import { markPieces } from "../pieces";
import { Tracks } from "../tracks/api";
import { Project, type ProjectApi, type SplitOptions } from "./api";
import { endBackgroundsAtCut } from "./backgrounds";
import { insertAt } from "./copies";
import {
  counterpartIn,
  cutEnd,
  cutStart,
  durationBeforeCut,
  isSeen,
  keepOwnEdge,
  limitsOf,
  MIN_OVERLAP_SECONDS,
  makeWhole,
  neededIn,
  type Span,
} from "./cut-comps";
import { followCopies, layersIn } from "./cut-followers";
import { changedStructure } from "./layers";
import { compsWithin } from "./nesting";
import { cutInside, keepWhole, ownComp, ownCompWithReferences } from "./own-comps";
import { ceilToFrame, floorToFrame, offsetAt } from "./timing";
import { compIn, timeInside } from "./within";

/**
 * Changes the clip's start and end to the frames `from` and `to`. Each remaining frame shows the same picture of the
 * source as before.
 */
function setFrames(layer: Layer, from: number, to: number): void {
  const { timeOfFrame } = util;
  const start = timeOfFrame(from);
  layer.srcOffset = offsetAt(layer, start);
  layer.start = start;
  layer.dur = timeOfFrame(to - from);
}

/**
 * Called after a clip was cut. Puts the second part on the timeline row of the first part, and shows the same
 * animated properties there (`rt.show`).
 *
 * `lastRow` remembers the clip's row. If the user moves the clip to another row later, the program notices the
 * difference and can give the clip a new name.
 */
function shareRow(first: Layer, second: Layer): void {
  second.row = first.row;
  if (first.rt.show) second.rt.show = util.clone(first.rt.show);
  second.rt.lastRow = first.row;
  first.rt.lastRow ??= first.row;
}

/**
 * Deletes all layers that aren't needed between the `limits`. `whole` contains the composition as it was before the
 * cut.
 */
function keepBetween(data: CompData, limits: Partial<Span>, whole: CompData | null): void {
  const { comp } = data;
  const span = { ...limitsOf(comp), ...limits };
  const needed = neededIn(data.layers, span);
  for (const layer of data.layers) {
    if (!needed.has(layer)) Project._pauseLayer(layer);
    // This layer isn't visible any more, but others need it, for example as their parent. If an earlier cut has
    // shortened it, it gets its full length back. Otherwise it would be too short when the composition is extended
    // again.
    else if (!isSeen(layer, span)) makeWhole(layer, comp);
  }
  data.layers = data.layers.filter((layer) => needed.has(layer));
  comp.cut = { ...comp.cut, ...limits, duration: durationBeforeCut(comp), whole: whole?.comp.id };
}

/**
 * `whole` is a copy of the composition that contains `layer`, made before the cut. Returns the nested composition
 * that the same layer shows in this copy.
 */
function wholeInside(layer: Layer, whole: CompData | null): CompData | null {
  const same = whole && counterpartIn(whole.layers, layer);
  return same ? compIn(same) : null;
}

/**
 * Shortens a composition to the part before the time `cut`. Layers and nested compositions that last longer are
 * shortened too. If compositions have different frame rates, the cut may lie inside a frame, which then stays visible.
 * `whole`: a copy of the uncut composition, from which deleted layers can be restored later.
 */
function keepBeforeCut(data: CompData | null, cut: number, whole: CompData | null): void {
  if (!data) return;
  const end = ceilToFrame(cut, data.comp.fps);
  endBackgroundsAtCut(data.comp, data.layers);
  for (const layer of data.layers) {
    keepOwnEdge(layer, data.comp, end);
    if (layer.start >= end - MIN_OVERLAP_SECONDS || Project.layerEnd(layer) <= end + MIN_OVERLAP_SECONDS)
      continue;
    keepBeforeCut(ownCompWithReferences(layer), timeInside([layer], end), wholeInside(layer, whole));
    cutEnd(layer, data.comp, end);
  }
  keepBetween(data, { to: end }, whole);
}

/**
 * Deletes everything before the time `cut` from a composition. The remaining parts of the layers keep their times.
 * `whole`: a copy of the uncut composition, from which deleted layers can be restored later.
 */
function keepAfterCut(data: CompData | null, cut: number, whole: CompData | null): void {
  if (!data) return;
  const start = floorToFrame(cut, data.comp.fps);
  for (const layer of data.layers) {
    keepOwnEdge(layer, data.comp, start);
    if (layer.start >= start - MIN_OVERLAP_SECONDS || Project.layerEnd(layer) <= start + MIN_OVERLAP_SECONDS)
      continue;
    keepAfterCut(ownComp(layer), timeInside([layer], start), wholeInside(layer, whole));
    cutStart(layer, data.comp, start);
  }
  keepBetween(data, { from: start }, whole);
}

export const splitting = {
  split(layer: Layer, time: number, options: SplitOptions = {}): Layer | null {
    const cut = util.frameOf(time);
    const from = util.frameOf(layer.start);
    const to = util.frameOf(Project.layerEnd(layer));
    if (cut <= from || cut >= to) return null;
    const inner = options.shallow ? null : cutInside(layer);
    const shown = Project.getCompData(inner);
    const whole = shown && keepWhole(layer, shown, timeInside([layer], util.timeOfFrame(cut)));
    const compsBefore = compsWithin(inner ? [inner] : []);
    const before = layersIn(compsBefore);
    const [second] = Project.copyLayers([layer], { comps: inner ? [inner] : [], piece: true }) as [Layer];
    setFrames(second, cut, to);
    setFrames(layer, from, cut);
    second.fadeIn = 0;
    layer.fadeOut = 0;
    shareRow(layer, second);
    insertAt(layer, second);
    markPieces(layer, second);
    if (inner) {
      keepAfterCut(Project.getCompData(second.data.compId), second.srcOffset, whole);
      keepBeforeCut(ownCompWithReferences(layer), second.srcOffset, whole);
      followCopies(compsBefore, before, compIn(second)!);
      App.emit("comps:changed");
    }
    if (options.newRow) Tracks.moveToNewRow([second], layer.row ?? null);
    else Tracks.normalize();
    App.setSelection([second.id]);
    changedStructure();
    return second;
  },
} satisfies Partial<ProjectApi>;
