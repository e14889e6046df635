import { App } from "../../../core/app";
import { type Box, overlap } from "../../../core/box";
import type { Point } from "../../../core/geometry";
import type { Layer } from "../../../core/records";
import { Renderer } from "../../../engine/renderer/api";
import { isVisual } from "../../../model/layer";
import { piecesOf } from "../../../model/pieces";
import { Project } from "../../../model/project/api";
import type { RigPlan } from "../auto-rig-api";
import { boxAround, seen } from "./box";
import { HEAD, headOf } from "./parts";

/** Soft edges reach a little further than what was measured. */
const EDGE = 1;

const holds = (outer: Box, inner: Box): boolean =>
  inner.x0 >= outer.x0 - EDGE &&
  inner.y0 >= outer.y0 - EDGE &&
  inner.x1 <= outer.x1 + EDGE &&
  inner.y1 <= outer.y1 + EDGE;

/** It shows something and hangs on nothing. */
export const isLoose = (layer: Layer, t: number): boolean =>
  isVisual(layer) && !Renderer.carriersOf(layer, t).length;

/** They are there at the same time; a part that was cut is there in all its pieces. */
const meet = (part: Layer, layer: Layer): boolean =>
  piecesOf(part).some(
    (piece) => piece.start < Project.layerEnd(layer) && layer.start < Project.layerEnd(piece),
  );

/** What lies on a hand before the face, or on a body before a large head, belongs there. */
function liesOnBody(layer: Layer, place: Box, parts: RigPlan["parts"]): boolean {
  const { layers } = App.project;
  const covering = Object.values(parts).filter(({ bbox }) => holds(bbox, place));
  const below = layers.slice(layers.indexOf(layer) + 1);
  const on = below.find((one) => covering.some((part) => part.layer === one));
  return on !== undefined && !HEAD.some((part) => parts[part]?.layer === on);
}

/** Of layers that are no parts, those that lie on the head, such as a mouth, brows and glasses. */
export function wornOnHead(parts: RigPlan["parts"], others: readonly Layer[], t: number): Layer[] {
  const head = headOf(parts)?.layer;
  const painted = head && seen(head, t).corners;
  if (!painted) return [];
  // The head may be turned: its own frame tells what lies within.
  const inHead = (corners: readonly Point[]): Box =>
    boxAround(corners.map(({ x, y }) => Renderer.toLocal(head, t, x, y)));
  const face = inHead(painted);
  const placeOn = (layer: Layer): readonly Point[] | null => {
    const frame = Renderer.corners(layer, t);
    if (holds(face, inHead(frame))) return frame;
    // Sheets as large as the whole picture have to be looked at.
    const corners = overlap(face, inHead(frame)) && seen(layer, t).corners;
    return corners && holds(face, inHead(corners)) ? corners : null;
  };
  return others.filter((layer) => {
    const place = isLoose(layer, t) && meet(head, layer) && placeOn(layer);
    return place && !liesOnBody(layer, boxAround(place), parts);
  });
}
