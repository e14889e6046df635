import { App } from "../../core/app";
import { distance, invMat, mulMat, type Pair } from "../../core/geometry";
import type { Keyframe, Layer, Matrix } from "../../core/records";
import { util } from "../../core/util";
import { Anim } from "../anim/api";
import { isDriven } from "../anim/driven";
import { interpolate, neededKeyframes } from "../anim/fewer";
import { isPiece, piecesOf } from "../pieces";
import { newId } from "../refs";
import { Tracks } from "../tracks/api";
import { frameSources, reframed } from "./api";
import { inheritedProps } from "./inherited";
import { inheritMoves } from "./inheriting";
import {
  applyCorrection,
  correctionBetween,
  isFlat,
  PLACE,
  type Place,
  type PlaceProp,
  placeThrough,
  ROUNDING,
  shownPlace,
} from "./standing";

/**
 * If a layer's position, scale or rotation is wrong by less than this, nobody can see the error. In pixels, percent
 * and degrees.
 */
const TOLERANCE: Record<PlaceProp, number> = { pos: 0.1, scale: 0.05, rotation: 0.05 };

/** The properties that move a layer and everything attached to it. */
export const MOVING_PROPS = [...PLACE, "anchor"];
const movingPropsOf = (layer: Layer): string[] => [...MOVING_PROPS, ...inheritedProps(layer)];

interface Sample {
  t: number;
  /**
   * `frame` is the transform of the parent or bone to which the layer was attached. `place` is where the layer was
   * visible, relative to that parent or bone.
   */
  frame: Matrix;
  place: Place;
}

/** A clip to which a layer is attached, and the properties of that clip that move the layer. */
interface Carrier {
  clip: Layer;
  props: readonly string[];
  isParent?: boolean;
}

/**
 * Returns all clips that may take the place of these layers at other times: the other parts of cut clips, and the
 * other clips of the same timeline rows. The layers themselves are included.
 */
const clipsOf = (layers: Iterable<Layer>): Layer[] => {
  const all = App.Renderer.curLayers();
  const clips = [...layers].flatMap((one) => [
    ...piecesOf(one, all),
    ...(one.row ? Tracks.clipsOf(one.row, all) : []),
  ]);
  return [...new Set(clips)];
};

/**
 * Returns the layer's parent, the parent's parent and so on, each with the properties that move the layer. Includes
 * clips that are parents only at other times, such as the other parts of a cut clip.
 */
function parentsOf(layer: Layer, t: number): Carrier[] {
  const { parentOf } = App.Renderer;
  const parents = new Set<Layer>();
  for (let at = parentOf(layer, t); at && at !== layer && !parents.has(at); at = parentOf(at, t))
    parents.add(at);
  return clipsOf(parents).map((clip) => ({ clip, props: movingPropsOf(clip), isParent: true }));
}

/**
 * Returns all clips that move this layer, such as its parents and the skeleton to whose bone it is attached. Each
 * clip comes with the names of its properties that move the layer.
 */
function carriersOf(layer: Layer, t: number): Carrier[] {
  const parents = parentsOf(layer, t);
  const parentClips = new Set(parents.map(({ clip }) => clip));
  // A layer can have a parent and be attached to a bone at the same time. The bone only moves the layer once it has
  // no parent. As this function is called before the parent is removed, include the bone's skeleton.
  const boneOwner = frameSources.first((source) => source.carrier(layer));
  const { carriersOf: carriersAbove } = App.Renderer;
  const all = [...carriersAbove(layer, t), ...(boneOwner ? [boneOwner, ...carriersAbove(boneOwner, t)] : [])];
  const others = clipsOf(all).filter((one) => !parentClips.has(one));
  const propsOf = ({ keys, expr = {} }: Layer) => [...MOVING_PROPS, ...Object.keys({ ...keys, ...expr })];
  return [...parents, ...others.map((clip) => ({ clip, props: propsOf(clip) }))];
}

const keysOf = (layer: Layer, props: readonly string[] = movingPropsOf(layer)): Keyframe[] =>
  [...new Set(props)].flatMap((prop) => layer.keys[prop] ?? []);

const isMoved = ({ clip, props }: Carrier): boolean =>
  props.some((prop) => (clip.keys[prop]?.length ?? 0) > 1) || isDriven(clip, props);

/**
 * Whether something other than the layer's own property values, such as an expression, changes where the layer is
 * shown.
 */
