import { invMat, mulMat, type Pair } from "../../../../core/geometry";
import type { Keyframe, Layer, Matrix } from "../../../../core/records";
import { util } from "../../../../core/util";
import { Renderer } from "../../../../engine/renderer/api";
import { Anim } from "../../../../model/anim/api";
import { framesPerLayer, indicesForKeyframes, movedTimes } from "../../../../model/project/parents-motion";
import { isFlat, type Place, placeThrough } from "../../../../model/project/standing";
import { newId } from "../../../../model/refs";
import type { GroupTransform, ShapeGroupEntry } from "../../../shapes/shape-layer-api";
import { GroupValues } from "./group-values";

type Field = keyof GroupTransform;

/**
 * Differences up to this value are invisible. The unit is pixels for positions, percent for scales and degrees for
 * rotations.
 */
const TOLERANCE = 0.05;
const FIELDS = ["posX", "posY", "scaleX", "scaleY", "rot"] as const satisfies Field[];

const placeOf = (values: GroupValues, t: number): Place => ({
  pos: [values.at("posX", t), values.at("posY", t)],
  scale: [values.at("scaleX", t), values.at("scaleY", t)],
  rotation: [values.at("rot", t)],
});

/** Returns all frame times between the first and the last of the given times, and these times themselves. */
function framesAmong(moments: readonly number[]): number[] {
  const [first, last] = [Math.min(...moments), Math.max(...moments)].map((t) => util.frameOf(t)) as Pair;
  const frames = Array.from({ length: last - first + 1 }, (_, i) => util.timeOfFrame(first + i));
  return [...new Set([...frames, ...moments])].sort((a, b) => a - b);
}

function keyField(values: GroupValues, field: Field, times: readonly number[], course: readonly number[]) {
  if (course.every((value, i) => Math.abs(value - values.at(field, times[i]!)) <= TOLERANCE)) return;
  const own = new Map(values.keys(field).map((key) => [key.t, key]));
  const prop = values.group.prop(field);
  if (course.every((value) => Math.abs(value - course[0]!) <= TOLERANCE)) {
    Anim.setStatic(values.layer, prop, course[0]!);
    values.layer.keys[prop] = [];
    return;
  }
  const kept = indicesForKeyframes(
    times,
    course.map((value): Pair => [value, 0]),
    TOLERANCE,
  );
  const keys = times.flatMap((t, i): Keyframe | [] => {
    const before = own.get(t);
    if (!kept.has(i) && !before) return [];
    const key = { ...(before ?? { id: newId("k"), t }), v: course[i]! };
    Anim.setInterp(key, "linear");
    return key;
  });
  values.layer.keys[prop] = keys;
}

/**
 * Writes keyframes that move a shape group by the matrix `matrixAt(t)` at each time `t`, in addition to its present
 * movement. `changeTimes` contains the times at which this matrix changes.
 */
function addMovement(
  values: GroupValues,
  changeTimes: readonly number[],
  matrixAt: (t: number) => Matrix,
): void {
  const keyTimes = FIELDS.flatMap((field) => values.keys(field).map((key) => key.t));
  const times = keyTimes.length ? framesAmong([...changeTimes, ...keyTimes]) : changeTimes;
  let turned: number | undefined;
  const places = times.map((time) => {
    const place = placeThrough(matrixAt(time), placeOf(values, time));
    // Angles continue beyond 360°, because the layer may turn several times.
    const angle = place.rotation[0]!;
    turned = angle + 360 * Math.round(((turned ?? angle) - angle) / 360);
    return { ...place, rotation: [turned] };
  });
  const courses = {
    posX: places.map(({ pos }) => pos[0]!),
    posY: places.map(({ pos }) => pos[1]!),
    scaleX: places.map(({ scale }) => scale[0]!),
    scaleY: places.map(({ scale }) => scale[1]!),
    rot: places.map(({ rotation }) => rotation[0]!),
  };
  for (const field of FIELDS) keyField(values, field, times, courses[field]);
}

/**
 * Returns the times at which the layer's movement changes, and a function for the layer's matrix at each time.
 * Returns null if the layer moves the skeleton, since both then move together.
 */
function movement(layer: Layer, skeleton: Layer, t: number) {
  if (Renderer.carriersOf(skeleton, t).includes(layer)) return null;
  const times = movedTimes(layer, t, framesPerLayer(FIELDS.length));
  const still = Renderer.worldMatrix(layer, t);
  const at = (time: number): Matrix => {
    const world = Renderer.worldMatrix(layer, time);
    return isFlat(world) ? still : world;
  };
  return times.length > 1 && !isFlat(still) ? { times, still, at } : null;
}

/**
 * Copies the movement of a layer to the keyframes of one of its shape groups. Needed when the group is attached to a
 * bone, because the group then no longer moves with its layer.
 */
export function addLayerMotion(layer: Layer, group: ShapeGroupEntry, skeleton: Layer, t: number): void {
  const moves = movement(layer, skeleton, t);
  if (!moves) return;
  const back = invMat(moves.still);
  addMovement(new GroupValues(layer, group), moves.times, (time) => mulMat(back, moves.at(time)));
}

/**
 * Called after a shape group was detached from a bone. The group moves with its layer again, so the layer's movement
 * is removed from the group's own keyframes. Otherwise it would happen twice.
 *
 * `before` is the matrix with which the bone moved the group within its layer. Returns false if the layer doesn't
 * move.
 */
export function removeLayerMotion(
  layer: Layer,
  group: ShapeGroupEntry,
  skeleton: Layer,
  before: Matrix,
  t: number,
): boolean {
  const moves = movement(layer, skeleton, t);
  if (!moves) return false;
  const there = mulMat(moves.still, before);
  addMovement(new GroupValues(layer, group), moves.times, (time) => mulMat(invMat(moves.at(time)), there));
  return true;
}
