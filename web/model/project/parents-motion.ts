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

/** Pixels, hundredths and degrees that nobody sees. */
const TOLERANCE: Record<PlaceProp, number> = { pos: 0.1, scale: 0.05, rotation: 0.05 };

/** The properties by which a layer moves, and all that hangs on it. */
export const MOVERS = [...PLACE, "anchor"];
const moversOf = (layer: Layer): string[] => [...MOVERS, ...inheritedProps(layer)];

interface Sample {
  t: number;
  /** What the layer hung on, and where it was shown in there. */
  frame: Matrix;
  place: Place;
}

/** A clip that a layer hangs on, and the properties by which that one moves it. */
interface Carrier {
  clip: Layer;
  props: readonly string[];
  isParent?: boolean;
}

/** With all that they were cut from, and what else stands on their rows. */
const clipsOf = (layers: Iterable<Layer>): Layer[] => {
  const all = App.Renderer.curLayers();
  const clips = [...layers].flatMap((one) => [
    ...piecesOf(one, all),
    ...(one.row ? Tracks.clipsOf(one.row, all) : []),
  ]);
  return [...new Set(clips)];
};

/** The parents that the layer hangs on, at whatever time. */
function parentsOf(layer: Layer, t: number): Carrier[] {
  const { parentOf } = App.Renderer;
  const parents = new Set<Layer>();
  for (let at = parentOf(layer, t); at && at !== layer && !parents.has(at); at = parentOf(at, t))
    parents.add(at);
  return clipsOf(parents).map((clip) => ({ clip, props: moversOf(clip), isParent: true }));
}

/** The same with skeletons and the like. Whatever is keyed there, such as the turns of bones, moves the layer. */
function carriersOf(layer: Layer, t: number): Carrier[] {
  const parents = parentsOf(layer, t);
  const known = new Set(parents.map(({ clip }) => clip));
  // A parent goes before a bone, which carries the layer again once that has lost its parent.
  const next = frameSources.first((source) => source.carrier(layer));
  const { carriersOf: above } = App.Renderer;
  const all = [...above(layer, t), ...(next ? [next, ...above(next, t)] : [])];
  const others = clipsOf(all).filter((one) => !known.has(one));
  const propsOf = ({ keys, expr = {} }: Layer) => [...MOVERS, ...Object.keys({ ...keys, ...expr })];
  return [...parents, ...others.map((clip) => ({ clip, props: propsOf(clip) }))];
}

const keysOf = (layer: Layer, props: readonly string[] = moversOf(layer)): Keyframe[] =>
  [...new Set(props)].flatMap((prop) => layer.keys[prop] ?? []);

const isMoved = ({ clip, props }: Carrier): boolean =>
  props.some((prop) => (clip.keys[prop]?.length ?? 0) > 1) || isDriven(clip, props);

/** Something else than its own values decides where the layer is shown. */
function isShownElsewhere(layer: Layer, t: number): boolean {
  const place = shownPlace(layer, t);
  return PLACE.some((prop) => correctionBetween(prop, [Anim.valueRaw(layer, prop, t)!].flat(), place[prop]));
}

/** While the clip is on; longer where others hang on it, which may go on without it. */
function spanOf(layer: Layer): [start: number, end: number] {
  const { layers } = App.project;
  const isCarrier = layers.some(({ parent }) => {
    const named = parent && App.getLayer(parent);
    return named && isPiece(named, layer);
  });
  const clips = isCarrier ? layers : [layer];
  return [
    Math.min(...clips.map(({ start }) => start)),
    Math.max(...clips.map(({ start, dur }) => start + dur)),
  ];
}

/** More would make the edit slow and the project heavy: each may need a keyframe for each property. */
const MOST_MOMENTS = 60_000;

/** How many moments of its movements each of so many layers may keep in one edit. */
export const shareOf = (layers: number): number => Math.ceil(MOST_MOMENTS / Math.max(1, layers));

