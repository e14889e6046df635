import { App } from "../../../core/app";
import { type Box, overlap, union } from "../../../core/box";
import type { Point } from "../../../core/geometry";
import type { Layer } from "../../../core/records";
import { Renderer } from "../../../engine/renderer/api";
import { hasPicture } from "../../../model/layer";
import { piecesOf } from "../../../model/pieces";
import { Project } from "../../../model/project/api";
import type { PartName, PlannedPart, RigPlan } from "../auto-rig-api";
import type { Seen } from "./box";
import { HEAD, TRUNK } from "./parts";

/** What lies on a part by less only touches it. */
const LEAST_SHARE = 0.25;

/** It shows something and hangs on nothing. */
export const isLoose = (layer: Layer, t: number): boolean =>
  hasPicture(layer) && !Renderer.carriersOf(layer, t).length;

/** They are there at the same time; a part that was cut is there in all its pieces. */
const meet = (part: Layer, layer: Layer): boolean =>
  piecesOf(part).some(
    (piece) => piece.start < Project.layerEnd(layer) && layer.start < Project.layerEnd(piece),
  );

interface Part extends Pick<PlannedPart, "layer" | "bbox"> {
  name: PartName;
  covers(place: Point): boolean;
}

/**
 * The part that a place of a layer lies on: the next one below the layer, or else the next above, as ears are drawn
 * behind the head. Face and hair lie on the head themselves.
 */
function partUnder(place: Point, layer: Layer, parts: readonly Part[]): PartName | undefined {
  const { layers } = App.project;
  const covering = parts.filter((part) => part.covers(place));
  const under =
    covering.find((part) => layers.indexOf(part.layer) > layers.indexOf(layer)) ?? covering.at(-1);
  if (!under || !HEAD.includes(under.name)) return under?.name;
  const names = covering.map(({ name }) => name);
  return (["dau", "mat"] as const).find((name) => names.includes(name)) ?? under.name;
}

/** From the hips to the head. */
function trunkArea(parts: RigPlan["parts"]): number {
  const boxes = TRUNK.flatMap((name) => parts[name]?.bbox ?? []);
  const around = boxes.reduce<Box | null>((one, other) => union(one, other), null);
  return around ? (around.x1 - around.x0) * (around.y1 - around.y0) : 0;
}

/** The part on which most of a layer lies. */
function partOf(layer: Layer, places: readonly Point[], parts: readonly Part[]): PartName | undefined {
  const counts = new Map<PartName, number>();
  for (const place of places) {
    const name = partUnder(place, layer, parts);
    if (name) counts.set(name, (counts.get(name) ?? 0) + 1);
  }
  const [most] = [...counts].sort(([, a], [, b]) => b - a);
  return most && most[1] >= LEAST_SHARE * places.length ? most[0] : undefined;
}

/**
 * Of layers that are no parts, those that belong to one because they lie on it, such as a mouth, ears, a hat and pockets.
 * What is larger than the trunk is no part of the figure, but lies behind it or before it.
 */
export function wornOnParts(
  parts: RigPlan["parts"],
  others: readonly Layer[],
  t: number,
  look: (layer: Layer) => Seen,
): RigPlan["worn"] {
  const { layers } = App.project;
  const all = Object.entries(parts) as [PartName, PlannedPart][];
  const known = all
    .map(([name, { layer, bbox }]): Part => ({ name, layer, bbox, covers: look(layer).covers }))
    .sort((a, b) => layers.indexOf(a.layer) - layers.indexOf(b.layer));
  const most = trunkArea(parts);
  const worn: RigPlan["worn"] = new Map();
  for (const layer of others) {
    if (!isLoose(layer, t)) continue;
    const { box, places } = look(layer);
    if (box.w * box.h > most) continue;
    const there = known.filter((part) => meet(part.layer, layer) && overlap(part.bbox, box));
    const name = there.length ? partOf(layer, places(), there) : undefined;
    if (name) worn.set(layer, name);
  }
  return worn;
}
