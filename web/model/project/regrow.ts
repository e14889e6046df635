import { App } from "../../core/app";
import type { CompData, Composition, Layer } from "../../core/records";
import { util } from "../../core/util";
import { commitWorks } from "../history/api";
import { isCounterpart, originOf, piecesOf } from "../pieces";
import { Tracks } from "../tracks/api";
import { Project } from "./api";
import { hostedComp } from "./nesting";
import { ceilToFrame, floorToFrame, offsetAt } from "./timing";
import { compIn, timeInside } from "./within";

declare module "../../core/records" {
  interface Composition {
    /**
     * Set if the composition was cut together with a clip that shows it. It then only contains what lies between the
     * times `from` and `to`. `duration` is its duration before the cut. The keys of `removed` are the ids (`originOf`)
     * of the layers that the cuts have removed, because they lay wholly outside this time.
     */
    cut?: { from?: number; to?: number; duration: number; removed?: Record<string, true> };
  }
  interface Layer {
    /** Start, end and fades of the layer before it was shortened together with its composition. */
    uncut?: { start?: number; fadeIn?: number; end?: number; fadeOut?: number };
  }
}

const TOLERANCE = 1e-3;

/** Returns the times between which the composition was left by cuts. */
const limitsOf = ({ cut }: Composition) => ({
  from: cut?.from ?? Number.NEGATIVE_INFINITY,
  to: cut?.to ?? Number.POSITIVE_INFINITY,
});

/** Notes where a composition was cut, and which layers it has lost thereby. */
export function rememberCut(
  comp: Composition,
  limits: { from: number } | { to: number },
  lost: readonly Layer[],
): void {
  const removed = { ...comp.cut?.removed };
  for (const layer of lost) removed[originOf(layer)] = true;
  comp.cut = { duration: comp.duration, ...comp.cut, ...limits, removed };
}

/** Whether the layer ends where its composition was cut, but lasted longer before. */
function endsAtCut(layer: Layer, comp: Composition): boolean {
  const { to } = limitsOf(comp);
  return Math.abs(Project.layerEnd(layer) - to) < TOLERANCE && (layer.uncut?.end ?? to) > to + TOLERANCE;
}

/** Whether the layer begins where its composition was cut, but began earlier before. */
function beginsAtCut(layer: Layer, comp: Composition): boolean {
  const { from } = limitsOf(comp);
  return Math.abs(layer.start - from) < TOLERANCE && (layer.uncut?.start ?? from) < from - TOLERANCE;
}

/** Ends a layer at the time `to`, where its composition is cut. */
export function cutEnd(layer: Layer, comp: Composition, to: number): void {
  if (!endsAtCut(layer, comp))
    layer.uncut = { ...layer.uncut, end: Project.layerEnd(layer), fadeOut: layer.fadeOut };
  layer.dur = util.exactTime(to - layer.start, comp.fps);
  layer.fadeOut = 0;
}

function moveStart(layer: Layer, start: number, fps: number): void {
  layer.dur = util.exactTime(Project.layerEnd(layer) - start, fps);
  layer.srcOffset = offsetAt(layer, start, fps);
  layer.start = start;
}

/** Begins a layer at the time `from`, where its composition is cut. */
export function cutStart(layer: Layer, comp: Composition, from: number): void {
  if (!beginsAtCut(layer, comp)) layer.uncut = { ...layer.uncut, start: layer.start, fadeIn: layer.fadeIn };
  moveStart(layer, from, comp.fps);
  layer.fadeIn = 0;
}

function growEnd(layer: Layer, { fps }: Composition, to: number): void {
  const { end = to, fadeOut = 0 } = layer.uncut!;
  layer.dur = util.exactTime(Math.min(to, end) - layer.start, fps);
  if (to >= end) layer.fadeOut = fadeOut;
}

function growStart(layer: Layer, { fps }: Composition, from: number): void {
  const { start = from, fadeIn = 0 } = layer.uncut!;
  moveStart(layer, Math.max(from, start), fps);
  if (from <= start) layer.fadeIn = fadeIn;
}

const compsIn = (clips: readonly Layer[]): CompData[] => clips.flatMap((clip) => compIn(clip) ?? []);

/**
 * Returns the compositions that the other parts of a cut clip show. If another part was deleted, the project still contains
 * its composition, which no clip shows. The newest of these comes first: it is what the user has seen last.
 */
function compsOfOtherParts(clip: Layer, { comp: { cut }, layers }: CompData): CompData[] {
  const shown = new Set(Project.allLayers().map(hostedComp));
  const isRelated = (other: Layer) =>
    Boolean(cut?.removed?.[originOf(other)]) || layers.some((layer) => isCounterpart(layer, other));
  const left = Project.allComps().filter(
    ({ comp, layers: there }) => comp.cut && !shown.has(comp.id) && there.some(isRelated),
  );
  return [...compsIn(piecesOf(clip)), ...left.reverse()];
}