/** The frames around each moment at which one clip takes over from another that plays the same part, but elsewhere. */
function turnsOf(carriers: readonly Carrier[]): number[] {
  const clips = carriers.map(({ clip }) => clip);
  const takesOver = (clip: Layer, from: Layer) =>
    clip.start > from.start && (isPiece(clip, from) || (clip.row !== undefined && clip.row === from.row));
  const later = clips.filter((clip) => clips.some((one) => takesOver(clip, one)));
  return later.flatMap(({ start }) => [start - util.timeOfFrame(1), start]);
}

/**
 * The frames of the clip, and its own keyframes, in which what it hangs on may move it; none where nothing does. Of a
 * clip with more than `most` every few frames, those with keyframes and the one at `now`.
 */
function movingTimes(layer: Layer, carriers: readonly Carrier[], most: number, now: number): number[] {
  const driven = isDriven(layer, MOVERS) || carriers.some(({ clip, props }) => isDriven(clip, props));
  const keys = carriers.flatMap(({ clip, props }) => keysOf(clip, props));
  const turns = turnsOf(carriers);
  if (!driven && !keys.length && !turns.length) return [];
  const own = keysOf(layer);
  const times = [...[...keys, ...own].map(({ t }) => t), ...turns].sort((a, b) => a - b);
  const [start, end] = spanOf(layer);
  // All may have come to rest before a later piece of a clip, or begin behind an earlier one.
  const from = driven ? start : util.clamp(times[0]!, start, end);
  const to = driven ? end : util.clamp(times.at(-1)!, start, end);
  const isInside = (t: number) => t >= from && t <= to;
  const [first, last] = [util.frameOf(from), util.frameOf(to)];
  const step = Math.max(1, Math.ceil((last - first + 1) / most));
  const frames = new Set([...times, to, now].filter(isInside).map((t) => util.frameOf(t)));
  for (let frame = first; frame <= last; frame += step) frames.add(frame);
  const all = [...frames].map((frame) => util.timeOfFrame(frame));
  return [...new Set([...all, ...own.map(({ t }) => t).filter(isInside)])].sort((a, b) => a - b);
}

/** The frames in which the layer moves, by itself or with what it hangs on: `most` of them, and the one at `t`. */
export function movedTimes(layer: Layer, t: number, most: number): number[] {
  return movingTimes(layer, [{ clip: layer, props: moversOf(layer) }, ...carriersOf(layer, t)], most, t);
}

/** Where the layer is shown at which times, and where it should be; at `exact` to the last digit. */
interface Course {
  times: readonly number[];
  places: readonly Place[];
  goals: readonly Place[];
  exact: number;
}

/** To thin out many times as many values at once would take many times longer than that. */
const AT_ONCE = 300;

/** Which of the values need a keyframe; the others lie between these. */
export function needed(times: readonly number[], values: readonly Pair[], tolerance: number): Set<number> {
  const found = new Set<number>();
  for (let from = 0; from < times.length; from += AT_ONCE) {
    const part = [from, from + AT_ONCE + 1] as const;
    for (const i of neededKeyframes(times.slice(...part), values.slice(...part), tolerance))
      found.add(from + i);
  }
  return found;
}

/** Whether the value at `i` needs no keyframe, not even to be exact: it lies right between those that get one. */
function isBetween(kept: ReadonlySet<number>, i: number, times: readonly number[], values: readonly Pair[]) {
  const a = times.findLastIndex((_, k) => k < i && kept.has(k));
  const b = times.findIndex((_, k) => k > i && kept.has(k));
  if (a < 0 || b < 0) return false;
  const u = (times[i]! - times[a]!) / (times[b]! - times[a]!);
  return distance(interpolate(values[a]!, values[b]!, u), values[i]!) <= ROUNDING;
}