function isShownElsewhere(layer: Layer, t: number): boolean {
  const place = shownPlace(layer, t);
  return PLACE.some((prop) => correctionBetween(prop, [Anim.valueRaw(layer, prop, t)!].flat(), place[prop]));
}

/**
 * Returns the start and end of the time for which the layer's movement must be recorded. If other layers follow this
 * one, this includes the time of all layers, because its children may be visible longer than the layer itself.
 */
function spanOf(layer: Layer): [start: number, end: number] {
  const { layers } = App.project;
  const hasChildren = layers.some(({ parent }) => {
    const parentLayer = parent && App.getLayer(parent);
    return parentLayer && isPiece(parentLayer, layer);
  });
  const clips = hasChildren ? layers : [layer];
  // A layer that was shortened together with its composition may become as long as before.
  return [
    Math.min(...clips.map(({ start, uncut }) => Math.min(start, uncut?.start ?? start))),
    Math.max(...clips.map(({ start, dur, uncut }) => Math.max(start + dur, uncut?.end ?? 0))),
  ];
}

/**
 * Maximum number of frames for which movements are recorded in one edit. Each frame may need several keyframes, which
 * would make the edit slow and the project large.
 */
const MAX_RECORDED_FRAMES = 60_000;

/**
 * Returns for how many frames the movement of each layer may be recorded if this many layers are edited at once. The
 * limit keeps the edit fast.
 */
export const framesPerLayer = (layers: number): number =>
  Math.ceil(MAX_RECORDED_FRAMES / Math.max(1, layers));

/**
 * A layer's parent may be a cut clip. At each cut, the next part of the clip becomes the parent, and the layer may
 * jump. Returns the times of these cuts and of the frames before them. `carriers` contains the parents.
 */
function timesOfParentChanges(carriers: readonly Carrier[]): number[] {
  const clips = carriers.map(({ clip }) => clip);
  const takesOver = (clip: Layer, from: Layer) =>
    clip.start > from.start && (isPiece(clip, from) || (clip.row !== undefined && clip.row === from.row));
  const later = clips.filter((clip) => clips.some((one) => takesOver(clip, one)));
  return later.flatMap(({ start }) => [start - util.timeOfFrame(1), start]);
}

/**
 * Returns the times of the frames in which the layer may move because of its carriers (parents, bones or paths), and
 * the times of its own keyframes; empty if nothing moves it. If there are more than `maxFrames`, only every few
 * frames are returned. Frames with keyframes and the one at `now` are always included.
 */
function movingTimes(layer: Layer, carriers: readonly Carrier[], maxFrames: number, now: number): number[] {
  const driven = isDriven(layer, MOVING_PROPS) || carriers.some(({ clip, props }) => isDriven(clip, props));
  const keys = carriers.flatMap(({ clip, props }) => keysOf(clip, props));
  const parentChanges = timesOfParentChanges(carriers);
  if (!driven && !keys.length && !parentChanges.length) return [];
  const own = keysOf(layer);
  const times = [...[...keys, ...own].map(({ t }) => t), ...parentChanges].sort((a, b) => a - b);
  const [start, end] = spanOf(layer);
  // An expression or a sound (`driven`) may move the layer at any time. Otherwise, only the time from the first to
  // the last keyframe matters, as far as it lies within the layer's clip.
  const from = driven ? start : util.clamp(times[0]!, start, end);
  const to = driven ? end : util.clamp(times.at(-1)!, start, end);
  const isInside = (t: number) => t >= from && t <= to;
  const [first, last] = [util.frameOf(from), util.frameOf(to)];
  const step = Math.max(1, Math.ceil((last - first + 1) / maxFrames));
  const frames = new Set([...times, to, now].filter(isInside).map((t) => util.frameOf(t)));
  for (let frame = first; frame <= last; frame += step) frames.add(frame);
  const all = [...frames].map((frame) => util.timeOfFrame(frame));
  return [...new Set([...all, ...own.map(({ t }) => t).filter(isInside)])].sort((a, b) => a - b);
}

/**
 * Returns the times of the frames in which the layer moves, by itself or because of its parents, bones or paths. If
 * the layer moves in more than `maxFrames` frames, only every few frames are returned.
 */
export function movedTimes(layer: Layer, t: number, maxFrames: number): number[] {
  return movingTimes(
    layer,
    [{ clip: layer, props: movingPropsOf(layer) }, ...carriersOf(layer, t)],
    maxFrames,
    t,
  );
}

