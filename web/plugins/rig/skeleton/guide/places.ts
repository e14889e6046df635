/*
 * Works out where a skeleton's bones, joints and handles lie in the viewer and which of them is
 * under the pointer. `screenBones` solves the pose and carries both ends of a bone into viewer
 * pixels; `bonesAt` and `jointAt` measure against its result and pass over bones that are hidden
 * or locked. `restBox` stays in the skeleton's own coordinates until `boxHandles` turns it into
 * pixels. The methods of `places` reach each other through `Skeleton`, so they work only after
 * they have been merged into that object.
 */
import { App } from "../../../../core/app";
import {
  at,
  distance,
  distanceToLine,
  middle,
  minus,
  mulMat,
  type Pair,
  pairOf,
} from "../../../../core/geometry";
import type { ViewerApi } from "../../../../core/ports";
import type { Layer } from "../../../../core/records";
import { Renderer } from "../../../../engine/renderer/api";
import { type RestBox, Skeleton, type SkeletonApi } from "../../skeleton-api";
import { dataOf, depthOf, isFar } from "../figure/joints";
import { BONE_BY_ID, BONES } from "../figure/tables";

/**
 * Radius in pixels of the round handle that moves the whole skeleton. Its clickable area is 2
 * pixels wider, so a press up to 22 pixels from the centre counts.
 */
const MOVE_R = 20;
const MOVE_HIT_PX = MOVE_R + 2;
const BONE_HIT_PX = 7;
const JOINT_HIT_PX = { normal: 7, editing: 9 };
/** Distance in pixels between the skeleton's bounding box and its scaling handles. */
const BOX_OFFSET_PX = 14;
/**
 * Positions of the handles with which the user scales a skeleton. They lie on the edges of the skeleton's bounding
 * box: [0, 0] is its top left corner, [1, 1] the bottom right one.
 */
const BOX_H: readonly Pair[] = [
  [0, 0],
  [0.5, 0],
  [1, 0],
  [1, 0.5],
  [1, 1],
  [0.5, 1],
  [0, 1],
  [0, 0.5],
];

/** Whether the skeleton is visible at the playhead and can be edited in the viewer. */
export const isGuideVisible = (skeleton: Layer | null): skeleton is Layer =>
  Boolean(skeleton?.visible && Renderer.isActive(skeleton, App.state.time));

/**
 * A bone must be in use, and with `hideFar` it must not be on the far side either.
 */
export const isShown = (skeleton: Layer, bone: string): boolean =>
  Skeleton.isOn(skeleton, bone) && !(dataOf(skeleton).hideFar && isFar(skeleton, BONE_BY_ID[bone]!));

/**
 * Stricter than `isShown`: with `lockFar`, a far bone is still shown but can't be picked.
 */
export const isPickable = (skeleton: Layer, bone: string): boolean =>
  isShown(skeleton, bone) && !(dataOf(skeleton).lockFar && isFar(skeleton, BONE_BY_ID[bone]!));

export const stageOf = (viewer: ViewerApi, [x, y]: Pair): Pair => pairOf(viewer.compToScreen(x, y));

/** Widens a range to at least one unit around its centre. */
const atLeastOneUnit = (from: number, to: number): Pair =>
  to - from < 1 ? [(from + to - 1) / 2, (from + to + 1) / 2] : [from, to];

/**
 * Finds the bones, joints and handles of a skeleton that the user can drag. Positions and distances are pixels of the
 * viewer, so they don't depend on the zoom.
 */
