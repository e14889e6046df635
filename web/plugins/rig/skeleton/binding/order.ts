import { App } from "../../../../core/app";
import type { Layer } from "../../../../core/records";
import { Tracks } from "../../../../model/tracks/api";
import { replaceItems } from "../../../../model/tracks/place";
import { type BindingMark, Skeleton, type SkeletonApi } from "../../skeleton-api";
import { attachedTo } from "../figure/active";
import { isBend } from "../figure/carry";
import { dataOf, depthOf } from "../figure/joints";
import { BONE_BY_ID } from "../figure/tables";
import { groupsOf } from "./groups";

const layerSide = ({ bone }: Layer): string | undefined =>
  BONE_BY_ID[bone?.b ?? bone?.chain?.[0] ?? ""]?.side;

function restackRows(skeleton: Layer): void {
  const rows = Tracks.rows();
  const isAttached = attachedTo(skeleton);
  const depths = new Map(
    rows.flatMap((row) => {
      const first = row.clips.find(isAttached);
      return first ? [[row, depthOf(skeleton, layerSide(first))] as const] : [];
    }),
  );
  const sorted = [...depths.keys()].sort((a, b) => depths.get(b)! - depths.get(a)!);
  const order = rows.map((row) => (depths.has(row) ? sorted.shift()! : row)).flatMap(({ clips }) => clips);
  const { layers } = App.project;
  if (order.some((layer, i) => layer !== layers[i])) replaceItems(layers, order);
}

function restackGroups(layer: Layer, skeleton: Layer): void {
  const groups = groupsOf(layer);
  const isAttached = attachedTo(skeleton);
  const bound = ({ store }: (typeof groups)[number]) => (isAttached(store) ? store.bone : undefined);
  if (!groups.some(bound)) return;
  const depth = (group: (typeof groups)[number]) =>
    depthOf(skeleton, BONE_BY_ID[bound(group)?.b ?? ""]?.side);
  App.Shape!.ensure(layer).order = groups.sort((a, b) => depth(a) - depth(b)).map(({ id }) => id);
}

/**
 * Returns for each bone id how pictures are attached to this bone: "rigid" pictures are only moved, "puppet" pictures
 * are bent, and "hard" pictures are bent only near the joints.
 */
export function attachInfo(skeleton: Layer): Record<string, BindingMark> {
  const marks: Record<string, BindingMark> = {};
  const isAttached = attachedTo(skeleton);
  for (const layer of App.project.layers) {
    const bone = isAttached(layer) ? layer.bone : undefined;
    if (isBend(bone)) {
      for (const id of bone?.chain ?? []) marks[id] = Skeleton.isHard(layer) ? "hard" : "puppet";
    } else if (bone?.b) marks[bone.b] ??= "rigid";
    for (const { store } of groupsOf(layer)) if (isAttached(store)) marks[store.bone!.b] ??= "rigid";
  }
  return marks;
}

export const stacking = {
  restack(skeleton) {
    restackRows(skeleton);
    for (const layer of App.project.layers) restackGroups(layer, skeleton);
  },
} satisfies Partial<SkeletonApi>;

/** Updates the z-order of the two sides of the body. In the front view, no side is nearer to the viewer. */
export function restackSides(skeleton: Layer): void {
  if (dataOf(skeleton).view !== "front") Skeleton.restack(skeleton);
}