/**
 * After a layer got another parent, it may be shown in wrong places. `places` are the places where it is shown at the
 * `times`, and `goals` are the right places. Keyframes correct the errors: exactly at the time `exact`, nearly at all
 * other times.
 */
interface Course {
  times: readonly number[];
  places: readonly Place[];
  goals: readonly Place[];
  exact: number;
}

/**
 * Maximum number of values that are passed to `neededKeyframes` at once. This function takes disproportionately long
 * for long lists.
 */
const MAX_VALUES_AT_ONCE = 300;

/** Returns the indices of the values that need a keyframe. All others can be interpolated. */
export function indicesForKeyframes(
  times: readonly number[],
  values: readonly Pair[],
  tolerance: number,
): Set<number> {
  const found = new Set<number>();
  for (let from = 0; from < times.length; from += MAX_VALUES_AT_ONCE) {
    const part = [from, from + MAX_VALUES_AT_ONCE + 1] as const;
    for (const i of neededKeyframes(times.slice(...part), values.slice(...part), tolerance))
      found.add(from + i);
  }
  return found;
}

/**
 * Whether interpolating between the `kept` neighbours gives exactly the value at `i`, so that it needs no keyframe.
 */
function isInterpolated(
  kept: ReadonlySet<number>,
  i: number,
  times: readonly number[],
  values: readonly Pair[],
) {
  const before = times.findLastIndex((_, k) => k < i && kept.has(k));
  const after = times.findIndex((_, k) => k > i && kept.has(k));
  if (before < 0 || after < 0) return false;
  const u = (times[i]! - times[before]!) / (times[after]! - times[before]!);
  return distance(interpolate(values[before]!, values[after]!, u), values[i]!) <= ROUNDING;
}

/**
 * Adds keyframes, so that the property has the values `values` at the times `times`. Leaves out keyframes that aren't
 * needed, because interpolation gives almost the same value. At the time `exact`, the value is always exact. Returns
 * the new keyframes.
 */
function setFewKeyframes(
  layer: Layer,
  prop: PlaceProp,
  { times, exact }: Course,
  values: readonly Pair[],
): Keyframe[] {
  const valueAt = (i: number) => (prop === "rotation" ? values[i]![0] : values[i]!);
  const list = (layer.keys[prop] ??= []);
  const added: Keyframe[] = [];
  const isEmpty = !list.length;
  const now = times.indexOf(exact);
  if (isEmpty && values.every((value) => distance(value, values[0]!) <= TOLERANCE[prop])) {
    Object.assign(layer, { [prop]: valueAt(Math.max(0, now)) });
    return added;
  }
  const own = new Map(list.map((key) => [key.t, key]));
  const kept = indicesForKeyframes(times, values, TOLERANCE[prop]);
  for (const [i, t] of times.entries()) if (own.has(t)) kept.add(i);
  if (now >= 0 && !isInterpolated(kept, now, times, values)) kept.add(now);
  for (const [i, t] of times.entries()) {
    if (!kept.has(i)) continue;
    const before = own.get(t);
    const v = valueAt(i);
    const key: Keyframe = before ?? { id: newId("k"), t, v };
    key.v = v;
    Anim.setInterp(key, "linear");
    if (!before) added.push(key);
  }
  list.push(...added);
  Anim.sorted(layer, prop);
  if (isEmpty) Object.assign(layer, { [prop]: Anim._copy(list[0]!.v) });
  return added;
}

/**
 * `course` tells where the layer is shown at several times (`places`), and where it should be shown (`goals`). If
 * these differ, adds keyframes to the property. Returns the new keyframes.
 */
function addMissingKeyframes(layer: Layer, prop: PlaceProp, course: Course): Keyframe[] {
  let needsKeyframes = false;
  let before: number | undefined;
  const values = course.times.map((t, i): Pair => {
    const correction = correctionBetween(prop, course.places[i]![prop], course.goals[i]![prop]);
    const own = [Anim.valueRaw(layer, prop, t)!].flat();
    const [x, y = 0] = correction ? applyCorrection(prop, own, correction) : own;
    needsKeyframes ||= Math.hypot(x! - own[0]!, y - (own[1] ?? 0)) > TOLERANCE[prop];
    // Continue from the previous angle by adding full turns. Otherwise the layer would spin back whenever a parent
    // passes 360 degrees.
    const turns = prop === "rotation" ? 360 * Math.round(((before ?? x!) - x!) / 360) : 0;
    before = x! + turns;
    return [before, y];
  });
  return needsKeyframes ? setFewKeyframes(layer, prop, course, values) : [];
}

