import { App } from "../../../../core/app";
import {
  areaFactor,
  at,
  invMat,
  minus,
  mulMat,
  type Pair,
  transformDirection,
  turnAbout,
} from "../../../../core/geometry";
import type { Layer, Matrix } from "../../../../core/records";
import { Renderer } from "../../../../engine/renderer/api";
import { withoutAutoKey } from "../../../../model/anim/auto-key";
import { momentOf } from "../../../../model/moment";
import type { ShapeGroupEntry } from "../../../shapes/shape-layer-api";
import { Skeleton, type SkeletonApi } from "../../skeleton-api";
import { findSkel } from "../figure/find";
import { BONE_BY_ID } from "../figure/tables";
import { addLayerMotion, removeLayerMotion } from "./group-motion";
import { GroupValues } from "./group-values";

const IDENTITY: Matrix = [1, 0, 0, 1, 0, 0];

export const groupsOf = (layer: Layer): ShapeGroupEntry[] => App.Shape?.groupList(layer) ?? [];

export const groupItem = (layer: Layer | null, id: string | null): ShapeGroupEntry | null =>
  (layer && groupsOf(layer).find((group) => group.id === id)) ?? null;

/**
 * Returns the matrix that converts coordinates of the shape group's parent to the composition. The parent is the
 * layer, or the bone that moves the group.
 */
export function groupFrame(layer: Layer, group: ShapeGroupEntry, t: number): Matrix {
  const before = App.Shape!.groupPre(layer, group, t);
  return mulMat(Renderer.worldMatrix(layer, t), before ?? IDENTITY);
}

/**
 * Moves the group's anchor to the root joint of its bone without moving the group. Groups with an animated rotation
 * or scale keep their anchor.
 */
function anchorOnBone(
  layer: Layer,
  group: ShapeGroupEntry,
  skeleton: Layer,
  boneId: string,
  t: number,
): void {
  const values = new GroupValues(layer, group);
  if (values.turnsItself) return;
  const joint = Skeleton.jointWorld(Skeleton.solve(skeleton, t), BONE_BY_ID[boneId]!.root)!;
  const groupWorld = mulMat(Renderer.worldMatrix(layer, t), App.Shape!.groupMatrix(layer, group, t));
  const anchor = at(invMat(groupWorld), joint);
  const movement = minus(anchor, [values.at("anchorX", t), values.at("anchorY", t)]);
  const size: Pair = [
    (movement[0] * values.at("scaleX", t)) / 100,
    (movement[1] * values.at("scaleY", t)) / 100,
  ];
  const [dx, dy] = transformDirection(turnAbout([0, 0], values.at("rot", t)), size);
  const shifts = { anchorX: movement[0], anchorY: movement[1], posX: dx, posY: dy };
  for (const [field, shift] of Object.entries(shifts))
    values.change(field as keyof typeof shifts, (value) => value + shift);
}

/**
 * Attaches the shape group to the bone without moving the group. `frame` is the current matrix of the group's
 * coordinate system.
 */
export function bindGroup(
  layer: Layer,
  group: ShapeGroupEntry,
  skeleton: Layer,
  boneId: string,
  frame: Matrix,
  t: number,
): void {
  const bone = Skeleton.boneWorld(skeleton, boneId, t)!;
  group.store.bone = { s: skeleton.id, b: boneId, k: mulMat(invMat(bone), frame) };
  anchorOnBone(layer, group, skeleton, boneId, t);
}

/**
 * Detaches the shape group from its bone. At time `t`, the group stays in its place, because its own values take over
 * the transform that the bone gave it.
 */
function detachAt(layer: Layer, group: ShapeGroupEntry, t: number): void {
  const boneTransform = App.Shape!.groupPre(layer, group, t);
  const skeleton = findSkel(group.store.bone!.s, t);
  delete group.store.bone;
  if (!boneTransform || (skeleton && removeLayerMotion(layer, group, skeleton, boneTransform, t))) return;
  const values = new GroupValues(layer, group);
  const size = Math.sqrt(Math.abs(areaFactor(boneTransform))) || 1;
  const turned = (Math.atan2(boneTransform[1], boneTransform[0]) * 180) / Math.PI;
  values.movePlaces(boneTransform);
  values.change("rot", (value) => value + turned);
  for (const field of ["scaleX", "scaleY"] as const) values.change(field, (value) => value * size);
}

/** Attaches single groups of a shape layer to bones. The layer's other groups stay as they are. */
export const groupBindings = {
  attachGroup(layer, id, skeleton, boneId) {
    const group = groupItem(layer, id);
    if (!group || !skeleton || !BONE_BY_ID[boneId] || layer.locked) return false;
    const t = momentOf(layer);
    withoutAutoKey(() => {
      const frame = groupFrame(layer, group, t);
      // Once attached to a bone, the group no longer moves with its layer. To keep this movement, copy it to the
      // group's keyframes.
      if (!group.store.bone) addLayerMotion(layer, group, skeleton, t);
      bindGroup(layer, group, skeleton, boneId, frame, t);
    });
    return true;
  },

  detachGroup(layer, id, t) {
    const group = groupItem(layer, id);
    if (!layer || !group?.store.bone) return;
    detachAt(layer, group, t ?? momentOf(layer));
  },
} satisfies Partial<SkeletonApi>;

/**
 * Returns the matrix that makes a shape group follow its bone, in coordinates of the group's layer. `bone` contains
 * the ids of the skeleton (`s`) and the bone (`b`), and the matrix from the group's coordinates to those of the bone
 * (`k`).
 */
export function groupMatrixOnBone(
  layer: Layer,
  { store: { bone } }: ShapeGroupEntry,
  t: number,
): Matrix | null {
  const frame = bone?.k ? Skeleton.boneWorld(findSkel(bone.s, t), bone.b, t) : null;
  if (!frame) return null;
  return mulMat(invMat(Renderer.worldMatrix(layer, t)), mulMat(frame, bone!.k));
}
