import { App } from "../core/app";
import type { Layer } from "../core/records";
import { newId, passRefsOn, refs } from "./refs";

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

const EPS = 1e-6;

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
    const ended = one.start + one.dur <= t + EPS;
    if (!ended && one.start <= t + EPS) return one;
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
 * Whether two layers are copies of the same original layer. When a clip is cut, each part gets its own copy of the
 * clip's nested composition, so every layer inside exists once in each copy.
 */
export const isCounterpart = (one: Layer, other: Layer): boolean =>
  (one.origin ?? one.id) === (other.origin ?? other.id);

/** Marks two clips as parts of the same cut clip. References to the clip then lead to whichever part is active. */
export function markPieces(clip: Layer, piece: Layer): void {
  clip.pieceOf ??= newId("pc");
  piece.pieceOf = clip.pieceOf;
  passRefsOn(new Map([[clip.id, piece.id]]));
}

/**
 * Called after layers were deleted. If a deleted layer was a part of a cut clip, other layers may refer to this part,
 * for example as their parent. Makes them refer to a remaining part of the clip instead.
 */
export function redirectRefs(gone: readonly Layer[], kept: readonly Layer[]): void {
  const remainingPieceIds = new Map<string, string>();
  for (const layer of gone) {
    const left = layer.pieceOf ? kept.filter((one) => one.pieceOf === layer.pieceOf) : [];
    if (left.length) remainingPieceIds.set(layer.id, pieceAt(left[0]!, layer.start, left).id);
  }
  if (remainingPieceIds.size) passRefsOn(remainingPieceIds, { instead: true });
}

refs.add({
  id: "pieces",
  visit() {},
  renew(layer, renew) {
    if (layer.pieceOf) layer.pieceOf = renew("piece", layer.pieceOf, "pc");
  },
});
