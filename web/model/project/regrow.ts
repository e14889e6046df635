/**
 * When a clip that shows a composition is cut, each part of the clip gets its own copy of the composition, with only
 * those layers that this part shows. If the user makes a part longer again, for example by moving the cut, the missing
 * layers are restored from a hidden copy that was made before the cut.
 */

import { App } from "../../core/app";
import type { CompData, Layer } from "../../core/records";
import { util } from "../../core/util";
import { willChangeHidden } from "../comp";
import { commitWorks } from "../history/api";
import { Inplace } from "../inplace/api";
import { isVisual } from "../layer";
import { isCounterpart, piecesOf } from "../pieces";
import type { RefMaps } from "../refs";
import { Tracks } from "../tracks/api";
import { Project } from "./api";
import { endBackgroundsAtCut, extendBackgrounds } from "./backgrounds";
import {
  beginsAtCut,
  counterpartIn,
  endsAtCut,
  growEnd,
  growStart,
  isSeen,
  limitsOf,
  makeWhole,
  moveStart,
  neededIn,
  type Span,
  TOLERANCE,
} from "./cut-comps";
import { rememberPlaces } from "./leaving";
import { compsWithin, hostedComp } from "./nesting";
import { ceilToFrame, floorToFrame } from "./timing";
import { compIn, timeInside } from "./within";

/**
 * Answers a question for both ends of a cut composition: `from` for what was cut off before its start, `to` for what
 * was cut off after its end.
 */
interface Sides {
  from: boolean;
  to: boolean;
}

/**
 * Several copies of a cut composition exist, and `original` is a layer in another copy than `layer`. Whether both are
 * the same layer, or `layer` shows a nested composition into which the user has moved that layer.
 */
const standsFor = (layer: Layer, original: Layer): boolean =>
  isCounterpart(layer, original) ||
  [...compsWithin([hostedComp(layer) ?? ""])].some((id) =>
    Project.getCompData(id)?.layers.some((inside) => isCounterpart(inside, original)),
  );

/**
 * When a clip is cut, each part shows its own copy of the composition, which is cut as well. Tells for both ends of the
 * copy that `clip` shows whether another part still shows what was cut off there.
 */
function otherPartsHave(clip: Layer): Sides {
  const { from, to } = limitsOf(compIn(clip)!.comp);
  const others = piecesOf(clip).flatMap((part) => (part === clip ? [] : (compIn(part)?.comp ?? [])));
  const isKept = (t: number) => others.map(limitsOf).some((one) => one.from < t && t < one.to);
  return { from: isKept(from - TOLERANCE), to: isKept(to + TOLERANCE) };
}

/**
 * Whether the user has added pictures beyond one end of a cut composition: before its start ("from") or after its end
 * ("to"). Sounds don't count. `whole`: copy of the composition from before the cut.
 */
function hasNewBeyond(side: keyof Sides, { comp, layers }: CompData, whole: CompData): boolean {
  const { from, to } = limitsOf(comp);
  // If the user gives the cut composition a new ending, its layers often begin on the last visible frame, because users
  // see nothing after it.
  const last = floorToFrame(to - util.timeOfFrame(1), comp.fps);
  const first = ceilToFrame(from + util.timeOfFrame(1), comp.fps);
  const isBeyondCut = (layer: Layer) => {
    const [start, end] = [layer.start, Project.layerEnd(layer)];
    return side === "to"
      ? start > last - TOLERANCE && end > to + TOLERANCE
      : end < first + TOLERANCE && start < from - TOLERANCE;
  };
  const isNew = (layer: Layer) =>
    isVisual(layer) && !whole.layers.some((original) => standsFor(layer, original));
  return layers.some((layer) => isBeyondCut(layer) && isNew(layer));
}

/**
 * Makes the cut at one end of the composition final: the layers that the cut has removed are never restored. Layers
 * that it has only shortened get their old length back.
 */
