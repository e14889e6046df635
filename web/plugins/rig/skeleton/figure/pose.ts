import { App } from "../../../../core/app";
import { at, frameAlong, mulMat, turnAbout } from "../../../../core/geometry";
import type { Layer, Matrix } from "../../../../core/records";
import { Renderer } from "../../../../engine/renderer/api";
import { Anim } from "../../../../model/anim/api";
import { type BoneDef, type Joints, Skeleton, type SkeletonApi } from "../../skeleton-api";
import { BONE_BY_ID, BONES } from "./tables";

/** Returns the name of the property that rotates a bone. */
export const propOf = (bone: string): string => `bone:${bone}`;

function rotOf(skeleton: Layer, bone: string, t: number): number {
  const value = Skeleton.isOn(skeleton, bone) ? Number(Anim.value(skeleton, propOf(bone), t)) : 0;
  return Number.isFinite(value) ? value : 0;
}

const turnOf = (skeleton: Layer, { id, root }: BoneDef, joints: Joints, t: number): Matrix =>
  turnAbout(joints[root]!, rotOf(skeleton, id, t));

/** Returns the matrix that moves a bone from its position at rest to its position at the time `t`. */
function poseOf(skeleton: Layer, bone: BoneDef, joints: Joints, t: number): Matrix {
  const own = turnOf(skeleton, bone, joints, t);
  const parent = bone.parent && BONE_BY_ID[bone.parent];
  return parent ? mulMat(poseOf(skeleton, parent, joints, t), own) : own;
}

/**
 * Returns the matrix of the coordinate system in which the bone rotates: that of its parent bone, or that of the
 * skeleton layer if the bone has no parent.
 */
export function parentFrame(skeleton: Layer, bone: BoneDef, t: number): Matrix {
  const world = Renderer.worldMatrix(skeleton, t);
  const parent = bone.parent && BONE_BY_ID[bone.parent];
  return parent ? mulMat(world, poseOf(skeleton, parent, Skeleton.joints(skeleton), t)) : world;
}

/** Returns the matrix from the bone's position at rest to the composition. */
export const ownFrame = (skeleton: Layer, bone: BoneDef, t: number): Matrix =>
  mulMat(Renderer.worldMatrix(skeleton, t), poseOf(skeleton, bone, Skeleton.joints(skeleton), t));

/** Calculates where the bones and joints of a skeleton are at the time `t`. */
export const posing = {
  solve(skeleton, t = App.state.time) {
    const joints = Skeleton.joints(skeleton);
    const skeletonWorld = Renderer.worldMatrix(skeleton, t);
    const pose: Record<string, Matrix> = {};
    const world: Record<string, Matrix> = {};
    for (const bone of BONES) {
      const own = turnOf(skeleton, bone, joints, t);
      const posed = bone.parent ? mulMat(pose[bone.parent]!, own) : own;
      pose[bone.id] = posed;
      world[bone.id] = mulMat(
        mulMat(skeletonWorld, posed),
        frameAlong(joints[bone.root]!, joints[bone.tip]!),
      );
    }
    return { SW: skeletonWorld, J: joints, pose, world };
  },

  boneWorld(skeleton, id, t = App.state.time) {
    const bone = BONE_BY_ID[id];
    if (!skeleton || !bone) return null;
    const joints = Skeleton.joints(skeleton);
    return mulMat(ownFrame(skeleton, bone, t), frameAlong(joints[bone.root]!, joints[bone.tip]!));
  },

  jointWorld({ SW, J: joints, pose }, joint) {
    const carrier = BONES.find(({ root }) => root === joint) ?? BONES.find(({ tip }) => tip === joint);
    return carrier ? at(mulMat(SW, pose[carrier.id]!), joints[joint]!) : null;
  },
} satisfies Partial<SkeletonApi>;