/**
 * Called after a layer has got another parent. Adds keyframes, so that the layer moves as recorded in `samples`.
 * Small errors are allowed, except at the time `exact`. `toNewParent` returns the transform from the composition's
 * coordinates to those of the new parent. Returns the new keyframes.
 */
function repeatMovement(
  layer: Layer,
  samples: readonly Sample[],
  exact: number,
  toNewParent: (t: number) => Matrix,
): Keyframe[] {
  const times = samples.map(({ t }) => t);
  const course: Course = {
    times,
    places: times.map((t) => shownPlace(layer, t)),
    goals: samples.map(({ t, frame, place }) => placeThrough(mulMat(toNewParent(t), frame), place)),
    exact: util.snapTime(exact),
  };
  return PLACE.flatMap((prop) => addMissingKeyframes(layer, prop, course));
}

/**
 * Records how a layer is moved by its parents and, with `whole`, by skeletons and paths. Call the returned function
 * after the layer was detached from them: it adds keyframes, so that the layer moves as before.
 */
export function recordMotion(
  layer: Layer,
  t: number,
  maxFrames: number,
  whole: boolean,
): (one: Layer) => void {
  const carriers = whole ? carriersOf(layer, t) : parentsOf(layer, t);
  const { parentMatrix } = App.Renderer;
  const times = movingTimes(layer, carriers, maxFrames, t);
  const carriedAt = (time: number) => (whole ? time : t);
  const samples = times.map(
    (time): Sample => ({
      t: time,
      frame: parentMatrix(layer, time, carriedAt(time)),
      place: shownPlace(layer, time),
    }),
  );
  const isApart = reframed.first((one) => one.keepsApart?.(carriers.map(({ clip }) => clip)));
  const canInherit =
    isApart && carriers.every(({ clip, isParent }) => isParent && !isDriven(clip, MOVING_PROPS));
  const inherit = canInherit ? inheritMoves(layer, t) : null;
  return (target) => {
    // If no former parent was animated, there is no movement to repeat. An expression or a sound may still move the
    // layer itself, and `repeatMovement` would wrongly add keyframes for this. So stop here.
    if (!carriers.some(isMoved) && times.some((time) => isShownElsewhere(target, time))) return;
    // The movements of the former parents can be stored in the layer's field `inherited`. A copy of the layer gets
    // normal keyframes instead.
    const isCopy = target !== layer;
    if (!isCopy) inherit?.();
    const toNewParent = (time: number) => {
      const frame = parentMatrix(target, time, carriedAt(time));
      return invMat(isFlat(frame) ? parentMatrix(target, t) : frame);
    };
    const added = repeatMovement(target, samples, t, toNewParent);
    const clips = carriers.map(({ clip }) => clip);
    if (added.length && !isCopy) reframed.each((entry) => entry.tookOver?.(target, clips, added));
  };
}

/**
 * Call this before the layers `others` become the layer's parents, and the returned function afterwards.
 *
 * If the layer has keyframes, the movement of the new parents would be added to its own. So the keyframes are changed
 * to keep the layer's movement as it was. A layer without keyframes follows its new parents, unless `still` is set.
 */
export function withoutParentsMovement(
  layer: Layer,
  others: readonly Layer[],
  t: number,
  { still = false } = {},
): () => void {
  const { parentMatrix } = App.Renderer;
  const futureParents = others.map((clip) => ({ clip, props: movingPropsOf(clip) }));
  const carriers = [...parentsOf(layer, t), ...futureParents];
  const keepsMoving = still || keysOf(layer).length > 0;
  const times = keepsMoving ? movingTimes(layer, carriers, framesPerLayer(others.length), t) : [];
  const samples = times.map(
    (time): Sample => ({ t: time, frame: parentMatrix(layer, time), place: shownPlace(layer, time) }),
  );
  return () => {
    const added = repeatMovement(layer, samples, t, (time) => invMat(parentMatrix(layer, time)));
    const clips = carriers.map(({ clip }) => clip);
    if (added.length) reframed.each((one) => one.tookOver?.(layer, clips, added));
  };
}