function forgetCut(side: keyof Sides, data: CompData | null): void {
  const cut = data?.comp.cut;
  if (!cut) return;
  const { comp, layers } = data;
  for (const layer of layers) {
    if (!(side === "to" ? endsAtCut : beginsAtCut)(layer, comp)) continue;
    if (side === "to") growEnd(layer, comp.fps, Number.POSITIVE_INFINITY);
    else growStart(layer, comp.fps, Number.NEGATIVE_INFINITY);
    forgetCut(side, compIn(layer));
  }
  delete cut[side];
}

const isHidden = (id: string | null): boolean => Boolean(Project.getCompData(id)?.comp.hidden);

/**
 * Gives `copy`, a restored layer, the length that it had before the cut. `original`: the same layer in the composition
 * `whole`, from before the cut.
 *
 * The copy may be a part of a cut clip, and the user may have extended another part of this clip since. Then shortens the
 * copy, so that still only one part is seen or heard at a time.
 */
function restoreTimes(copy: Layer, original: Layer, { comp, layers }: CompData, whole: CompData): void {
  makeWhole(copy, whole.comp);
  const overlaps = (one: Layer, other: Layer) =>
    one !== other &&
    isCounterpart(one, other) &&
    isSeen(one, { from: other.start, to: Project.layerEnd(other) });
  if (whole.layers.some((one) => overlaps(one, original))) return;
  for (const longer of layers.filter((layer) => overlaps(layer, copy))) {
    if (longer.start < copy.start) moveStart(copy, Project.layerEnd(longer), comp.fps);
    else copy.dur = util.exactTime(longer.start - copy.start, comp.fps);
  }
}

/**
 * Chooses the timeline row for `copy`, a restored layer. It returns to its old row if other layers of this row are still
 * there. Returns the index at which to insert the copy, or -1 if its old row is gone.
 */
function chooseRow(copy: Layer, { row }: Layer, { comp, layers }: CompData, whole: CompData): number {
  const rowMates = whole.layers.filter((one) => one.row === row);
  const onRow = row ? layers.filter((layer) => layer.row === row) : [];
  const beside = onRow.find((layer) => rowMates.some((one) => standsFor(layer, one)));
  // Compositions number their rows independently, so an unrelated row may have the same id.
  copy.row = onRow.length && !beside ? Tracks.newRowId(comp) : row;
  const meta = whole.comp.rows?.[row ?? ""];
  if (meta && !beside) comp.rows = { ...comp.rows, [copy.row!]: util.clone(meta) };
  return beside ? layers.indexOf(beside) : -1;
}

/**
 * Inserts `copy`, a restored layer, on its old timeline row. If this row is gone, the copy is inserted below the layer
 * that was above it in `whole`, the composition before the cut.
 */
function insert(copy: Layer, original: Layer, data: CompData, whole: CompData): void {
  const { layers } = data;
  const chosen = chooseRow(copy, original, data, whole);
  if (chosen >= 0) return void layers.splice(chosen, 0, copy);
  const placeUnder = (above: Layer) => layers.findLastIndex((layer) => standsFor(layer, above)) + 1;
  const position = whole.layers.indexOf(original);
  const above = whole.layers.slice(0, position).findLast(placeUnder);
  const index = above ? placeUnder(above) : 0;
  // The user may have grouped layers from above and below. The group would then cover the restored layer.
  const group = layers[index - 1];
  const contains = (below: Layer) => standsFor(group!, below) && !isCounterpart(group!, below);
  const isBetween = group && whole.layers.slice(position + 1).some(contains);
  layers.splice(index - (isBetween ? 1 : 0), 0, copy);
}

/**
 * If the user has deleted the parent of a restored layer, the layer has no parent any more. Moves such layers to where
 * they were visible with their parents. `originals`: the same layers in `whole`, the composition before the cut.
 */
function placeOrphans(
  copies: readonly Layer[],
  originals: readonly Layer[],
  data: CompData,
  whole: CompData,
): void {
  const isOrphan = (copy: Layer, i: number) => !copy.parent && originals[i]!.parent;
  const orphans = copies.filter(isOrphan);
  if (!orphans.length) return;
  const old = originals.filter((_, i) => isOrphan(copies[i]!, i));
  const settlers = Project.withComp(whole.comp.id, () => rememberPlaces(old));
  Project.withComp(data.comp.id, () => {
    for (const [i, copy] of orphans.entries()) settlers[i]!(copy);
  });
}

