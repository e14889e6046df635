import { util } from "../../core/util";
import { Inplace } from "../../model/inplace/api";
import type { TimelineView } from "./api";
import { snapPx } from "./ruler-ticks";

/** When neither the page nor its styles tell the width of the row heads. */
const HEAD_WIDTH = 486;

export function headW(tl: TimelineView): number {
  const shown = tl.corner.offsetWidth;
  if (shown) return shown;
  return Number.parseFloat(getComputedStyle(tl.scroll).getPropertyValue("--tl-head-w")) || HEAD_WIDTH;
}

/** The visible width of the tracks, as the page is laid out now. */
export const seenWidth = (tl: TimelineView): number => tl.scroll.clientWidth - headW(tl);

/** From the times of a composition edited in place to those of the ruler. */
function offset(tl: TimelineView): number {
  const { st } = Inplace;
  const host = tl.inst.compId ?? st?.hostId;
  return st && !st.temp && st.hostId === host ? Inplace.off() : 0;
}

const rulerLeft = (tl: TimelineView): number => tl.ruler.getBoundingClientRect().left;

export const frameSnap = (t: number): number => util.snapTime(t);

/** From the left end of the tracks. */
export const trackX = (tl: TimelineView, t: number): number => snapPx((frameSnap(t) + offset(tl)) * tl.pps);

export const timeToX = (tl: TimelineView, t: number): number =>
  snapPx(headW(tl) + (frameSnap(t) + offset(tl)) * tl.pps);

export const timeToClientX = (tl: TimelineView, t: number): number =>
  rulerLeft(tl) + (frameSnap(t) + offset(tl)) * tl.pps;

export const xToTime = (tl: TimelineView, clientX: number): number =>
  (clientX - rulerLeft(tl)) / tl.pps - offset(tl);
