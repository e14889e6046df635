import type { Layer } from "../../../core/records";
import { util } from "../../../core/util";
import { Tracks } from "../../../model/tracks/api";
import type { ClipBefore } from "./held";

export interface Gap {
  lo: number;
  hi: number;
}

/**
 * Returns the free space around each clip in its row. With `ignoreHeld`, the other dragged clips don't count as
 * obstacles.
 *
 * The rows are listed only once, because listing them for each of thousands of clips would be slow.
 */
export function gapsAround(clips: readonly ClipBefore[], ignoreHeld: boolean): Gap[] {
  const held = new Set(ignoreHeld ? clips.map(({ layer }) => layer) : []);
  const rows = new Map<string, Layer[]>();
  for (const row of Tracks.rows()) rows.set(row.id, row.clips);
  const others = new Map<string, Layer[]>();
  for (const { layer } of clips) {
    const row = layer.row!;
    if (!others.has(row)) others.set(row, rows.get(row)?.filter((clip) => !held.has(clip)) ?? []);
  }
  return clips.map(({ layer, start, end }) =>
    Tracks.gapAround(layer.row!, start, end, [layer.id], others.get(layer.row!)),
  );
}

/** Limits the shift `delta` (in seconds) so that no dragged clip overlaps a neighbour. */
export function withinGaps(clips: readonly ClipBefore[], gaps: readonly Gap[], delta: number): number {
  const minDelta = Math.max(...clips.map(({ start }, i) => gaps[i]!.lo - start));
  const maxDelta = Math.min(...clips.map(({ end }, i) => gaps[i]!.hi - end));
  return minDelta > maxDelta ? 0 : util.clamp(delta, minDelta, maxDelta);
}
