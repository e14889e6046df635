/**
 * When a clip is cut that shows a composition, each part of the clip gets a composition of its own. This
 * lacks the layers that lie wholly behind the cut, which means on the side of the other part. If the user
 * moves the cut later, one part takes over time from the other, and the layers that are seen during this time
 * are copied from the other composition.
 */

import type { CompData, Composition, Layer } from "../../core/records";
import { util } from "../../core/util";
import { isVisual } from "../layer";
import { isCounterpart, piecesOf } from "../pieces";
import type { RefMaps } from "../refs";
import { Project } from "./api";
import {
  beginsAtCut,
  deleteUnneeded,
  endsAtCut,
  limitsOf,
  makeWhole,
  moveStart,
  TOLERANCE,
  wasTaken,
  withNeeded,
} from "./cut-comps";
import { rememberPlaces } from "./leaving";
import { hostedComp, openableComp } from "./nesting";
import { compIn, timeAround } from "./within";

interface Span {
  from: number;
  to: number;
}

/** The time that a composition takes over when it grows at its end (`isLater`) or at its start. */
export interface TakenTime extends Span {
  isLater: boolean;
}

export const compsIn = (clips: readonly Layer[]): CompData[] => clips.flatMap((clip) => compIn(clip) ?? []);

/** Whether the composition has the layer of another part, or had it until a cut. */
const knows = ({ comp, layers }: CompData, layer: Layer): boolean =>
  wasTaken(comp, layer) || layers.some((one) => isCounterpart(one, layer));

/** Whether any clip shows the composition. */
const isHosted = ({ comp }: CompData): boolean =>
  Project.allLayers().some((layer) => hostedComp(layer) === comp.id);

/**
 * Returns the compositions that may contain what the composition `data` of the clip has lost by cuts. The
 * ones that tell best what the user has seen last come first:
 *
 * - those that the other parts of the clip show. The next part comes first: the one after the clip if
 *   `isLater`, otherwise the one before it;
 * - those of deleted parts, which no clip shows any more, the newest first;
 * - those that only copies of the parts show.
 */
