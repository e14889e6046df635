import { util } from "../../core/util";
import { Inplace } from "../../model/inplace/api";
import type { TimelineView } from "./api";
import { snapPx } from "./ruler-ticks";

/** Width of the row headers in pixels if neither the page nor its styles define one. */
const HEAD_WIDTH = 486;

export function headW(tl: TimelineView): number {
  const shown = tl.corner.offsetWidth;
  if (shown) return shown;
  return Number.parseFloat(getComputedStyle(tl.scroll).getPropertyValue("--tl-head-w")) || HEAD_WIDTH;
}

/** Returns the visible width of the tracks in pixels. Reading it may force the browser to lay out the page. */
export const seenWidth = (tl: TimelineView): number => tl.scroll.clientWidth - headW(tl);

/**
 * While the user edits a nested composition, this timeline may show the outer one. Returns the time in seconds at which
 * the nested composition starts in the outer one. Returns 0 if the user isn't editing a nested composition.
 *
 * `Inplace.st` describes the nested composition that is open. Its field `temp` tells that the program has only opened
 * it for a moment, so the user isn't editing it.
 */
function nestedStart(tl: TimelineView): number {
  const { st: nested } = Inplace;
  const host = tl.inst.compId ?? nested?.hostId;
  return nested && !nested.temp && nested.hostId === host ? Inplace.off() : 0;
}

const rulerLeft = (tl: TimelineView): number => tl.ruler.getBoundingClientRect().left;

export const frameSnap = (t: number): number => util.snapTime(t);

/** Returns the x position of a time, measured from the left end of the tracks. */
export const trackX = (tl: TimelineView, t: number): number =>
  snapPx((frameSnap(t) + nestedStart(tl)) * tl.pps);

export const timeToX = (tl: TimelineView, t: number): number =>
  snapPx(headW(tl) + (frameSnap(t) + nestedStart(tl)) * tl.pps);

export const timeToClientX = (tl: TimelineView, t: number): number =>
  rulerLeft(tl) + (frameSnap(t) + nestedStart(tl)) * tl.pps;

export const xToTime = (tl: TimelineView, clientX: number): number =>
  (clientX - rulerLeft(tl)) / tl.pps - nestedStart(tl);
