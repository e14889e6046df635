import { App } from "../../../core/app";
import type { CompData, Layer } from "../../../core/records";
import { hasPicture } from "../../../model/layer";
import { pieceAt } from "../../../model/pieces";
import { Tracks } from "../../../model/tracks/api";
import type { MatteApi } from "../matte-api";

const MAX_CHAIN = 20;
/** Maximum gap in seconds between a clip and the clip on the row below that can become its matte. */
const MAX_GAP_SECONDS = 1;

const unique = (layers: (Layer | null)[]): Layer[] => [
  ...new Set(layers.filter((layer): layer is Layer => layer !== null)),
];

const matteOf = (layer: Layer): Layer | null => App.getLayer(layer.matte?.src);

const matteRow = (row: string | undefined) => (row ? Tracks.meta(row)?.matte?.row : undefined);

/** Returns all mattes of the clips on a row. */
export function mattesOfRow(row: string): Layer[] {
  const matteRowId = matteRow(row);
  return unique([...(matteRowId ? Tracks.clipsOf(matteRowId) : []), ...Tracks.clipsOf(row).map(matteOf)]);
}

/**
 * Returns the layers that serve as mattes for `targets`. If a whole row serves as a matte, all its clips are
 * included.
 */
export function sourceLayers(targets: readonly Layer[]): Layer[] {
  const sourcesOf = (target: Layer) => {
    const source = matteOf(target);
    const isWholeRow = source?.row && matteRow(target.row) === source.row;
    return isWholeRow ? Tracks.clipsOf(source.row!) : [source];
  };
  return unique(targets.flatMap(sourcesOf));
}

/**
 * Returns all layers of a composition that serve as mattes of others. If a matte was cut into several clips, includes
 * all of them, even those that were moved to other rows.
 */
export function mattesIn({ comp, layers }: Pick<CompData, "comp" | "layers">): Set<Layer> {
  const matted = layers.filter(({ matte }) => matte);
  const ids = new Set(matted.map(({ matte }) => matte!.src));
  const rows = new Set(matted.map(({ row }) => comp.rows?.[row ?? ""]?.matte?.row));
  const named = layers.filter(({ id, row }) => ids.has(id) || (row && rows.has(row)));
  const cutClips = new Set(named.map(({ pieceOf }) => pieceOf));
  return new Set([...named, ...layers.filter(({ pieceOf }) => pieceOf && cutClips.has(pieceOf))]);
}

/** Makes layers visible again that no longer serve as mattes. */
export function showUnused(
  sources: Iterable<Layer>,
  data: Pick<CompData, "comp" | "layers"> = App.project,
): void {
  const used = mattesIn(data);
  for (const source of sources) if (!used.has(source)) source.visible = true;
}

const overlap = (a: Layer, b: Layer) =>
  Math.min(a.start + a.dur, b.start + b.dur) - Math.max(a.start, b.start);

export const looking = {
  srcOf: matteOf,

  users: (layer) => App.project.layers.filter((one) => one.matte?.src === layer.id),

  can(layer, source) {
    // If `source` was cut into several clips, the clip at the layer's start serves as the matte. This must not be the
    // layer itself.
    if (!layer || !source || pieceAt(source, layer.start) === layer) return false;
    let current: Layer | null = source;
    for (let step = 0; current && step < MAX_CHAIN; step++) {
      if (current === layer) return false;
      current = matteOf(current);
    }
    return true;
  },

  below(layer) {
    const rows = Tracks.rows();
    const index = rows.findIndex((row) => row.id === layer.row);
    // A layer without a picture, such as a skeleton, needs no matte. Using the clip below as its matte would only hide
    // this clip.
    if (index < 0 || !hasPicture(layer)) return null;
    // Music or an adjustment layer can't be a matte, so search the next lower row that contains pictures.
    const pictures = rows.slice(index + 1).map(({ clips }) => clips.filter(hasPicture));
    let bestMatte: Layer | null = null;
    // A negative overlap is a gap between the two clips, which may be this long.
    let longestOverlap = -MAX_GAP_SECONDS;
    for (const clip of pictures.find(({ length }) => length) ?? []) {
      const shared = overlap(layer, clip);
      if (shared <= longestOverlap) continue;
      bestMatte = clip;
      longestOverlap = shared;
    }
    return bestMatte;
  },
} satisfies Partial<MatteApi>;
