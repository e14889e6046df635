/**
 * When a composition is cut together with a clip that shows it, the layers that lie wholly behind the cut are only
 * left in the compositions of the clip's other parts. If a part takes over some of their time later, they are copied
 * from there.
 */

import type { CompData, Composition, Layer } from "../../core/records";
import { util } from "../../core/util";
import { isCounterpart, originOf, piecesOf } from "../pieces";
import type { RefMaps } from "../refs";
import { Project } from "./api";
import {
  beginsAtCut,
  endsAtCut,
  growEnd,
  growStart,
  limitsOf,
  moveStart,
  TOLERANCE,
  withNeeded,
} from "./cut-comps";
import { MIN_REMAINING_SECONDS } from "./layers";
import { hostedComp, openableComp } from "./nesting";
import { compIn } from "./within";

/** The time that a composition takes over: from its limit `cut` to `end`, which is earlier if it grows at its start. */
export interface TakenTime {
  cut: number;
  end: number;
}

export const compsIn = (clips: readonly Layer[]): CompData[] => clips.flatMap((clip) => compIn(clip) ?? []);

const isHosted = ({ comp }: CompData): boolean =>
  Project.allLayers().some((layer) => hostedComp(layer) === comp.id);

/**
 * Returns the compositions that may contain what `data` has lost by cuts: first those that the other parts of the
 * clip show, then those of deleted parts, which no clip shows any more, and last those that only copies of the parts
 * show. The newest come first, because the user has seen them last.
 */
export function compsOfOtherParts(clip: Layer, { comp: { cut }, layers }: CompData): CompData[] {
  const isRelated = (other: Layer) =>
    Boolean(cut?.removed?.[originOf(other)]) || layers.some((layer) => isCounterpart(layer, other));
  const related = Project.allComps()
    .filter(({ comp, layers: there }) => comp.cut && comp.cut.clip === cut?.clip && there.some(isRelated))
    .reverse();
  const left = related.filter((one) => !isHosted(one));
  return [...compsIn(piecesOf(clip)), ...left, ...related];
}

/** Whether the layer is shown during this time. */
const isSeen = (layer: Layer, { cut, end }: TakenTime): boolean =>
  layer.start < Math.max(cut, end) - TOLERANCE && Project.layerEnd(layer) > Math.min(cut, end) + TOLERANCE;

/** Returns the compositions up to the first one that contains all of this time. */
function untilCovered(all: readonly CompData[], { cut, end }: TakenTime): readonly CompData[] {
  const covering = all.findIndex(({ comp }) => {
    const { from, to } = limitsOf(comp);
    return from < Math.min(cut, end) + TOLERANCE && to > Math.max(cut, end) - TOLERANCE;
  });
  return covering < 0 ? all : all.slice(0, covering + 1);
}

/**
 * Whether the user has made something new for this time, such as another ending. Layers that only last longer than
 * the part that was left don't count, but a layer that was added at its end may begin a little earlier.
 */
function isMadeAnew({ layers }: CompData, others: readonly CompData[], time: TakenTime): boolean {
  const earliest = Math.min(time.cut, time.end) - MIN_REMAINING_SECONDS;
  const isNew = (layer: Layer) =>
    !others.some(({ layers: there }) => there.some((other) => isCounterpart(layer, other)));
  return layers.some((layer) => layer.start > earliest && isSeen(layer, time) && isNew(layer));
}

/**
 * Whether a layer of the composition `comp` lay wholly behind the cut. All others were here too when the composition
 * ended there: if they are missing, the user has deleted them.
 */
function wasBehind(layer: Layer, comp: Composition, { cut, end }: TakenTime): boolean {
  const { from, to } = limitsOf(comp);
  return end > cut
    ? (layer.uncut?.start ?? Math.max(layer.start, from)) > cut - TOLERANCE
    : (layer.uncut?.end ?? Math.min(Project.layerEnd(layer), to)) < cut + TOLERANCE;
}

/**
 * Returns the layers of `other` that `data` has lost by cuts and that are seen during this time, with those that they
 * need, such as a parent that was added there.
 */
