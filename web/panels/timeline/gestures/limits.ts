import type { Layer } from "../../../core/records";
import { util } from "../../../core/util";
import { Tracks } from "../../../model/tracks/api";
import type { HeldClip } from "./held";

export interface Gap {
  lo: number;
  hi: number;
}

/**
 * The free space around each clip in its row, with the other held clips counting as neighbours or not.
 * The rows are listed once for all clips: with a thousand of them, asking again for each would be felt.
 */
export function gapsAround(clips: readonly HeldClip[], ignoreHeld: boolean): Gap[] {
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

/** `delta` as far as every clip can go without touching a neighbour. */
export function withinGaps(clips: readonly HeldClip[], gaps: readonly Gap[], delta: number): number {
  const least = Math.max(...clips.map(({ start }, i) => gaps[i]!.lo - start));
  const most = Math.min(...clips.map(({ end }, i) => gaps[i]!.hi - end));
  return least > most ? 0 : util.clamp(delta, least, most);
}
