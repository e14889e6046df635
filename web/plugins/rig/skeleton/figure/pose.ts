import { App } from "../../../../core/app";
import { at, frameAlong, mulMat, turnAbout } from "../../../../core/geometry";
import type { Layer, Matrix } from "../../../../core/records";
import { Renderer } from "../../../../engine/renderer/api";
import { Anim } from "../../../../model/anim/api";
import { type BoneDef, type Joints, Skeleton, type SkeletonApi } from "../../skeleton-api";
import { BONES, BY } from "./tables";

/** Returns the name of the property that rotates a bone. */
export const propOf = (bone: string): string => `bone:${bone}`;

function rotOf(s: Layer, bone: string, t: number): number {
  const value = Skeleton.isOn(s, bone) ? Number(Anim.value(s, propOf(bone), t)) : 0;
  return Number.isFinite(value) ? value : 0;
}

const turnOf = (s: Layer, { id, root }: BoneDef, J: Joints, t: number): Matrix =>
  turnAbout(J[root]!, rotOf(s, id, t));

/** Returns the matrix that moves the bone from its position at rest to its position at the time `t`. */
function poseOf(s: Layer, bone: BoneDef, J: Joints, t: number): Matrix {
  const own = turnOf(s, bone, J, t);
  const parent = bone.parent && BY[bone.parent];
  return parent ? mulMat(poseOf(s, parent, J, t), own) : own;
}

/** Returns the matrix to which the bone's own rotation is added: that of its parent bone, or of the layer. */
export function parentFrame(s: Layer, bone: BoneDef, t: number): Matrix {
  const world = Renderer.worldMatrix(s, t);
  const parent = bone.parent && BY[bone.parent];
  return parent ? mulMat(world, poseOf(s, parent, Skeleton.joints(s), t)) : world;
}

/** Returns the matrix from the bone's position at rest to the composition. */
export const ownFrame = (s: Layer, bone: BoneDef, t: number): Matrix =>
  mulMat(Renderer.worldMatrix(s, t), poseOf(s, bone, Skeleton.joints(s), t));

/** Calculates the positions of bones and joints at a time. */
export const posing = {
  solve(s, t = App.state.time) {
    const J = Skeleton.joints(s);
    const SW = Renderer.worldMatrix(s, t);
    const pose: Record<string, Matrix> = {};
    const world: Record<string, Matrix> = {};
    for (const bone of BONES) {
      const own = turnOf(s, bone, J, t);
      const posed = bone.parent ? mulMat(pose[bone.parent]!, own) : own;
      pose[bone.id] = posed;
      world[bone.id] = mulMat(mulMat(SW, posed), frameAlong(J[bone.root]!, J[bone.tip]!));
    }
    return { SW, J, pose, world };
  },

  boneWorld(s, id, t = App.state.time) {
    const bone = BY[id];
    if (!s || !bone) return null;
    const J = Skeleton.joints(s);
    return mulMat(ownFrame(s, bone, t), frameAlong(J[bone.root]!, J[bone.tip]!));
  },

  jointWorld({ SW, J, pose }, joint) {
    const carrier = BONES.find(({ root }) => root === joint) ?? BONES.find(({ tip }) => tip === joint);
    return carrier ? at(mulMat(SW, pose[carrier.id]!), J[joint]!) : null;
  },
} satisfies Partial<SkeletonApi>;