function lostLayers({ comp, layers }: CompData, other: CompData, time: TakenTime): Layer[] {
  const removed = comp.cut?.removed;
  // An earlier version of the program didn't note what it removed. Everything that isn't here may be that, except
  // what was added to a later part: there, all older layers are copies.
  const wasRemoved = (layer: Layer) =>
    removed ? removed[originOf(layer)] : layer.origin !== undefined || time.end < time.cut;
  const isHere = (layer: Layer) => {
    const itsTime = { cut: layer.start, end: Project.layerEnd(layer) };
    return layers.some((one) => isCounterpart(one, layer) && isSeen(one, itsTime));
  };
  const absent = other.layers.filter((layer) => wasBehind(layer, other.comp, time) && !isHere(layer));
  const lost = absent.filter((layer) => wasRemoved(layer) && isSeen(layer, time));
  const needed = withNeeded(lost, other.layers);
  return absent.filter((layer) => needed.has(layer));
}

/**
 * Puts the copy on the timeline row that the original has in the composition `other`. A row that was added since the
 * cut may have the same id as another one there.
 */
function keepRow(copy: Layer, { row }: Layer, other: CompData, { comp, layers }: CompData): void {
  const isFromBefore = (clip: Layer) =>
    other.comp.cut?.removed?.[originOf(clip)] || other.layers.some((one) => isCounterpart(one, clip));
  const clips = layers.filter((clip) => clip.row === row);
  if (clips.length && !clips.some(isFromBefore)) return;
  copy.row = row;
  const meta = other.comp.rows?.[row ?? ""];
  if (meta && !clips.length) comp.rows = { ...comp.rows, [row!]: util.clone(meta) };
}

/** Changes the copy of a lost layer so that it is shown when the original was, also before or after a further cut. */
function keepTime(copy: Layer, other: Composition, { fps }: Composition, { cut, end }: TakenTime): void {
  if (endsAtCut(copy, other)) growEnd(copy, fps, Math.max(cut, end));
  if (beginsAtCut(copy, other)) growStart(copy, fps, Math.min(cut, end));
  if (end < cut) copy.dur = Math.min(copy.dur, util.exactTime(cut - copy.start, fps));
  else if (copy.start < cut - TOLERANCE) moveStart(copy, cut, fps);
}

/** Copies lost layers from the composition `other`. If a clip shows that one, nested compositions are copied too. */
function copyFrom(other: CompData, data: CompData, time: TakenTime): Layer[] {
  const { layers } = data;
  const lost = lostLayers(data, other, time);
  if (!lost.length) return [];
  const hereFor = (one?: Layer) => one && layers.find((layer) => isCounterpart(layer, one));
  const layer: RefMaps["layer"] = (id, ifUncopied) =>
    hereFor(other.layers.find((one) => one.id === id))?.id ??
    (ifUncopied && ifUncopied !== "together" ? id : null);
  const comps = isHosted(other) ? lost.flatMap((one) => openableComp(one) ?? []) : [];
  const copies = Project.copyLayers(lost, { piece: true, comps, outside: { layer } });
  for (const [i, copy] of copies.entries()) {
    const original = lost[i]!;
    const above = hereFor(other.layers.slice(0, other.layers.indexOf(original)).findLast(hereFor));
    // Parts of a clip that was cut inside the composition belong together again.
    const clip = hereFor(original)?.pieceOf;
    if (clip) copy.pieceOf = clip;
    keepTime(copy, other.comp, data.comp, time);
    keepRow(copy, original, other, data);
    layers.splice(above ? layers.indexOf(above) + 1 : 0, 0, copy);
  }
  return copies;
}

/**
 * Copies the layers that the composition has lost by cuts and that are seen during the time that it takes over. What
 * the user has deleted here or added to another part isn't copied; nor is anything if the user has made something new
 * for this time. Returns the copies.
 */
export function bringOver(data: CompData, others: readonly CompData[], time: TakenTime): Layer[] {
  const sources = others.filter(({ comp }) => comp !== data.comp);
  if (isMadeAnew(data, sources, time)) return [];
  return untilCovered(sources, time).flatMap((other) => copyFrom(other, data, time));
}