export function compsOfOtherParts(clip: Layer, data: CompData, isLater: boolean): CompData[] {
  const related = Project.allComps()
    .filter(
      ({ comp, layers }) =>
        comp.cut && comp.cut.clip === data.comp.cut?.clip && layers.some((layer) => knows(data, layer)),
    )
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
 * Returns the one of these layers that corresponds to the layer `other` of another part. If a clip was cut
 * inside the composition, this is the piece that is shown at the same time.
 */
const counterpartIn = (layers: readonly Layer[], other: Layer): Layer | undefined =>
  layers.find((layer) => isCounterpart(layer, other) && overlap(spanOf(layer), spanOf(other)));

/**
 * Whether a layer of the composition `comp` lies wholly outside these limits of another part. Cuts only take
 * such layers.
 */
function isBeyond({ from, to }: Span, layer: Layer, comp: Composition): boolean {
  const [span, limits] = [spanOf(layer), limitsOf(comp)];
  // Parts of a layer outside the limits of its composition were never seen.
  const seen = overlap(span, limits)
    ? { from: Math.max(span.from, limits.from), to: Math.min(span.to, limits.to) }
    : span;
  const { start = seen.from } = (beginsAtCut(layer, comp) && layer.uncut) || {};
  const { end = seen.to } = (endsAtCut(layer, comp) && layer.uncut) || {};
  return start > to - TOLERANCE || end < from + TOLERANCE;
}

/**
 * Whether a cut has taken the layer of another part from the composition: wholly, or only a piece of a clip
 * that was cut inside. If not, the layer is new, or the user has deleted it in this composition.
 */
function isTaken(layer: Layer, data: CompData, { isLater }: TakenTime): boolean {
  // An earlier version of the program didn't note which layers a cut took. But it copied all layers for the
  // later part, so a layer there that isn't a copy is new.
  return data.comp.cut?.lost === undefined ? layer.origin !== undefined || !isLater : knows(data, layer);
}

/**
 * Whether the user has put the layer into a nested composition of this one after the cut. The clip that shows
 * the nested composition doesn't grow when time is taken over, so the layer is missing then.
 */
const wasNested = (layer: Layer, { layers }: CompData, time: TakenTime): boolean =>
  layers.some(
    (clip) => !overlap(spanOf(clip), time) && layersIn(clip).some((inside) => isCounterpart(inside, layer)),
  );

/** Returns the layers that the clip shows, with the times at which they are seen in the clip's composition. */
const contentOf = (clip: Layer, { fps }: Composition): Layer[] =>
  layersIn(clip).map((layer) => ({ ...layer, start: timeAround([clip], layer.start, fps) }));

/** Returns a function that tells whether `data` has lost a layer of the composition `other` by cuts. */
function lossesOf(data: CompData, other: CompData, time: TakenTime): (layer: Layer) => boolean {
  const isLost = (layer: Layer): boolean => {
    if (counterpartIn(data.layers, layer)) return false;
    if (wasNested(layer, data, time)) return true;
    return isTaken(layer, data, time)
      ? isBeyond(limitsOf(data.comp), layer, other.comp)
      : // The user may have put lost layers into a nested composition in the other part.
        contentOf(layer, other.comp).some(isLost);
  };
  return isLost;
}

/**
 * Returns the lost layers of the composition `other` that were seen during this time, together with those that
 * they need, such as a parent. Layers of a deleted part that the user has replaced by something new are left
 * out. So are those that were seen at a time for which one of the `preferred` compositions tells what was there.
 */
function layersToCopy(
  data: CompData,
  other: CompData,
  time: TakenTime,
  isLost: (layer: Layer) => boolean,
  preferred: readonly CompData[],
): Layer[] {
  const isSeenIn = ({ comp }: CompData, layer: Layer) => {
    const { from, to } = limitsOf(comp);
    const seen = { from: Math.max(from, time.from), to: Math.min(to, time.to) };
    return seen.from < seen.to && overlap(spanOf(layer), seen);
  };
  // If the other part was deleted, the user may have made something new in its place, such as another ending.
  // Sounds don't count.
  const isMade = (layer: Layer) =>
    isVisual(layer) && !knows(other, layer) && isBeyond(limitsOf(data.comp), layer, data.comp);
  const made = isHosted(other) ? [] : data.layers.filter(isMade);
  const isReplaced = (layer: Layer) => made.some((one) => overlap(spanOf(one), spanOf(layer)));
  const seen = other.layers
    .filter((layer) => isSeenIn(other, layer) && isLost(layer))
    .filter((layer) => !preferred.some((one) => isSeenIn(one, layer)) && !isReplaced(layer));
  const needed = withNeeded(seen, other.layers);
  const isMissing = (layer: Layer) =>
    !counterpartIn(data.layers, layer) && isBeyond(limitsOf(data.comp), layer, other.comp);
  return other.layers.filter((layer) => seen.includes(layer) || (needed.has(layer) && isMissing(layer)));
}

/**
 * Puts the copy on the timeline row that the original has in the composition `other`. If the user has added a
 * row since the cut, this may have the same id without being the same row. The copy then gets a row of its
 * own.
 */
function restoreRow(copy: Layer, { row }: Layer, other: CompData, { comp, layers }: CompData): void {
  const clips = layers.filter((clip) => clip.row === row);
  if (clips.length && !clips.some((clip) => knows(other, clip))) return;
  copy.row = row;
  const meta = other.comp.rows?.[row ?? ""];
  if (meta && !clips.length) comp.rows = { ...comp.rows, [row!]: util.clone(meta) };
}

/**
 * Gives the copy of a lost layer the length that it had before the cuts, but doesn't let it reach over the
 * old cut.
 */
function restoreTime(copy: Layer, other: Composition, { fps }: Composition, time: TakenTime): void {
  makeWhole(copy, other);
  const { from, to, isLater } = time;
  const { from: start, to: end } = spanOf(copy);
  if (isLater && start < from - TOLERANCE && end > from) moveStart(copy, from, fps);
  if (!isLater && start < to && end > to + TOLERANCE) copy.dur = util.exactTime(to - start, fps);
}

/**
 * Returns the index at which the copy of a lost layer belongs: beside the clips of its timeline row, or else
 * under the counterpart of the layer that lies above the original. `there` contains the layers among which
 * the original lies.
 */
function placeOf(copy: Layer, original: Layer, there: readonly Layer[], layers: readonly Layer[]): number {
  const beside = layers.findIndex(({ row }) => row !== undefined && row === copy.row);
  if (beside >= 0) return beside;
  const above = there.slice(0, there.indexOf(original)).findLast((one) => counterpartIn(layers, one));
  return above ? layers.indexOf(counterpartIn(layers, above)!) + 1 : 0;
}

/**
 * The user may have put lost layers into a new nested composition in the other part, together with layers that
 * this part still has. Removes from the clip's nested composition all but the layers that were `lost`.
 */
function keepLost(clip: Layer, lost: readonly Layer[]): void {
  const inner = compIn(clip);
  const kept = inner?.layers.filter((layer) => lost.some((one) => isCounterpart(one, layer)));
  if (kept?.length) deleteUnneeded(inner!, kept);
}

/**
 * If the user has deleted the parent of a lost layer in the composition `data`, the layer's copy loses this
 * parent. Moves it to where the original is visible.
 */
function placeOrphans(
  copies: readonly Layer[],
  originals: readonly Layer[],
  data: CompData,
  other: CompData,
): void {
  const orphans = copies.flatMap((copy, i) =>
    originals[i]!.parent && !copy.parent ? [{ copy, original: originals[i]! }] : [],
  );
  if (!orphans.length) return;
  const settlers = Project.withComp(other.comp.id, () =>
    rememberPlaces(orphans.map(({ original }) => original)),
  );
  Project.withComp(data.comp.id, () => {
    for (const [i, { copy }] of orphans.entries()) settlers[i]!(copy);
  });
}

/**
 * Copies lost layers from the composition `other` to `data`. If a clip still shows `other`, nested
 * compositions are copied too, because both parts of the clip must not share them. So are those from which
 * `keepLost` removes layers.
 */
function copyFrom(data: CompData, other: CompData, time: TakenTime, preferred: readonly CompData[]): void {
  const { layers } = data;
  const isLost = lossesOf(data, other, time);
  const lost = layersToCopy(data, other, time, isLost, preferred);
  if (!lost.length) return;
  const ownCounterpart = (one?: Layer) =>
    one && (counterpartIn(layers, one) ?? layers.find((layer) => isCounterpart(layer, one)));
  // The copies refer to the layers that `data` has already. References to missing layers only stay if they
  // may lead to other compositions.
  const layer: RefMaps["layer"] = (id, ifUncopied) =>
    ownCounterpart(other.layers.find((one) => one.id === id))?.id ??
    (ifUncopied && ifUncopied !== "together" ? id : null);
  const isNew = (one: Layer) => !isTaken(one, data, time);
  const comps = (isHosted(other) ? lost : lost.filter(isNew)).flatMap((one) => openableComp(one) ?? []);
  const copies = Project.copyLayers(lost, { piece: true, comps, outside: { layer } });
  for (const [i, copy] of copies.entries()) {
    const original = lost[i]!;
    if (isNew(original)) keepLost(copy, contentOf(original, other.comp).filter(isLost));
    // Parts of a clip that was cut inside the composition belong together again.
    const clip = ownCounterpart(original)?.pieceOf;
    if (clip) copy.pieceOf = clip;
    restoreTime(copy, other.comp, data.comp, time);
    restoreRow(copy, original, other, data);
    layers.splice(placeOf(copy, original, other.layers, layers), 0, copy);
  }
  placeOrphans(copies, lost, data, other);
}

/**
 * Copies the layers that the composition has lost by cuts and that are seen during the time that it takes
 * over. What the user has deleted in this composition or added to another part isn't copied.
 */
export function bringOver(data: CompData, others: readonly CompData[], time: TakenTime): void {
  const sources = others.filter(({ comp }) => comp !== data.comp);
  // If a composition covers the whole time, it alone tells what was there. Otherwise all of them are needed.
  const whole = sources.find(({ comp }) => {
    const { from, to } = limitsOf(comp);
    return from < time.from + TOLERANCE && to > time.to - TOLERANCE;
  });
  if (whole) copyFrom(data, whole, time, []);
  else for (const [i, other] of sources.entries()) copyFrom(data, other, time, sources.slice(0, i));
}
