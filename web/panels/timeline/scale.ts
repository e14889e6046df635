import { App } from "../../core/app";
import { util } from "../../core/util";
import { snapPx } from "./ruler-ticks";
import type { Timeline } from "./timeline";

/** When neither the page nor its styles tell the width of the row heads. */
const HEAD_WIDTH = 486;

export function headW(tl: Timeline): number {
  const shown = tl.corner.offsetWidth;
  if (shown) return shown;
  return Number.parseFloat(getComputedStyle(tl.scroll).getPropertyValue("--tl-head-w")) || HEAD_WIDTH;
}

/** The visible width of the tracks, as the page is laid out now. */
export const seenWidth = (tl: Timeline): number => tl.scroll.clientWidth - headW(tl);

/** From the times of a composition edited in place to those of the ruler. */
function offset(tl: Timeline): number {
  const st = App.Inplace?.st;
  const host = tl.inst.compId ?? st?.hostId;
  return st && !st.temp && st.hostId === host ? App.Inplace!.off() : 0;
}

const rulerLeft = (tl: Timeline): number => tl.ruler.getBoundingClientRect().left;

export const frameSnap = (t: number): number => util.snapTime(t);

/** From the left end of the tracks. */
export const trackX = (tl: Timeline, t: number): number => snapPx((frameSnap(t) + offset(tl)) * tl.pps);

export const timeToX = (tl: Timeline, t: number): number =>
  snapPx(headW(tl) + (frameSnap(t) + offset(tl)) * tl.pps);

export const timeToClientX = (tl: Timeline, t: number): number =>
  rulerLeft(tl) + (frameSnap(t) + offset(tl)) * tl.pps;

export const xToTime = (tl: Timeline, clientX: number): number =>
  (clientX - rulerLeft(tl)) / tl.pps - offset(tl);
