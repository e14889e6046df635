import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { util } from "../../../core/util";
import type { TimelineView } from "../api";

/**
 * Returns a function that tells how many seconds the pointer has moved since the press. The distance is measured on
 * the scrolled content, so clips stay under the pointer while the view scrolls or zooms.
 */
export function pointerTime(tl: TimelineView, press: PointerEvent): (event: PointerEvent) => number {
  const start = tl.api.xToTime(press.clientX);
  return (event) => tl.api.xToTime(event.clientX) - start;
}

/** Returns the text beside the pointer while a clip is trimmed: the edge's time and the clip's length. */
export function edgeNote({ start, dur }: Layer, side: "in" | "out"): string {
  const { fmtT } = util;
  return `${fmtT(side === "in" ? start : start + dur)} • dài ${fmtT(dur)}`;
}

/** Whether clips snap at the moment. Holding Alt inverts the snapping mode. */
export const snapsNow = (event: PointerEvent): boolean => App.Snap.state() > 0 !== event.altKey;
