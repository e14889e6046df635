import type { Pair } from "../../../../core/geometry";
import type { Layer } from "../../../../core/records";
import { util } from "../../../../core/util";
import {
  type BoneDef,
  type Joints,
  Skeleton,
  type SkeletonApi,
  type SkeletonData,
  type ViewId,
} from "../../skeleton-api";
import { BONE_BY_ID, BONES, tables } from "./tables";

export const dataOf = (skeleton: Layer): SkeletonData => skeleton.data as unknown as SkeletonData;

/** Whether the user draws this skeleton bone by bone. */
export const isCustom = (skeleton: Layer): boolean => Boolean(dataOf(skeleton).drawn);

/** Returns the same joint on the other side of the body. Joints in the middle are returned unchanged. */
const oppositeJoint = (joint: string): string => joint.replace(/[LR]$/, (side) => (side === "L" ? "R" : "L"));

/** Exchanges the positions of left and right joints. */
export const mirrored = (joints: Joints): Joints =>
  Object.fromEntries(
    Object.entries(joints).map(([joint]) => [joint, joints[oppositeJoint(joint)] ?? joints[joint]!]),
  );

/**
 * Joint positions of the preset skeletons, scaled to the sizes in use. They are cached because they are needed for
 * every bone in every frame.
 */
const scaledPresets = new Map<string, Joints>();

/**
 * Returns the joints of the preset skeleton for a view. `far`: the side of the body that is farther from the viewer.
 * The presets are drawn with the right side farther away, so for the left side ("L") they are mirrored.
 */
function presetOf({ far, k = 1 }: SkeletonData, view: ViewId): Joints {
  const known = Object.hasOwn(tables.PRESETS, view) ? view : "front";
  const isMirrored = known !== "front" && far === "L";
  const key = `${known}${isMirrored}${k}`;
  let joints = scaledPresets.get(key);
  if (!joints) {
    const preset = isMirrored ? mirrored(tables.PRESETS[known]) : tables.PRESETS[known];
    joints = Object.fromEntries(Object.entries(preset).map(([joint, [x, y]]) => [joint, [x * k, y * k]]));
    scaledPresets.set(key, joints);
  }
  return joints;
}

/** Returns the depth of a side of the body: 0 is far from the viewer, 1 the middle or unknown, 2 near. */
export function depthOf(skeleton: Layer, side: string | undefined): number {
  const { view, far = "R" } = dataOf(skeleton);
  if (view === "front" || !side || side === "C") return 1;
  return side === far ? 0 : 2;
}

/** Whether the bone lies on the side of the body that is farther from the viewer. */
export const isFar = (skeleton: Layer, bone: BoneDef): boolean => depthOf(skeleton, bone.side) === 0;

/** Returns the direct children of a bone, skipping bones that the skeleton doesn't use. */
export const kidsOf = (skeleton: Layer, bone: string): BoneDef[] =>
  Skeleton.onBones(skeleton).filter(({ id }) => Skeleton.effParent(skeleton, id) === bone);

/**
 * A joint belongs to two bones: it is the end of one and the beginning of the next. Returns the bone in whose
 * coordinate system the user edits the joint. `onBones` returns the bones that this skeleton uses, `BONES` are all
 * that exist.
 */
export function boneOwnerOfJoint(joint: string, skeleton: Layer): BoneDef | null {
  for (const bones of isCustom(skeleton) ? [Skeleton.onBones(skeleton), BONES] : [BONES]) {
    const owner = bones.find(({ root }) => root === joint) ?? bones.find(({ tip }) => tip === joint);
    if (owner) return owner;
  }
  return null;
}

export const figure = {
  /**
   * Returns the joints of a skeleton drawn by the user (`cj`), those edited in this view (`jv`), or those of the
   * preset.
   */
  joints(skeleton, view = dataOf(skeleton).view) {
    const data = dataOf(skeleton);
    if (data.drawn && data.cj) return data.cj;
    return data.jv?.[view] ?? presetOf(data, view);
  },

  allJointSets(skeleton) {
    if (isCustom(skeleton)) return { cj: util.clone(Skeleton.joints(skeleton)) };
    return Object.fromEntries(tables.VIEWS.map(({ id }) => [id, util.clone(Skeleton.joints(skeleton, id))]));
  },

  setJointRest(skeleton, joint, place) {
    const data = dataOf(skeleton);
    const joints: Joints = { ...util.clone(Skeleton.joints(skeleton)), [joint]: [...place] as Pair };
    if (data.drawn) data.cj = joints;
    else data.jv = { ...data.jv, [data.view]: joints };
  },

  isOn(skeleton, bone) {
    const { drawn } = dataOf(skeleton);
    return Boolean(BONE_BY_ID[bone] && (!drawn || drawn[bone]));
  },

  onBones: (skeleton) => BONES.filter(({ id }) => Skeleton.isOn(skeleton, id)),

  effParent(skeleton, bone) {
    let parent = BONE_BY_ID[bone]?.parent ?? null;
    while (parent && !Skeleton.isOn(skeleton, parent)) parent = BONE_BY_ID[parent]!.parent;
    return parent;
  },
} satisfies Partial<SkeletonApi>;
