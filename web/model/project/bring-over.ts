/**
 * When a composition is cut together with a clip that shows it, the layers that lie wholly behind the cut are only
 * left in the compositions of the clip's other parts. If a part takes over some of their time later, they are copied
 * from there.
 */

import type { CompData, Composition, Layer } from "../../core/records";
import { util } from "../../core/util";
import { isVisual } from "../layer";
import { isCounterpart, piecesOf } from "../pieces";
import type { RefMaps } from "../refs";
import { Project } from "./api";
import {
  beginsAtCut,
  endsAtCut,
  hadBeforeCut,
  limitsOf,
  makeWhole,
  moveStart,
  TOLERANCE,
  withNeeded,
} from "./cut-comps";
import { hostedComp, openableComp } from "./nesting";
import { compIn } from "./within";

interface Span {
  from: number;
  to: number;
}

/** The time that a composition takes over when it grows at its end (`isLater`) or at its start. */
export interface TakenTime extends Span {
  isLater: boolean;
}

export const compsIn = (clips: readonly Layer[]): CompData[] => clips.flatMap((clip) => compIn(clip) ?? []);

const isHosted = ({ comp }: CompData): boolean =>
  Project.allLayers().some((layer) => hostedComp(layer) === comp.id);

/**
 * Returns the compositions that may contain what `data` has lost by cuts. They are sorted by how well they tell what the
 * user has seen there last:
 *
 * - those that the other parts of the clip show. The next part comes first: the one after the clip if `isLater`,
 *   otherwise the one before it;
 * - those of deleted parts, which no clip shows any more, the newest first;
 * - those that only copies of the parts show.
 */
export function compsOfOtherParts(clip: Layer, data: CompData, isLater: boolean): CompData[] {
  const isRelated = (other: Layer) =>
    hadBeforeCut(data.comp, other) || data.layers.some((layer) => isCounterpart(layer, other));
  const related = Project.allComps()
    .filter(({ comp, layers }) => comp.cut && comp.cut.clip === data.comp.cut?.clip && layers.some(isRelated))
    .reverse();
  const left = related.filter((one) => !isHosted(one));
  const parts = piecesOf(clip);
  const before = parts.slice(0, parts.indexOf(clip)).reverse();
  const after = parts.slice(parts.indexOf(clip) + 1);
  return [...compsIn(isLater ? [...after, ...before] : [...before, ...after]), ...left, ...related];
}

const layersIn = (layer: Layer): readonly Layer[] => compIn(layer)?.layers ?? [];

const spanOf = (layer: Layer): Span => ({ from: layer.start, to: Project.layerEnd(layer) });

const overlap = (one: Span, other: Span): boolean =>
  one.from < other.to - TOLERANCE && one.to > other.from + TOLERANCE;

/**
 * Returns the one of these layers that is the same as `other` in another part. A clip that was cut inside the
 * composition has several pieces, which are shown at other times and may lie elsewhere in the stack.
 */
const sameIn = (layers: readonly Layer[], other: Layer): Layer | undefined =>
  layers.find((layer) => isCounterpart(layer, other) && overlap(spanOf(layer), spanOf(other)));

/**
 * Whether a layer of the composition `comp` lay wholly behind the cut. All others were here too when the composition
 * ended there: if they are missing, the user has deleted them.
 */
function wasBehind(layer: Layer, comp: Composition, { from, to, isLater }: TakenTime): boolean {
  const [span, limits] = [spanOf(layer), limitsOf(comp)];
  // Where a layer reaches beyond the limits of its composition, nobody has seen it.
  const seen = overlap(span, limits)
    ? { from: Math.max(span.from, limits.from), to: Math.min(span.to, limits.to) }
    : span;
  const { start = seen.from } = (beginsAtCut(layer, comp) && layer.uncut) || {};
  const { end = seen.to } = (endsAtCut(layer, comp) && layer.uncut) || {};
  // The cut may have been inside a frame, which then belongs to both parts.
  const frame = 1 / comp.fps;
  return isLater ? start > from - frame : end < to + frame;
}

/**
 * Returns what the user has made here behind the cut, such as another ending. Sounds don't count. If an earlier version
 * of the program has cut the composition, nobody knows what is new.
 */
function madeBehind({ comp, layers }: CompData, time: TakenTime): Layer[] {
  if (comp.cut?.layers === undefined) return [];
  const isNew = (layer: Layer) => isVisual(layer) && !hadBeforeCut(comp, layer);
  return layers.filter((layer) => isNew(layer) && wasBehind(layer, comp, time));
}

/** Whether a layer of another part is older than the cut, so that the composition once had it too. */
function isOlderThanCut(layer: Layer, { comp }: CompData, { isLater }: TakenTime): boolean {
  // An earlier version of the program didn't note which layers there were. But a later part only contains copies of
  // them, so a layer there that isn't a copy is new.
  if (comp.cut?.layers === undefined) return layer.origin !== undefined || !isLater;
  // The user may have put such layers into a nested composition in the other part.
  const inside = layersIn(layer);
  return hadBeforeCut(comp, layer) || (inside.length > 0 && inside.every((one) => hadBeforeCut(comp, one)));
}

/**
 * Whether the user has put the layer into a nested composition here. It then doesn't grow together with this one, so
 * the time that was taken over is missing.
 */
