import { App } from "../core/app";
import type { Layer } from "../core/records";
import { commitWorks } from "./history/api";
import { newId, passRefsOn, type RefVisitor, refs } from "./refs";

declare module "../core/records" {
  interface Layer {
    /** Id that all parts of a cut clip share. */
    pieceOf?: string;
    /**
     * Id of the original layer, if this one is a copy that was made by cutting a clip, or by copying the composition
     * that contains the layer. Random motions use this id as their seed, so the copy moves like the original.
     */
    origin?: string;
  }
}

const TIME_TOLERANCE = 1e-6;

/**
 * Returns the part of a cut clip that is visible at time `t`. `clip` may be any part. References to a cut clip
 * contain the id of only one part, so always use this function to find the right one.
 */
export function pieceAt(clip: Layer, t: number, layers: readonly Layer[] = App.project.layers): Layer {
  if (!clip.pieceOf) return clip;
  let before: Layer | null = null;
  let first = clip;
  for (const one of [clip, ...layers]) {
    if (one.pieceOf !== clip.pieceOf) continue;
    const ended = one.start + one.dur <= t + TIME_TOLERANCE;
    if (!ended && one.start <= t + TIME_TOLERANCE) return one;
    if (ended && (!before || one.start > before.start)) before = one;
    if (one.start < first.start) first = one;
  }
  return before ?? first;
}

/** Whether both layers are the same clip, or parts of one clip that was cut. */
export const isPiece = (layer: Layer, other: Layer): boolean =>
  layer === other || (layer.pieceOf !== undefined && layer.pieceOf === other.pieceOf);

/**
 * Returns all parts of a cut clip, the earliest first. `clip` may be any part. A clip that wasn't cut is its only
 * part.
 */
export const piecesOf = (clip: Layer, layers: readonly Layer[] = App.project.layers): Layer[] =>
  layers.filter((layer) => isPiece(layer, clip)).sort((a, b) => a.start - b.start);

/**
 * For lists from which the user chooses: returns the clips, but only one part of each cut clip. This is the first
 * part, or the one that is shown at time `t`.
 */
export function eachClipOnce(layers: readonly Layer[], t = Number.NEGATIVE_INFINITY): Layer[] {
  const cutClips = new Set<string>();
  const isNew = ({ pieceOf }: Layer) => !pieceOf || (!cutClips.has(pieceOf) && cutClips.add(pieceOf));
  return layers.filter(isNew).map((layer) => pieceAt(layer, t, layers));
}

/**
 * Writes an animation that lasts from `from` to `to`. A clip that was cut is animated on all parts that are shown
 * during this time, so the animation goes on over the cuts. Calls `write` with each of them, the earliest first, and
 * returns the results. `clip` may be any part. If none is shown during this time, the nearest one is animated.
 */
export function writeAlong<T>(
  clip: Layer,
  from: number,
  to: number,
  write: (piece: Layer) => T,
  layers: readonly Layer[] = App.project.layers,
): T[] {
  const shown = piecesOf(clip, layers).filter(
    ({ start, dur }) => start < to - TIME_TOLERANCE && start + dur > from + TIME_TOLERANCE,
  );
  return (shown.length ? shown : [pieceAt(clip, from, layers)]).map((piece) => write(piece));
}

/** Separates an `origin` from the mark of an import. */
export const ORIGIN_MARK = "@";

/**
 * Returns the text from which a layer's random movements are computed. Copies of a layer have the same one, also in other
 * projects.
 */
export const seedOf = (layer: Layer): string => originOf(layer).split(ORIGIN_MARK)[0]!;

/** Returns the id of the layer from which this one was copied when a clip was cut, or else its own id. */
export const originOf = ({ origin, id }: Layer): string => origin ?? id;

/**
 * Whether two layers are copies of the same original layer. When a clip is cut, each part gets its own copy of the
 * clip's nested composition, so every layer inside exists once in each copy.
 */
export const isCounterpart = (one: Layer, other: Layer): boolean => originOf(one) === originOf(other);

/**
 * When a clip is cut, the layers inside are copied. Returns for each of the `originals` the id of its copy among `layers`,
 * by the id of the original.
 */
export function copiesOf(originals: readonly Layer[], layers: readonly Layer[]): Map<string, string> {
  const copies = new Map(layers.map((layer) => [originOf(layer), layer.id]));
  const ids = originals.map((layer) => [layer.id, copies.get(originOf(layer))] as const);
  return new Map(ids.flatMap(([id, copy]) => (copy && copy !== id ? [[id, copy]] : [])));
}

/** Marks two clips as parts of the same cut clip. References to the clip then lead to whichever part is active. */
export function markPieces(clip: Layer, piece: Layer): void {
  clip.pieceOf ??= newId("pc");
  piece.pieceOf = clip.pieceOf;
  passRefsOn(new Map([[clip.id, piece.id]]));
}

/**
 * Called after layers were deleted. If a deleted layer was a part of a cut clip, other layers may refer to this part,
 * for example as their parent. This function makes them refer to a remaining part of the clip instead.
 */
export function redirectRefs(gone: readonly Layer[], kept: readonly Layer[]): void {
  const remainingPieceIds = new Map<string, string>();
  for (const layer of gone) {
    const left = layer.pieceOf ? kept.filter((one) => one.pieceOf === layer.pieceOf) : [];
    if (left.length) remainingPieceIds.set(layer.id, pieceAt(left[0]!, layer.start, left).id);
  }
  if (remainingPieceIds.size) passRefsOn(remainingPieceIds, { instead: true });
}

/**
 * Each part of a cut clip has an id of its own. A layer that refers to the clip, for example as its parent, may
 * contain the id of a part that ends before the layer begins. This function replaces it by the id of the part that is
 * shown when the layer begins. Copying, saving or attaching layers can then rely on the ids alone. Lists of layers
 * contain all parts of a clip, so they stay unchanged.
 */
export function referToShownPieces(layers: readonly Layer[] = App.project.layers): void {
  // `partsById` contains the parts of all cut clips by their ids. `partsByClip` contains a list of the parts of each
  // cut clip, by the id that they share (`pieceOf`). Both are created only once, because this code runs after every
  // edit.
  const partsById = new Map<string, Layer>();
  const partsByClip = new Map<string, Layer[]>();
  for (const layer of layers) {
    if (!layer.pieceOf) continue;
    partsById.set(layer.id, layer);
    const clip = partsByClip.get(layer.pieceOf);
    if (clip) clip.push(layer);
    else partsByClip.set(layer.pieceOf, [layer]);
  }
  if (!partsById.size) return;
  let referringLayer = layers[0]!;
  const visit: RefVisitor = (kind, id) => {
    const part = kind === "layer" ? partsById.get(id) : undefined;
    const shownPart = part && pieceAt(part, referringLayer.start, partsByClip.get(part.pieceOf!));
    // A part may refer to another part of the same clip, for example as its matte, but never to itself.
    return shownPart && shownPart !== referringLayer ? shownPart.id : id;
  };
  for (const layer of layers) {
    referringLayer = layer;
    refs.each((def) => def.spread || def.visit(layer, visit));
  }
}

commitWorks.add({ id: "pieces", order: 92, run: () => referToShownPieces() });

refs.add({
  id: "pieces",
  visit() {},
  renew(layer, renew) {
    if (layer.pieceOf) layer.pieceOf = renew("piece", layer.pieceOf, "pc");
  },
});
