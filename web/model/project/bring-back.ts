/**
 * A cut removes layers from the composition that the cut clip shows. This file restores them from a hidden copy of the
 * composition, which was made before the cut.
 */

import { App } from "../../core/app";
import type { CompData, Layer } from "../../core/records";
import { util } from "../../core/util";
import { isVisual } from "../layer";
import { isCounterpart, originOf, piecesOf } from "../pieces";
import type { RefMaps } from "../refs";
import { Tracks } from "../tracks/api";
import { Project } from "./api";
import { counterpartIn, isSeen, makeWhole, moveStart, neededIn, type Span, TOLERANCE } from "./cut-comps";
import { rememberPlaces } from "./leaving";
import { compsWithin, hostedComp } from "./nesting";
import { compIn } from "./within";

/** Returns the origins of the layer and of all layers in the nested compositions that it shows. */
function originsIn(layer: Layer): string[] {
  const inside = [...compsWithin([hostedComp(layer) ?? ""])].flatMap(
    (id) => Project.getCompData(id)?.layers ?? [],
  );
  return [layer, ...inside].map(originOf);
}

/**
 * Several copies of a cut composition exist, and `original` is a layer in another copy than `layer`. Whether both are
 * the same layer, or `layer` shows a nested composition into which the user has moved that layer.
 */
const standsFor = (layer: Layer, original: Layer): boolean => originsIn(layer).includes(originOf(original));

export const isHidden = (id: string | null): boolean => Boolean(Project.getCompData(id)?.comp.hidden);

/**
 * `copy`, a restored layer, may be a part of a cut clip, and the user may have extended another part of this clip since.
 * Then shortens the copy, so that still only one part is seen or heard at a time. `original`: the same layer in the
 * composition `whole`, from before the cut.
 */
function makeRoom(copy: Layer, original: Layer, { comp, layers }: CompData, whole: CompData): void {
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

/** The weight of a wrong order of two layers that are never seen together. It only decides between equal places. */
const UNSEEN_ORDER = 1e-4;

/**
 * Returns the index at which `copy`, a restored layer, lies above and below the same layers as `original` in `whole`, the
 * composition before the cut. The user may have changed the order or grouped layers. Then as few layers as possible are
 * on the wrong side.
 */
function placeOf(copy: Layer, original: Layer, layers: readonly Layer[], whole: CompData): number {
  const position = whole.layers.indexOf(original);
  const span = { from: original.start, to: Project.layerEnd(original) };
  const originsOf = (all: readonly Layer[]) => new Set(all.map(originOf));
  const isNear = (layer: Layer) => isSeen(layer, span);
  const [above, below] = [whole.layers.slice(0, position), whole.layers.slice(position + 1)];
  const seen = { above: originsOf(above.filter(isNear)), below: originsOf(below.filter(isNear)) };
  const all = { above: originsOf(above), below: originsOf(below) };
  const isTogether = (layer: Layer) =>
    isVisual(layer) && isSeen(layer, { from: copy.start, to: Project.layerEnd(copy) });
  const weight = (layer: Layer, origins: readonly string[], side: "above" | "below") => {
    if (isTogether(layer) && origins.some((one) => seen[side].has(one))) return 1;
    return origins.some((one) => all[side].has(one)) ? UNSEEN_ORDER : 0;
  };
  let best = { index: 0, cost: 0 };
  let cost = 0;
  for (const [i, layer] of layers.entries()) {
    // Below this layer, the copy is right about what was above it, and wrong about what was below it.
    const origins = originsIn(layer);
    cost += weight(layer, origins, "below") - weight(layer, origins, "above");
    if (cost < best.cost - UNSEEN_ORDER / 2) best = { index: i + 1, cost };
  }
  return best.index;
}

/** Inserts `copy`, a restored layer, on its old timeline row, or in its old place if this row is gone. */
function insert(copy: Layer, original: Layer, data: CompData, whole: CompData): void {
  const chosen = chooseRow(copy, original, data, whole);
  data.layers.splice(chosen < 0 ? placeOf(copy, original, data.layers, whole) : chosen, 0, copy);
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
 * Call this after a cut composition was extended. `whole` is the composition before the cut. Copies those of its layers
 * that are needed between the times `now`, but weren't needed between the times `before`.
 */
export function bringBack(data: CompData, whole: CompData, before: Span, now: Span): void {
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
  const restoreTimes = (copy: Layer, original: Layer) => {
    makeWhole(copy, whole.comp);
    makeRoom(copy, original, data, whole);
  };
  // Another part of the same cut clip may now last so long that no time is left for this one.
  const isReplaced = (layer: Layer) => {
    const restored = { ...layer };
    restoreTimes(restored, layer);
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
  // Begins at the bottom: there, a background keeps the others from going too far down.
  for (const [i, copy] of [...copies.entries()].reverse()) {
    const original = originals[i]!;
    // If the restored layer is a part of a cut clip, `pieceOf` connects it with the parts that are still there.
    const pieces = piecesOf(original, whole.layers);
    const piece = layers.find((one) => pieces.some((other) => isCounterpart(one, other)));
    if (piece?.pieceOf) copy.pieceOf = piece.pieceOf;
    restoreTimes(copy, original);
    insert(copy, original, data, whole);
  }
  placeOrphans(copies, originals, data, whole);
}