/** Whether the layer is shown between `from` and `to`. */
const isSeen = (layer: Layer, from: number, to: number): boolean =>
  layer.start < to - TOLERANCE && Project.layerEnd(layer) > from + TOLERANCE;

/** Whether the layer was shown before and after the time `cut`, until its composition was cut there. */
function wasCutAt(layer: Layer, cut: number): boolean {
  const { start = layer.start, end = Project.layerEnd(layer) } = layer.uncut ?? {};
  return start < cut - TOLERANCE && end > cut + TOLERANCE;
}

/** Returns the compositions up to the first one that contains all of the time between `from` and `to`. */
function untilCovered(all: readonly CompData[], from: number, to: number): readonly CompData[] {
  const covering = all.findIndex(({ comp }) => {
    const limits = limitsOf(comp);
    return limits.from < from + TOLERANCE && limits.to > to - TOLERANCE;
  });
  return covering < 0 ? all : all.slice(0, covering + 1);
}

/**
 * Layers that lay wholly behind the cut only exist in the compositions of other parts of the clip (`others`). When a
 * composition takes over the time from its limit `cut` to `end`, copies those that are seen then, so that they stay
 * visible. What the user has deleted here or added there isn't copied. Returns the copies.
 */
function bringOver(
  { comp, layers }: CompData,
  others: readonly CompData[],
  cut: number,
  end: number,
): Layer[] {
  const [from, to] = [Math.min(cut, end), Math.max(cut, end)];
  const isHere = (other: Layer) =>
    layers.some(
      (layer) => isCounterpart(layer, other) && isSeen(layer, other.start, Project.layerEnd(other)),
    );
  const isMissing = (other: Layer) =>
    comp.cut?.removed?.[originOf(other)] &&
    isSeen(other, from, to) &&
    !wasCutAt(other, cut) &&
    !isHere(other);
  const brought: Layer[] = [];
  for (const { comp: otherComp, layers: there } of untilCovered(others, from, to)) {
    const hereFor = (other?: Layer) => other && layers.find((layer) => isCounterpart(layer, other));
    const missing = there.filter(isMissing);
    const outside = (id: string) => hereFor(there.find((other) => other.id === id))?.id ?? id;
    const copies = Project.copyLayers(missing, { piece: true, outside: { layer: outside } });
    for (const [i, copy] of copies.entries()) {
      const above = hereFor(there.slice(0, there.indexOf(missing[i]!)).findLast(hereFor));
      layers.splice(above ? layers.indexOf(above) + 1 : 0, 0, copy);
      // The other composition may have been cut a second time, within this layer.
      if (endsAtCut(copy, otherComp)) growEnd(copy, comp, to);
      if (beginsAtCut(copy, otherComp)) growStart(copy, comp, from);
    }
    brought.push(...copies);
  }
  return brought;
}

/**
 * When a clip is cut, the composition that it shows is cut too. If the user then makes the clip longer again, for
 * example by moving the cut, the layers that were shortened in the composition grow with it. `othersOf` returns the
 * compositions that other parts of the clip show.
 */
function regrow(clip: Layer, othersOf: (data: CompData) => readonly CompData[]): void {
  const data = compIn(clip);
  const cut = data?.comp.cut;
  if (!cut) return;
  const { comp, layers } = data;
  const from = floorToFrame(timeInside([clip], clip.start), comp.fps);
  const to = ceilToFrame(timeInside([clip], Project.layerEnd(clip)), comp.fps);
  const limits = limitsOf(comp);
  const [isLater, isEarlier] = [to > limits.to + TOLERANCE, from < limits.from - TOLERANCE];
  if (!isLater && !isEarlier) return;
  const ended = isLater ? layers.filter((layer) => endsAtCut(layer, comp)) : [];
  const begun = isEarlier ? layers.filter((layer) => beginsAtCut(layer, comp)) : [];
  for (const layer of ended) growEnd(layer, comp, to);
  for (const layer of begun) growStart(layer, comp, from);
  const others = othersOf(data);
  const later = isLater ? bringOver(data, others, limits.to, to) : [];
  const earlier = isEarlier ? bringOver(data, others, limits.from, from) : [];
  Object.assign(cut, isLater && { to }, isEarlier && { from });
  for (const layer of new Set([...ended, ...begun, ...later, ...earlier])) {
    const sameLayers = [data, ...others].flatMap((one) =>
      one.layers.filter((other) => isCounterpart(layer, other)),
    );
    regrow(layer, () => compsIn(sameLayers));
  }
  Tracks.normalize(layers, comp);
}

commitWorks.add({
  id: "regrow",
  order: 15,
  run() {
    for (const clip of App.project.layers) regrow(clip, (data) => compsOfOtherParts(clip, data));
  },
});