/** The property's values as keyframes, as few as do. Those that are there stay where they are; answers the new ones. */
function keyAll(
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
  const kept = needed(times, values, TOLERANCE[prop]);
  for (const [i, t] of times.entries()) if (own.has(t)) kept.add(i);
  if (now >= 0 && !isBetween(kept, now, times, values)) kept.add(now);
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

/** Keys what is missing of the course. */
function makeUpFor(layer: Layer, prop: PlaceProp, course: Course): Keyframe[] {
  let isOff = false;
  let before: number | undefined;
  const values = course.times.map((t, i): Pair => {
    const by = correctionBetween(prop, course.places[i]![prop], course.goals[i]![prop]);
    const own = [Anim.valueRaw(layer, prop, t)!].flat();
    const [x, y = 0] = by ? applyCorrection(prop, own, by) : own;
    isOff ||= Math.hypot(x! - own[0]!, y - (own[1] ?? 0)) > TOLERANCE[prop];
    // Turns add up, as a parent may have turned several times.
    const turns = prop === "rotation" ? 360 * Math.round(((before ?? x!) - x!) / 360) : 0;
    before = x! + turns;
    return [before, y];
  });
  return isOff ? keyAll(layer, prop, course, values) : [];
}

/** Keys what is missing of the layer's former movements; `toNow` leads to what it hangs on now. Answers the new keys. */
function restore(
  layer: Layer,
  samples: readonly Sample[],
  exact: number,
  toNow: (t: number) => Matrix,
): Keyframe[] {
  const times = samples.map(({ t }) => t);
  const course: Course = {
    times,
    places: times.map((t) => shownPlace(layer, t)),
    goals: samples.map(({ t, frame, place }) => placeThrough(mulMat(toNow(t), frame), place)),
    exact: util.snapTime(exact),
  };
  return PLACE.flatMap((prop) => makeUpFor(layer, prop, course));
}

/**
 * Notes how its parents move the layer. Once it hangs elsewhere, the answer gives it keyframes that do the same, seen
 * from there: a hand still goes along with its arm. What carries the parents doesn't count, as another bone moves the
 * layer in its own way, unless the `whole` movement has to stay.
 */
export function motionOf(layer: Layer, t: number, most: number, whole: boolean): (one: Layer) => void {
  const carriers = whole ? carriersOf(layer, t) : parentsOf(layer, t);
  const { parentMatrix } = App.Renderer;
  const times = movingTimes(layer, carriers, most, t);
  const carriedAt = (time: number) => (whole ? time : t);
  const samples = times.map(
    (time): Sample => ({
      t: time,
      frame: parentMatrix(layer, time, carriedAt(time)),
      place: shownPlace(layer, time),
    }),
  );
  const isApart = reframed.first((one) => one.keepsApart?.(carriers.map(({ clip }) => clip)));
  const canInherit = isApart && carriers.every(({ clip, isParent }) => isParent && !isDriven(clip, MOVERS));
  const inherit = canInherit ? inheritMoves(layer, t) : null;
  return (one) => {
    // An expression or a sound goes on by itself; a target for which a limb reached may be out of reach now.
    if (!carriers.some(isMoved) && times.some((time) => isShownElsewhere(one, time))) return;
    // A copy elsewhere is no part of the motions that moved its source.
    const isCopy = one !== layer;
    if (!isCopy) inherit?.();
    const toNow = (time: number) => {
      const frame = parentMatrix(one, time, carriedAt(time));
      return invMat(isFlat(frame) ? parentMatrix(one, t) : frame);
    };
    const added = restore(one, samples, t, toNow);
    const clips = carriers.map(({ clip }) => clip);
    if (added.length && !isCopy) reframed.each((entry) => entry.tookOver?.(one, clips, added));
  };
}

/**
 * For layers that were moved side by side and are about to carry each other: they would move twice. The answer takes
 * from this one what its parents do by then. A layer that stood still goes along with them, or stands on with `still`.
 */
export function besideOthers(
  layer: Layer,
  others: readonly Layer[],
  t: number,
  { still = false } = {},
): () => void {
  const { parentMatrix } = App.Renderer;
  const beside = others.map((clip) => ({ clip, props: moversOf(clip) }));
  const carriers = [...parentsOf(layer, t), ...beside];
  const counts = still || keysOf(layer).length > 0;
  const times = counts ? movingTimes(layer, carriers, shareOf(others.length), t) : [];
  const samples = times.map(
    (time): Sample => ({ t: time, frame: parentMatrix(layer, time), place: shownPlace(layer, time) }),
  );
  return () => {
    const added = restore(layer, samples, t, (time) => invMat(parentMatrix(layer, time)));
    const clips = carriers.map(({ clip }) => clip);
    if (added.length) reframed.each((one) => one.tookOver?.(layer, clips, added));
  };
}