const wasNested = (layer: Layer, { layers }: CompData, time: TakenTime): boolean =>
  layers.some(
    (clip) => !overlap(spanOf(clip), time) && layersIn(clip).some((inside) => isCounterpart(inside, layer)),
  );

/**
 * Returns the layers of `other` that `data` has lost by cuts and that were seen there during this time, with those
 * that they need, such as a parent that was added there. The compositions `newer` tell better what was seen between
 * their limits. What the user has replaced by something new isn't returned.
 */
function lostLayers(data: CompData, other: CompData, time: TakenTime, newer: readonly CompData[]): Layer[] {
  const isSeenIn = ({ comp }: CompData, layer: Layer) => {
    const { from, to } = limitsOf(comp);
    const seen = { from: Math.max(from, time.from), to: Math.min(to, time.to) };
    return seen.from < seen.to && overlap(spanOf(layer), seen);
  };
  const made = madeBehind(data, time);
  const isReplaced = (layer: Layer) => made.some((one) => overlap(spanOf(one), spanOf(layer)));
  const isBehind = (layer: Layer) => wasBehind(layer, other.comp, time);
  const isMissing = (layer: Layer) =>
    wasNested(layer, data, time) || (isOlderThanCut(layer, data, time) && isBehind(layer));
  const absent = other.layers.filter((layer) => !sameIn(data.layers, layer));
  const lost = absent
    .filter((layer) => isSeenIn(other, layer) && isMissing(layer))
    .filter((layer) => !newer.some((one) => isSeenIn(one, layer)) && !isReplaced(layer));
  const needed = withNeeded(lost, other.layers);
  return absent.filter((layer) => lost.includes(layer) || (needed.has(layer) && isBehind(layer)));
}

/**
 * Puts the copy on the timeline row that the original has in the composition `other`. A row that was added since the
 * cut may have the same id as another one there.
 */
function keepRow(copy: Layer, { row }: Layer, other: CompData, { comp, layers }: CompData): void {
  const isFromBefore = (clip: Layer) =>
    hadBeforeCut(comp, clip) || other.layers.some((one) => isCounterpart(one, clip));
  const clips = layers.filter((clip) => clip.row === row);
  if (clips.length && !clips.some(isFromBefore)) return;
  copy.row = row;
  const meta = other.comp.rows?.[row ?? ""];
  if (meta && !clips.length) comp.rows = { ...comp.rows, [row!]: util.clone(meta) };
}

/** Gives the copy of a lost layer back what cuts of its composition took, but doesn't let it reach over the old cut. */
function keepTime(copy: Layer, other: Composition, { fps }: Composition, time: TakenTime): void {
  makeWhole(copy, other);
  const { from, to, isLater } = time;
  const frame = 1 / fps;
  const { from: start, to: end } = spanOf(copy);
  if (isLater && start < from - frame && end > from) moveStart(copy, from, fps);
  if (!isLater && start < to && end > to + frame) copy.dur = util.exactTime(to - start, fps);
}

/**
 * Returns the index at which the copy of a lost layer belongs: beside the clips of its timeline row, or else under the
 * same layer as the original among the layers `there`.
 */
function placeOf(copy: Layer, original: Layer, there: readonly Layer[], layers: readonly Layer[]): number {
  const beside = layers.findIndex(({ row }) => row !== undefined && row === copy.row);
  if (beside >= 0) return beside;
  const above = there.slice(0, there.indexOf(original)).findLast((one) => sameIn(layers, one));
  return above ? layers.indexOf(sameIn(layers, above)!) + 1 : 0;
}

/** Copies lost layers from the composition `other`. If a clip shows that one, nested compositions are copied too. */
function copyFrom(data: CompData, other: CompData, time: TakenTime, newer: readonly CompData[]): void {
  const { layers } = data;
  const lost = lostLayers(data, other, time, newer);
  if (!lost.length) return;
  const hereFor = (one?: Layer) =>
    one && (sameIn(layers, one) ?? layers.find((layer) => isCounterpart(layer, one)));
  const layer: RefMaps["layer"] = (id, ifUncopied) =>
    hereFor(other.layers.find((one) => one.id === id))?.id ??
    (ifUncopied && ifUncopied !== "together" ? id : null);
  const comps = isHosted(other) ? lost.flatMap((one) => openableComp(one) ?? []) : [];
  const copies = Project.copyLayers(lost, { piece: true, comps, outside: { layer } });
  for (const [i, copy] of copies.entries()) {
    const original = lost[i]!;
    // Parts of a clip that was cut inside the composition belong together again.
    const clip = hereFor(original)?.pieceOf;
    if (clip) copy.pieceOf = clip;
    keepTime(copy, other.comp, data.comp, time);
    keepRow(copy, original, other, data);
    layers.splice(placeOf(copy, original, other.layers, layers), 0, copy);
  }
}

/**
 * Copies the layers that the composition has lost by cuts and that are seen during the time that it takes over. What
 * the user has deleted here or added to another part isn't copied.
 */
export function bringOver(data: CompData, others: readonly CompData[], time: TakenTime): void {
  const sources = others.filter(({ comp }) => comp !== data.comp);
  const whole = sources.find(({ comp }) => {
    const { from, to } = limitsOf(comp);
    return from < time.from + TOLERANCE && to > time.to - TOLERANCE;
  });
  if (whole) copyFrom(data, whole, time, []);
  else for (const [i, other] of sources.entries()) copyFrom(data, other, time, sources.slice(0, i));
}