/** Returns the ids of the hidden compositions that the layers show, directly or at any depth. */
const hiddenCompsIn = (layers: readonly Layer[]): string[] =>
  [...compsWithin(layers.flatMap((layer) => hostedComp(layer) ?? []))].filter(isHidden);

/**
 * Layers are restored from a hidden copy of their composition, which may contain hidden copies of nested compositions.
 * If `id` is one of these, returns the matching nested composition of the clip part to which the composition `home`
 * belongs. Otherwise returns the composition `id` itself.
 */
function correspondingComp(id: string | null, home: string): CompData | null | undefined {
  if (!isHidden(id)) return Project.getCompData(id);
  const next = (data: CompData | null | undefined, layer: Layer) => {
    const same = data && counterpartIn(data.layers, layer);
    return same && compIn(same);
  };
  for (const part of Project.storedComps().filter((one) => Project.compUses(one.id, home))) {
    const wholes = new Set([part.comp.cut?.whole]);
    for (const whole of wholes) {
      const path = whole && id && Project.compPath(whole, id);
      if (path) return path.reduce(next, part);
      wholes.add(Project.getCompData(whole)?.comp.cut?.whole);
    }
  }
  return null;
}

/**
 * Restores layers of a cut composition when it is extended. `whole` is the composition before the cut. Copies those of
 * its layers that are needed between the times `now`, but weren't needed between the times `before`.
 */
function bringBack(data: CompData, whole: CompData, before: Span, now: Span): void {
  const { layers } = data;
  const neededBefore = neededIn(whole.layers, before);
  const neededNow = neededIn(whole.layers, now);
  // A clip may have been cut inside the composition. If the user has deleted one part of it, the other parts aren't
  // restored either.
  const isDeleted = (layer: Layer) =>
    [...neededBefore].some((one) => isCounterpart(one, layer)) &&
    !layers.some((one) => standsFor(one, layer));
  // Since this composition was cut, the user may have nested it in another one. Layers that show that outer composition
  // can't be restored here, because this composition would then contain itself.
  const isAround = (layer: Layer) => Project.compUses(hostedComp(layer) ?? "", data.comp.id);
  const isReplaced = (layer: Layer) => {
    const restored = { ...layer };
    restoreTimes(restored, layer, data, whole);
    return restored.dur < TOLERANCE;
  };
  const isMissing = (layer: Layer) => neededNow.has(layer) && !neededBefore.has(layer) && !isDeleted(layer);
  const originals = whole.layers.filter(
    (layer) => isMissing(layer) && !isAround(layer) && !isReplaced(layer),
  );
  if (!originals.length) return;
  const shownComp = (id: string | null) => correspondingComp(id, data.comp.id);
  // Returns the id of the layer to which a restored layer must refer instead of `id`, a layer in the hidden copy. If
  // the user has replaced a sound by one with the same name, the new sound is used.
  const layer: RefMaps["layer"] = (id, ifUncopied) => {
    const home = Project.compIdOf(id);
    if (home && !isHidden(home)) return id;
    const original = App.findLayer(id);
    const there = shownComp(home)?.layers ?? [];
    const isNamesake = ({ type, name }: Layer) => type === original?.type && name === original.name;
    const own =
      (original && counterpartIn(there, original)) ??
      (ifUncopied === "namesake" ? there.find(isNamesake) : undefined);
    return own?.id ?? (ifUncopied && ifUncopied !== "together" ? id : null);
  };
  const comp: RefMaps["comp"] = (id) => shownComp(id)?.comp.id ?? id;
  const options = { comps: hiddenCompsIn(originals), hidden: data.comp.hidden, outside: { layer, comp } };
  const copies = Project.copyLayers(originals, { piece: true, ...options });
  for (const [i, copy] of copies.entries()) {
    const original = originals[i]!;
    // If the restored layer is a part of a cut clip, `pieceOf` connects it with the parts that are still there.
    const piece = counterpartIn(layers, original);
    if (piece?.pieceOf) copy.pieceOf = piece.pieceOf;
    restoreTimes(copy, original, data, whole);
    insert(copy, original, data, whole);
  }
  placeOrphans(copies, originals, data, whole);
}

