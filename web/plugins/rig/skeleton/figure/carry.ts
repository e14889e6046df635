import { App } from "../../../../core/app";
import { invMat, mulMat } from "../../../../core/geometry";
import type { Layer, Matrix } from "../../../../core/records";
import { util } from "../../../../core/util";
import { Renderer } from "../../../../engine/renderer/api";
import { type FrameSource, frameSources } from "../../../../model/project/api";
import { type BoneBinding, Skeleton } from "../../skeleton-api";
import { findSkel } from "./find";

const DEFAULT_HARD_ZONE = 0.15;

export const isBend = (bone: BoneBinding | undefined): boolean => bone?.m === "puppet";

const IDENTITY: Matrix = [1, 0, 0, 1, 0, 0];
const isIdentity = (m: Matrix): boolean =>
  m.every((value, i) => Math.abs(value - IDENTITY[i]!) < (i < 4 ? 1e-12 : 1e-9));

/** Returns how the skeleton layer has moved since the picture was attached; null if it hasn't moved. */
export function skeletonMovement(layer: Layer, skeleton: Layer, t: number): Matrix | null {
  const before = isBend(layer.bone) ? layer.bone?.sw0 : undefined;
  const change = before && mulMat(Renderer.worldMatrix(skeleton, t), invMat(before));
  return change && !isIdentity(change) ? change : null;
}

/** Sets whether the picture bends only near the joints. The sections between the joints then stay rigid. */
export function setHard(layer: Layer, hard: boolean): void {
  const puppet = App.Puppet!.ensure(layer);
  if (hard) {
    puppet.hardJoint = true;
    puppet.hardZone ??= DEFAULT_HARD_ZONE;
  } else {
    delete puppet.hardJoint;
    delete puppet.hardZone;
  }
}

function removeBonePins(layer: Layer): void {
  if (!layer.puppet) return;
  const driven = layer.puppet.pins.filter(({ bone }) => bone);
  App.Puppet!.removePins(layer, driven);
  setHard(layer, false);
}

/**
 * Lets bones move the layers that are attached to them. If a layer and a skeleton would move each other, the binding
 * is ignored.
 */
export const skeletonFrames = {
  id: "skeleton",
  carrier: ({ bone }: Layer) => findSkel(bone?.s),
  matrix(layer: Layer, t: number) {
    const { bone } = layer;
    const skeleton = findSkel(bone?.s, t);
    if (!bone || !skeleton || Renderer.carriersOf(skeleton, t).includes(layer)) return null;
    return isBend(bone)
      ? skeletonMovement(layer, skeleton, t)
      : Skeleton.boneWorld(skeleton, bone.b ?? "", t);
  },
  holds: ({ bone }: Layer) => findSkel(bone?.s) !== null,
  handOn({ bone }: Readonly<Layer>, to: Layer) {
    if (bone) to.bone = util.clone(bone);
    else delete to.bone;
  },
  release(layer: Layer) {
    if (isBend(layer.bone)) removeBonePins(layer);
    delete layer.bone;
  },
} satisfies FrameSource;

frameSources.add(skeletonFrames);
