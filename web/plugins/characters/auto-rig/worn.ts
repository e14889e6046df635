import { App } from "../../../core/app";
import { type Box, overlap, union } from "../../../core/box";
import type { Point } from "../../../core/geometry";
import type { Layer } from "../../../core/records";
import { Renderer } from "../../../engine/renderer/api";
import { hasPicture } from "../../../model/layer";
import { piecesOf } from "../../../model/pieces";
import { Project } from "../../../model/project/api";
import type { PartName, PlannedPart, RigPlan } from "../auto-rig-api";
import type { MeasuredLayer } from "./box";
import { HEAD, TRUNK } from "./parts";

/** Minimum fraction of a layer that must lie on a body part. With less, the layer only touches the part. */
const MIN_SHARE_ON_PART = 0.25;

/** Whether the layer shows a picture and isn't attached to anything. */
export const isLoose = (layer: Layer, t: number): boolean =>
  hasPicture(layer) && !Renderer.carriersOf(layer, t).length;

/**
 * Whether the layer and the body part are visible at the same time. If the body part was cut into several clips, one
 * of them is enough.
 */
const overlapInTime = (part: Layer, layer: Layer): boolean =>
  piecesOf(part).some(
    (piece) => piece.start < Project.layerEnd(layer) && layer.start < Project.layerEnd(piece),
  );

interface Part extends Pick<PlannedPart, "layer" | "bbox"> {
  name: PartName;
  covers(place: Point): boolean;
}

/**
 * Returns the body part on which a point of a layer lies: the nearest part below the layer, else the nearest part
 * above. Ears, for example, are drawn behind the head.
 *
 * If the point lies on hair, the head ("dau") or face ("mat") under the hair is returned.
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

/** Returns the area of the bounding box from the hips to the head. */
function trunkArea(parts: RigPlan["parts"]): number {
  const boxes = TRUNK.flatMap((name) => parts[name]?.bbox ?? []);
  const around = boxes.reduce<Box | null>((one, other) => union(one, other), null);
  return around ? (around.x1 - around.x0) * (around.y1 - around.y0) : 0;
}

/** Returns the body part on which most of the layer lies. */
function partOf(layer: Layer, places: readonly Point[], parts: readonly Part[]): PartName | undefined {
  const counts = new Map<PartName, number>();
  for (const place of places) {
    const name = partUnder(place, layer, parts);
    if (name) counts.set(name, (counts.get(name) ?? 0) + 1);
  }
  const [best] = [...counts].sort(([, a], [, b]) => b - a);
  return best && best[1] >= MIN_SHARE_ON_PART * places.length ? best[0] : undefined;
}

/**
 * Finds layers that belong to a body part because they lie on it, such as a mouth, ears, hats and pockets.
 *
 * Layers larger than the trunk are scenery in front of the character or behind it, so they are left out.
 */
export function wornOnParts(
  parts: RigPlan["parts"],
  others: readonly Layer[],
  t: number,
  measure: (layer: Layer) => MeasuredLayer,
): RigPlan["worn"] {
  const { layers } = App.project;
  const all = Object.entries(parts) as [PartName, PlannedPart][];
  const known = all
    .map(([name, { layer, bbox }]): Part => ({ name, layer, bbox, covers: measure(layer).covers }))
    .sort((a, b) => layers.indexOf(a.layer) - layers.indexOf(b.layer));
  const maxArea = trunkArea(parts);
  const worn: RigPlan["worn"] = new Map();
  for (const layer of others) {
    if (!isLoose(layer, t)) continue;
    const { box, places } = measure(layer);
    if (box.w * box.h > maxArea) continue;
    const overlappingParts = known.filter(
      (part) => overlapInTime(part.layer, layer) && overlap(part.bbox, box),
    );
    const name = overlappingParts.length ? partOf(layer, places(), overlappingParts) : undefined;
    if (name) worn.set(layer, name);
  }
  return worn;
}
