import { App } from "../../../../core/app";
import { at, invMat, minus, type Pair, pairOf, plus } from "../../../../core/geometry";
import type { Layer } from "../../../../core/records";
import { Renderer } from "../../../../engine/renderer/api";
import { withoutAutoKey } from "../../../../model/anim/auto-key";
import { placeAt } from "../../../../model/project/hanging";
import { type FrozenBindings, type PinBone, Skeleton, type SkeletonApi } from "../../skeleton-api";
import { isBend } from "../figure/carry";
import { BONE_BY_ID } from "../figure/tables";
import { bindGroup, groupFrame, groupItem, groupsOf } from "./groups";
import { anchorAt } from "./place";

type FrozenPin = FrozenBindings["puppet"][number]["pins"][number];

const isAttachedTo = (layer: Layer, skeleton: Layer): boolean => layer.bone?.s === skeleton.id;

function freezePins(layer: Layer, skeleton: Layer, t: number): FrozenPin[] {
  const pose = Skeleton.solve(skeleton, t);
  const driven = (layer.puppet?.pins ?? []).filter(({ bone }) => bone);
  return driven.map((pin) => {
    const [x, y] = Skeleton.pinNow(layer, pin, t) ?? pin.pos;
    const first = BONE_BY_ID[pin.bone!.b0];
    const wr = first ? Skeleton.jointWorld(pose, first.root) : null;
    return { id: pin.id, w: pairOf(Renderer.toComp(layer, t, x, y)), wr };
  });
}

/**
 * Keeps a pin at its place in the composition (`w`) after the bones were edited. For this, calculates the pin's new
 * position relative to its bone (`p`).
 *
 * A picture can be longer than its bones, by the factor `k`. Then the joint at which the first bone (`b0`) begins is
 * needed too, such as the shoulder. `wr` is the joint's place in the composition, and `p0` its position relative to the
 * first bone.
 */
function rebasePin(bone: PinBone, { w, wr }: FrozenPin, skeleton: Layer, t: number): void {
  const inverse = invMat(Skeleton.boneWorld(skeleton, bone.b, t)!);
  const first = bone.k && bone.k !== 1 ? Skeleton.boneWorld(skeleton, bone.b0, t) : null;
  if (!first) {
    bone.p = at(inverse, w);
    return;
  }
  if (wr) bone.p0 = at(invMat(first), wr);
  const origin = at(first, bone.p0);
  const [dx, dy] = minus(w, origin);
  bone.p = at(inverse, plus(origin, [dx / bone.k, dy / bone.k] as Pair));
}

/**
 * Keeps pictures in place while the joints of their skeleton are edited. `captureBindings` notes their places before
 * the edit, and `rebindAttached` puts them back there afterwards.
 */
export const rebasing = {
  captureBindings(skeleton, t = App.state.time) {
    const frozen: FrozenBindings = { t, rigid: [], puppet: [], groups: [] };
    for (const layer of skeleton ? App.project.layers : []) {
      if (isAttachedTo(layer, skeleton!) && isBend(layer.bone)) {
        frozen.puppet.push({ l: layer.id, pins: freezePins(layer, skeleton!, t) });
      } else if (isAttachedTo(layer, skeleton!)) {
        frozen.rigid.push({ l: layer.id, b: layer.bone!.b!, W: Renderer.worldMatrix(layer, t) });
      }
      for (const group of groupsOf(layer)) {
        const { bone } = group.store;
        if (bone?.s !== skeleton!.id) continue;
        frozen.groups.push({ l: layer.id, gid: group.id, b: bone.b, W: groupFrame(layer, group, t) });
      }
    }
    return frozen;
  },

  rebindAttached(skeleton, frozen, t = frozen?.t ?? App.state.time) {
    if (!skeleton || !frozen) return;
    withoutAutoKey(() => {
      const pose = Skeleton.solve(skeleton, t);
      const bound = (id: string) =>
        App.project.layers.find((one) => one.id === id && isAttachedTo(one, skeleton));
      for (const { l: layerId, b: boneId, W } of frozen.rigid) {
        const layer = bound(layerId);
        const joint = BONE_BY_ID[boneId] && Skeleton.jointWorld(pose, BONE_BY_ID[boneId].root);
        if (!layer || !joint || isBend(layer.bone)) continue;
        placeAt(layer, W, t);
        anchorAt(layer, joint, t);
      }
      for (const { l: layerId, pins } of frozen.puppet) {
        const layer = bound(layerId);
        if (!isBend(layer?.bone)) continue;
        for (const pin of pins) {
          const bone = layer!.puppet?.pins.find(({ id }) => id === pin.id)?.bone;
          if (bone) rebasePin(bone, pin, skeleton, t);
        }
        App.Puppet?.dropMesh(layer!);
      }
      for (const { l: layerId, gid, b: boneId, W } of frozen.groups) {
        const layer = App.getLayer(layerId);
        const group = groupItem(layer, gid);
        if (layer && group?.store.bone?.s === skeleton.id) bindGroup(layer, group, skeleton, boneId, W, t);
      }
    });
  },
} satisfies Partial<SkeletonApi>;
