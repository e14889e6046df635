import { layerTypes } from "../../../core/registry";
import { util } from "../../../core/util";
import { Inplace } from "../../../model/inplace/api";
import { shownLength } from "../../../model/media-item";
import { DEFAULT_DURATION } from "../../../model/project/layers";
import { Tracks } from "../../../model/tracks/api";
import type { DropShape } from "../../api";
import type { MediaDropTarget, TimelineView } from "../api";
import { type RowBox, rowAt, rowBoxes } from "../gestures/rows-at";
import { snapper } from "../snap";

const BOTTOM = "__bottom";

/** If media are dropped less than this many pixels above the end of the last row, a new row opens below that row. */
const BOTTOM_MARGIN = 4;

/** Returns the length of the item in seconds; 0 for pictures, which have no length of their own. */
const lengthOf = (item: DropShape | null): number => (item && item.kind !== "image" ? shownLength(item) : 0);

/**
 * Rounds down to a frame. An item that snaps with its end to the start of a clip must not overlap that clip by a part
 * of a frame.
 */
function frameBefore(t: number): number {
  const fps = util.fpsOf();
  return Math.floor(t * fps + 1e-6) / fps;
}

/**
 * Whether the timeline row has free space for a dragged item at time `t`. `item` is null while the user drags files
 * from outside the program, because their kind and length are unknown until they are read.
 */
function hasSpace(rowId: string, item: DropShape | null, t: number): boolean {
  const row = Tracks.rowById(rowId);
  if (!row || row.clips.some((clip) => clip.locked)) return false;
  if (!item) return true;
  const type = layerTypes.registered().findLast((def) => def.mediaKind === item.kind);
  if (!type || !Tracks.sameKind(type.id, row.type)) return false;
  return Tracks.isFree(rowId, t, lengthOf(item) || type.defaultDuration || DEFAULT_DURATION);
}

function placeOn(
  rows: readonly RowBox[],
  clientY: number,
  item: DropShape | null,
  t: number,
): Omit<MediaDropTarget, "t" | "snap"> {
  const hit = rowAt(rows, clientY, rows.at(-1)!.bottom, BOTTOM_MARGIN);
  if (hit.kind === "new") return { kind: "new", above: hit.above ?? BOTTOM, y: hit.y };
  if (hasSpace(hit.row, item, t)) return { kind: "join", row: hit.row };
  return { kind: "new", above: hit.row, y: rows.find(({ id }) => id === hit.row)!.top };
}

/** Returns the client y at which the first row of an empty composition would start. */
function emptyPlace({ rows }: TimelineView): number {
  const nested = [...rows.querySelectorAll<HTMLElement>(".ipempty")].find(Inplace.rowInCtx);
  return (nested ?? rows).getBoundingClientRect().top;
}

/** Finds the place for media dropped at this point. Dropped media always snap, even if snapping is off for clips. */
export function mediaDropTarget(
  tl: TimelineView,
  { clientX, clientY }: { clientX: number; clientY: number },
  item: DropShape | null,
): MediaDropTarget {
  const wanted = Math.max(0, util.snapTime(tl.api.xToTime(clientX)));
  const length = lengthOf(item);
  const hit = snapper()(length ? [wanted, wanted + length] : [wanted], tl.pps);
  const t = Math.max(0, frameBefore(wanted + (hit?.delta ?? 0)));
  const rows = rowBoxes(tl.api.rowEls());
  const place = rows.length
    ? placeOn(rows, clientY, item, t)
    : ({ kind: "new", above: BOTTOM, y: emptyPlace(tl) } as const);
  return { t, snap: hit?.t ?? null, ...place };
}
