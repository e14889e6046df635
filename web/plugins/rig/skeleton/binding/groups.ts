import { App } from "../../../../core/app";
import { at, invMat, minus, mulMat, type Pair } from "../../../../core/geometry";
import type { Layer, Matrix } from "../../../../core/records";
import { Renderer } from "../../../../engine/renderer/api";
import { Anim } from "../../../../model/anim/api";
import { withoutAutoKey } from "../../../../model/anim/auto-key";
import type { GroupTransform, ShapeGroupEntry } from "../../../shapes/shape-layer-api";
import { Skeleton, type SkeletonApi } from "../../skeleton-api";
import { findSkel } from "../figure/find";
import { BY } from "../figure/tables";

const NONE: Matrix = [1, 0, 0, 1, 0, 0];

export const groupsOf = (layer: Layer): ShapeGroupEntry[] =>
  layer.type === "shape" ? (App.Shape?.groupList(layer) ?? []) : [];

export const groupItem = (layer: Layer | null, id: string | null): ShapeGroupEntry | null =>
  (layer && groupsOf(layer).find((group) => group.id === id)) ?? null;

/** What the group's own transform stands in, seen from the composition. */
export function groupFrame(layer: Layer, group: ShapeGroupEntry, t: number): Matrix {
  const before = App.Shape!.groupPre(layer, group, t);
  return mulMat(Renderer.worldMatrix(layer, t), before ?? NONE);
}

function read(layer: Layer, group: ShapeGroupEntry, field: keyof GroupTransform, t: number): number {
  const value = Anim.valueRaw(layer, group.prop(field), t);
  return typeof value === "number" ? value : App.Shape!.TF_DEF[field];
}

function write(layer: Layer, group: ShapeGroupEntry, fields: Partial<GroupTransform>, t: number): void {
  for (const [field, value] of Object.entries(fields)) Anim.setValue(layer, group.prop(field), value, t);
}

/** The group then turns about its bone's root joint; it does not move by that. */
function anchorOnBone(layer: Layer, group: ShapeGroupEntry, s: Layer, b: string, t: number): void {
  const joint = Skeleton.jointWorld(Skeleton.solve(s, t), BY[b]!.root)!;
  const whole = mulMat(Renderer.worldMatrix(layer, t), App.Shape!.groupMatrix(layer, group, t));
  const value = (field: keyof GroupTransform) => read(layer, group, field, t);
  const anchor = at(invMat(whole), joint);
  const by = minus(anchor, [value("anchorX"), value("anchorY")]);
  const [dx, dy] = [(by[0] * value("scaleX")) / 100, (by[1] * value("scaleY")) / 100];
  const angle = (value("rot") * Math.PI) / 180;
  const [cos, sin] = [Math.cos(angle), Math.sin(angle)];
  write(
    layer,
    group,
    {
      anchorX: anchor[0],
      anchorY: anchor[1],
      posX: value("posX") + cos * dx - sin * dy,
      posY: value("posY") + sin * dx + cos * dy,
    },
    t,
  );
}

/** Hangs the group on the bone where `frame`, what its transform stands in, is now. */
export function hangGroup(
  layer: Layer,
  group: ShapeGroupEntry,
  s: Layer,
  b: string,
  frame: Matrix,
  t: number,
): void {
  const bone = Skeleton.boneWorld(s, b, t)!;
  group.store.bone = { s: s.id, b, k: mulMat(invMat(bone), frame) };
  anchorOnBone(layer, group, s, b, t);
}

/** Single groups of shape layers on bones; the rest of the layer stays. */
export const groupBindings = {
  attachGroup(layer, id, s, b) {
    const group = groupItem(layer, id);
    if (!group || !s || !BY[b] || layer.locked) return false;
    const t = App.state.time;
    withoutAutoKey(() => hangGroup(layer, group, s, b, groupFrame(layer, group, t), t));
    return true;
  },

  detachGroup(layer, id, t = App.state.time) {
    const group = groupItem(layer, id);
    if (!layer || !group?.store.bone) return;
    const before = App.Shape!.groupPre(layer, group, t);
    delete group.store.bone;
    if (!before) return;
    const [a, b, c, d] = before;
    const value = (field: keyof GroupTransform) => read(layer, group, field, t);
    const [posX, posY]: Pair = at(before, [value("posX"), value("posY")]);
    const size = Math.sqrt(Math.abs(a * d - b * c)) || 1;
    const turned = (Math.atan2(b, a) * 180) / Math.PI;
    const scales = { scaleX: value("scaleX") * size, scaleY: value("scaleY") * size };
    write(layer, group, { posX, posY, rot: value("rot") + turned, ...scales }, t);
  },
} satisfies Partial<SkeletonApi>;

/** Where the bone puts the group inside its layer, wherever the layer itself stands. */
export function carryGroup(layer: Layer, { store: { bone } }: ShapeGroupEntry, t: number): Matrix | null {
  const frame = bone?.k ? Skeleton.boneWorld(findSkel(bone.s, t), bone.b, t) : null;
  if (!frame) return null;
  return mulMat(invMat(Renderer.worldMatrix(layer, t)), mulMat(frame, bone!.k));
}