export const places = {
  MOVE_R,

  // Each bone's joints pass through the bone's own matrix first and then through `SW`. The results
  // are `wa` and `wz` in the composition, and `a` and `z` in viewer pixels. `d` is the depth of
  // the bone's side; a greater value is nearer to the front.
  screenBones(skeleton, viewer) {
    const pose = Skeleton.solve(skeleton);
    const bones = BONES.map((bone) => {
      const frame = mulMat(pose.SW, pose.pose[bone.id]!);
      const [rootPlace, tipPlace] = [at(frame, pose.J[bone.root]!), at(frame, pose.J[bone.tip]!)];
      return {
        b: bone,
        a: stageOf(viewer, rootPlace),
        z: stageOf(viewer, tipPlace),
        wa: rootPlace,
        wz: tipPlace,
        d: depthOf(skeleton, bone.side),
      };
    });
    return { pose, bones };
  },

  // Returns every bone within reach, front ones first; distance only decides between bones of
  // equal depth. A bone at depth 2 that is 6 pixels away therefore comes before one at depth 1
  // that is 1 pixel away. The list is empty if nothing is hit.
  bonesAt(skeleton, viewer, x, y, reach = BONE_HIT_PX) {
    return Skeleton.screenBones(skeleton, viewer)
      .bones.filter(({ b: bone }) => isPickable(skeleton, bone.id))
      .map(({ b: bone, a: rootPoint, z: tipPoint, d: depth }) => ({
        id: bone.id,
        d: depth,
        far: distanceToLine([x, y], rootPoint, tipPoint),
      }))
      .filter(({ far }) => far <= reach)
      .sort((one, other) => other.d - one.d || one.far - other.far)
      .map(({ id }) => id);
  },

  // The search starts with `reach` as the distance to beat, so a joint exactly that far away isn't
  // found, and the first of two equally near joints wins. At 8 pixels a joint is hit while joints
  // are being edited (reach 9) but not otherwise (reach 7). A joint shared by several bones can be
  // found if at least one of them is pickable.
  jointAt(skeleton, viewer, x, y, reach = Skeleton.editJoints ? JOINT_HIT_PX.editing : JOINT_HIT_PX.normal) {
    let [best, nearest]: [string | null, number] = [null, reach];
    for (const { b: bone, a: rootPoint, z: tipPoint } of Skeleton.screenBones(skeleton, viewer).bones) {
      if (!isPickable(skeleton, bone.id)) continue;
      for (const [joint, place] of [[bone.root, rootPoint] as const, [bone.tip, tipPoint] as const]) {
        const pixels = distance(place, [x, y]);
        if (pixels < nearest) [best, nearest] = [joint, pixels];
      }
    }
    return best;
  },

  moveHandle(skeleton, viewer) {
    const offered =
      skeleton === Skeleton.activeSkel() &&
      !Skeleton.drawMode &&
      !skeleton.locked &&
      isGuideVisible(skeleton);
    const root = offered ? Skeleton.rootWorld(skeleton) : null;
    if (!root) return null;
    const [x, y] = stageOf(viewer, root);
    return { x, y, r: MOVE_R };
  },

  handleHit(skeleton, viewer, x, y) {
    const handle = Skeleton.moveHandle(skeleton, viewer);
    return Boolean(handle && Math.hypot(handle.x - x, handle.y - y) <= MOVE_HIT_PX);
  },

  // Without bones in use there is no box: the minimum and maximum of no values would be infinite.
  restBox(skeleton) {
    const joints = Skeleton.joints(skeleton);
    const used = Skeleton.onBones(skeleton).flatMap(({ root, tip }) => [joints[root]!, joints[tip]!]);
    if (!used.length) return null;
    const span = (axis: 0 | 1) => {
      const values = used.map((place) => place[axis]);
      // Keeps the box from having no width or height. If all joints lie at x = 10, the range
      // becomes 9.5 to 10.5.
      return atLeastOneUnit(Math.min(...values), Math.max(...values));
    };
    const [[x0, x1], [y0, y1]] = [span(0), span(1)];
    return { x0, y0, x1, y1 };
  },

  // `c` holds the box corners clockwise from the top left of the unscaled box, and `h` the
  // handles, which lie outside the box. Each handle keeps its `u` and `w`, so `pointOf` can find
  // the point of the box to which it belongs.
  boxHandles(skeleton, viewer) {
    const box = Skeleton.restBox(skeleton);
    if (!box) return null;
    const world = Renderer.worldMatrix(skeleton, App.state.time);
    const on = (u: number, w: number) => stageOf(viewer, at(world, pointOf(box, u, w)));
    const c = [on(0, 0), on(1, 0), on(1, 1), on(0, 1)];
    const center = middle(c[0]!, c[2]!);
    const h = BOX_H.map(([u, w], i) => {
      const place = on(u, w);
      const [dx, dy] = minus(place, center);
      // Moves the handle away from the centre by a fixed number of pixels. A handle 100 pixels to
      // the right gets the factor 0.14 and ends up at 114. The `|| 1` prevents a division by zero
      // if the handle lies on the centre.
      const further = BOX_OFFSET_PX / (Math.hypot(dx, dy) || 1);
      return { i, u, w, x: place[0] + dx * further, y: place[1] + dy * further };
    });
    return { box, c, h };
  },
} satisfies Partial<SkeletonApi>;

/**
 * Turns fractions of the box into coordinates: with x from 10 to 30, `u` = 0.5 gives 20.
 */
export const pointOf = ({ x0, y0, x1, y1 }: RestBox, u: number, w: number): Pair => [
  x0 + u * (x1 - x0),
  y0 + w * (y1 - y0),
];