/**
 * Extends a cut composition, so that it shows everything between the times `from` and `to` again. `kept` tells, for
 * the start and for the end, whether another part of the cut clip still has the layers that were cut off there.
 *
 * If no other part has these layers, and the user has made something new in its place, such as another ending, the
 * old layers aren't restored.
 */
function regrow(data: CompData, { from, to }: Span, kept: Sides): void {
  const { comp } = data;
  const before = limitsOf(comp);
  const grows = { from: from < before.from - TOLERANCE, to: to > before.to + TOLERANCE };
  if (!comp.cut || (!grows.from && !grows.to)) return;
  willChangeHidden(data);
  const { layers } = data;
  const whole = Project.getCompData(comp.cut.whole);
  for (const side of ["from", "to"] as const) {
    if (!grows[side] || kept[side] || !whole || !hasNewBeyond(side, data, whole)) continue;
    forgetCut(side, data);
    grows[side] = false;
  }
  // Removed layers are restored from `whole`, a hidden copy from before the cut. If the composition was cut several
  // times, this copy was cut too, so extend it first.
  if (whole) regrow(whole, { from, to }, { from: true, to: true });
  const backgrounds = grows.to ? endBackgroundsAtCut(comp, layers) : [];
  if (grows.to) for (const layer of layers) if (endsAtCut(layer, comp)) growEnd(layer, comp.fps, to);
  if (grows.from) for (const layer of layers) if (beginsAtCut(layer, comp)) growStart(layer, comp.fps, from);
  Object.assign(comp.cut, grows.to && { to }, grows.from && { from });
  const now = { from: grows.from ? from : before.from, to: grows.to ? to : before.to };
  if (whole) bringBack(data, whole, before, now);
  if (grows.to) extendBackgrounds(data, backgrounds);
  // A hidden copy may show compositions that the user also sees elsewhere. Those compositions must not change when only
  // the hidden copy is extended.
  const mayGrow = (layer: Layer) => !comp.hidden || isHidden(hostedComp(layer));
  for (const layer of layers) if (mayGrow(layer)) regrowInside(layer, kept);
  Tracks.normalize(layers, comp);
}

/**
 * Cutting a clip also cuts the composition that it shows. If the clip has become longer since then, extends the
 * composition and restores the layers that the cut has removed. `kept` tells for each end whether another part of the
 * clip still contains what was cut off there.
 */
export function regrowInside(clip: Layer, kept?: Sides): void {
  const data = compIn(clip);
  if (!data?.comp.cut) return;
  const { fps } = data.comp;
  const from = floorToFrame(timeInside([clip], clip.start), fps);
  const to = ceilToFrame(timeInside([clip], Project.layerEnd(clip)), fps);
  regrow(data, { from, to }, kept ?? otherPartsHave(clip));
}

/**
 * Call this before layers of the open composition are replaced by another layer, such as a nested composition.
 * Restores what cuts have shortened or removed, because this is no longer possible in the new layer.
 */
export function makeWholeInside(layers: readonly Layer[]): void {
  const { comp } = App.project;
  endBackgroundsAtCut(comp, layers);
  for (const layer of layers) {
    makeWhole(layer, comp);
    regrowInside(layer);
  }
}

commitWorks.add({
  id: "regrow",
  order: 15,
  run() {
    // An edit may have made clips longer than the cut compositions that they show. If the user edits a nested
    // composition in place, this can also happen in the compositions around it.
    const { st } = Inplace;
    for (const { layer, compId } of (st && Inplace.resolve(st.hostId, st.chain)?.links) ?? [])
      Project.withComp(compId, () => regrowInside(layer));
    for (const clip of App.project.layers) regrowInside(clip);
  },
});
