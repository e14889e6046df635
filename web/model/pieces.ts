import { App } from "../core/app";
import type { Layer } from "../core/records";
import { newId, refs, remapRefs } from "./refs";

declare module "../core/records" {
  interface Layer {
    /** The pieces of a clip that was cut bear the same. */
    pieceOf?: string;
    /**
     * The clip that it was cut from, or that it stands for in a copy of its composition: random motions are drawn from
     * this id, or they would jump at a cut.
     */
    origin?: string;
  }
}

const EPS = 1e-6;

/**
 * The piece that plays the part of the named clip at a time, whichever row it stands on. Who names one layer keeps
 * its id when that is cut, and asks here.
 */
export function pieceAt(named: Layer, t: number, layers: readonly Layer[] = App.project.layers): Layer {
  if (!named.pieceOf) return named;
  let before: Layer | null = null;
  let first = named;
  for (const one of [named, ...layers]) {
    if (one.pieceOf !== named.pieceOf) continue;
    const ended = one.start + one.dur <= t + EPS;
    if (!ended && one.start <= t + EPS) return one;
    if (ended && (!before || one.start > before.start)) before = one;
    if (one.start < first.start) first = one;
  }
  return before ?? first;
}

/** The layer is the named clip or a piece of it. */
export const isPiece = (layer: Layer, named: Layer): boolean =>
  layer === named || (layer.pieceOf !== undefined && layer.pieceOf === named.pieceOf);

/** The named clip and all that was cut from it, the earliest first. */
export const piecesOf = (named: Layer, layers: readonly Layer[] = App.project.layers): Layer[] =>
  layers.filter((layer) => isPiece(layer, named)).sort((a, b) => a.start - b.start);

/** One plays the part of the other in a copy of its composition, as behind a cut. */
export const isCounterpart = (one: Layer, other: Layer): boolean =>
  (one.origin ?? one.id) === (other.origin ?? other.id);

/**
 * Copies have come into the open composition beside their sources, or in the place of those that are gone. Whoever
 * names a source in a list has the copy there as well: one that is not graded like its source, for one, would cover
 * it. Layers that were copied along have lists of their own.
 */
export function copied(sources: readonly Layer[], copies: readonly Layer[]): void {
  const more = new Map(sources.map(({ id }, i) => [id, copies[i]!.id]));
  const along = new Set([...more.keys(), ...more.values()]);
  const others = App.project.layers.filter(({ id }) => !along.has(id));
  for (const layer of others) refs.each((def) => def.spread?.(layer, (id) => more.get(id)));
  for (const { id } of App.project.layers) more.delete(id);
  if (more.size) remapRefs(others, { layer: (id) => more.get(id) ?? id });
}

/** Two clips have been one: whoever names it means the one on show. */
export function parted(clip: Layer, piece: Layer): void {
  clip.pieceOf ??= newId("pc");
  piece.pieceOf = clip.pieceOf;
  copied([clip], [piece]);
}

/** References to clips that are about to go lead to what is left of them. */
export function passOn(gone: readonly Layer[], kept: readonly Layer[]): void {
  const heirs = new Map<string, string>();
  for (const layer of gone) {
    const left = layer.pieceOf ? kept.filter((one) => one.pieceOf === layer.pieceOf) : [];
    if (left.length) heirs.set(layer.id, pieceAt(left[0]!, layer.start, left).id);
  }
  if (heirs.size) remapRefs(kept, { layer: (id) => heirs.get(id) ?? id });
}

refs.add({
  id: "pieces",
  visit() {},
  renew(layer, renew) {
    if (layer.pieceOf) layer.pieceOf = renew("piece", layer.pieceOf, "pc");
  },
});
