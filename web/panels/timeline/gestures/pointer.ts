import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { util } from "../../../core/util";
import type { TimelineView } from "../api";

/**
 * How far the pointer has gone on the time axis since the press. Measured on the content, so that clips stay
 * under the pointer also when the view scrolls or zooms meanwhile.
 */
export function pointerTime(tl: TimelineView, press: PointerEvent): (event: PointerEvent) => number {
  const start = tl.api.xToTime(press.clientX);
  return (event) => tl.api.xToTime(event.clientX) - start;
}

/** Where an edge of a clip stands, and how long the clip is now. */
export function edgeNote({ start, dur }: Layer, side: "in" | "out"): string {
  const { fmtT } = util;
  return `${fmtT(side === "in" ? start : start + dur)} • dài ${fmtT(dur)}`;
}

/** Alt turns snapping off where it is on, and on where it is off, at any moment of a drag. */
export const snapsNow = (event: PointerEvent): boolean => App.Snap.state() > 0 !== event.altKey;
