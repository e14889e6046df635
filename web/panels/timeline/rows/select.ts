import { App } from "../../../core/app";
import { Tracks } from "../../../model/tracks/api";
import { pickLayers } from "../../../shell/commands/targets";
import type { SelectHow, TimelineView } from "../api";

/** Returns all clips from `a` to `b` in the order of the rows; empty if one of the two isn't shown. */
function between(a: string, b: string): string[] {
  const rows = Tracks.rows().filter((row) => !(Tracks.shyHidden() && Tracks.isShyRow(row)));
  const ids = rows.flatMap((row) => row.clips.map((clip) => clip.id));
  const [from, to] = [ids.indexOf(a), ids.indexOf(b)].sort((x, y) => x - y) as [number, number];
  return from < 0 ? [] : ids.slice(from, to + 1);
}

/**
 * Selects the clips `ids` after the user has pressed a clip. `adds`: whether the press adds clips to the selection or
 * removes some from it, instead of replacing the selection.
 */
export function setClips(tl: TimelineView, ids: readonly string[], anchor = tl.anchor, adds = false): void {
  tl.anchor = anchor;
  pickLayers(ids, { adds });
  tl.api.schedule();
}

export const without = (ids: readonly string[], gone: readonly string[]): string[] =>
  ids.filter((id) => !gone.includes(id));

/**
 * Selects the clip `id`. `how` tells whether this clip replaces the selection or is added to it (or removed, if it
 * was selected), or whether all clips between this one and the last clicked one (`tl.anchor`) are selected.
 */
export function select(tl: TimelineView, id: string, how: SelectHow): void {
  const { selection } = App.state;
  if (!tl.anchor || !selection.includes(tl.anchor)) tl.anchor = selection.at(-1) ?? null;
  const { anchor } = tl;
  if ((how === "range" || how === "addRange") && anchor && anchor !== id && App.getLayer(anchor)) {
    const range = between(anchor, id);
    if (range.length) {
      setClips(tl, how === "range" ? range : [...selection, ...without(range, selection)], anchor, true);
      return;
    }
  }
  const selected = selection.includes(id);
  if (how === "plain") setClips(tl, selected ? selection : [id], id);
  else setClips(tl, selected ? without(selection, [id]) : [...selection, id], id, true);
}
