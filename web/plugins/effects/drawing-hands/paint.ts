import type { HandGradient, HandPart } from "../drawing-hands-api";
import { type PenPoint, toPictureXY } from "./outline";

type Stops = HandGradient["stops"];

export const linear = (from: PenPoint, to: PenPoint, ...stops: Stops): HandGradient => ({
  lin: [...toPictureXY(from), ...toPictureXY(to)],
  stops,
});

export const radial = (centre: PenPoint, radius: number, ...stops: Stops): HandGradient => ({
  rad: [...toPictureXY(centre), radius],
  stops,
});

/**
 * Returns a filled shape. `d` is its outline as SVG path data, `lineWidth` the width of the outline (0 for none), and
 * `op` the opacity from 0 to 1.
 */
export const area = (d: string, fill: HandPart["fill"], stroke = "", lineWidth = 0, op = 1): HandPart => ({
  d,
  fill,
  stroke: stroke || null,
  lw: lineWidth,
  op,
});

export const line = (d: string, stroke: string, lineWidth: number, op = 1): HandPart => ({
  ...{ d, fill: null, stroke, lw: lineWidth, op },
});
