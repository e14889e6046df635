import type { Keyframe, Layer, Matrix, PropValue } from "../../../core/records";
import { Anim } from "../../../model/anim/api";
import type { Inheritance } from "../../../model/project/api";
import { Project, reframed } from "../../../model/project/api";
import { distanceThrough, PLACE } from "../../../model/project/standing";
import { type BlockRef, MotionBlocks, type StrengthTrack } from "../motion-blocks-api";

const TIME_TOLERANCE_S = 1e-6;

const tracksOf = (layer: Layer): StrengthTrack[] =>
  Project.allLayers().flatMap(({ mstr }) => (mstr?.tr ?? []).filter(({ l }) => l === layer.id));

const inBlock = (layer: Layer, prop: string, motionId?: string): Keyframe[] =>
  Anim.sorted(layer, prop).filter(({ mb, md }) => (motionId ? mb === motionId : md !== undefined));

/**
 * Called after a layer was moved. Each `StrengthTrack` describes a property that a motion, such as walking, animates.
 * Its field `b` is the property's value without the motion. Updates `b` from the motion's first keyframe, which
 * always has this value.
 */
function updateRestValues(layer: Layer): void {
  for (const track of tracksOf(layer)) {
    const [first] = inBlock(layer, track.p ?? "", track.blk);
    if (first && PLACE.some((prop) => prop === track.p)) track.b = Anim._copy(first.v);
  }
}

/**
 * `md` is the distance by which a motion, such as walking, moves the layer at a keyframe. The layer has got a new
 * parent, so the distances are converted to the parent's coordinate system.
 */
function convertDistances({ keys }: Layer, frame: Matrix): void {
  for (const prop of PLACE)
    for (const key of keys[prop] ?? [])
      if (key.md !== undefined) key.md = distanceThrough(frame, prop, key.md);
}

interface Span {
  from: number;
  to: number;
  /**
   * A keyframe whose offset from the start of the motion is known. The offsets of new keyframes are calculated from
   * this one.
   */
  timed?: Keyframe;
}

/**
 * Returns the time span of every motion, such as walking, that has keyframes on these layers. `mb` is the id of a
 * keyframe's motion.
 */
function motionsOf(layers: readonly Layer[]): Map<string, Span> {
  const spans = new Map<string, Span>();
  for (const key of layers.flatMap(({ keys }) => PLACE.flatMap((prop) => keys[prop] ?? []))) {
    if (!key.mb) continue;
    const { from, to, timed } = spans.get(key.mb) ?? { from: key.t, to: key.t };
    spans.set(key.mb, {
      from: Math.min(from, key.t),
      to: Math.max(to, key.t),
      timed: key.mo === undefined ? timed : key,
    });
  }
  return spans;
}

/**
 * Returns the difference between a property's value in a motion, such as walking, and its value without the motion
 * (`rest`). `strength` is the motion's present strength as a factor. The difference is converted to a strength of 1.
 */
function distanceFromRest(value: PropValue, rest: PropValue, strength: number): PropValue {
  const distances = [value].flat().map((one, i) => (one - [rest].flat()[i]!) / (strength || 1));
  return Array.isArray(value) ? distances : distances[0]!;
}

/**
 * Lets the property `prop` of the layer change when the user makes a motion stronger or weaker. For this, adds a
 * `StrengthTrack` to the layer that stores the motion (`owner.mstr.tr`).
 *
 * Each keyframe also stores in `md` how much the motion changes the property.
 */
function addStrengthTrack(
  layer: Layer,
  prop: string,
  { owner, blk: motion }: BlockRef,
  { from, to }: Span,
): void {
  const keys = inBlock(layer, prop, motion.id);
  if (!keys.length) return;
  const tracks = owner.mstr?.tr ?? [];
  const known = tracks.find(({ l, p, blk: id }) => l === layer.id && p === prop && id === motion.id);
  const strength = known?.k ?? tracks.find(({ blk: id }) => id === motion.id)?.k ?? 1;
  const valueAtRest = Anim._copy(keys[0]!.v);
  for (const key of keys) key.md = distanceFromRest(key.v, valueAtRest, strength);
  if (known) {
    known.b = valueAtRest;
    return;
  }
  const compId = Project.compIdOf(layer) ?? undefined;
  const own = {
    c: compId,
    l: layer.id,
    p: prop,
    b: valueAtRest,
    t0: from,
    t1: to,
    k: strength,
    blk: motion.id,
  };
  owner.mstr = { ...owner.mstr, tr: [...tracks, own] };
}

/**
 * Call this when a layer was detached from its parents, and new keyframes (`added`) replace the movement of the
 * parents. If a motion, such as walking, has moved the parents, this function adds the keyframes to the motion. They
 * then change too when the user makes the motion stronger.
 *
 * `mb` is the id of a keyframe's motion.
 */
function joinMotions(layer: Layer, parents: readonly Layer[], added: readonly Keyframe[]): void {
  for (const [id, span] of motionsOf([...parents, layer])) {
    const found = MotionBlocks.find(id);
    if (!found) continue;
    const { from, to, timed } = span;
    for (const key of added) {
      if (key.mb || key.t < from - TIME_TOLERANCE_S || key.t > to + TIME_TOLERANCE_S) continue;
      key.mb = id;
      if (timed) key.mo = timed.mo! + (key.t - timed.t) * (found.blk.s || 1);
    }
    for (const prop of PLACE) addStrengthTrack(layer, prop, found, span);
  }
}

/**
 * Returns the value that a keyframe would have without the motion to which it belongs. `md` is what the motion adds to
 * the value at a strength of 1.
 */
function valueWithoutMotion({ v, md }: Keyframe, strength: number): PropValue {
  const distances = [md ?? 0].flat();
  const rest = [v].flat().map((one, i) => one - (distances[i] ?? 0) * strength);
  return Array.isArray(v) ? rest : rest[0]!;
}

/**
 * Called after keyframes were copied from the layer `from` to `layer`. If they belong to a motion, such as walking,
 * the copies must change too when the user makes the motion stronger or weaker. For this, adds them to the motion's
 * list of animated properties (`mstr.tr`).
 */
function copyTracks(layer: Layer, { from, prop, own: newProp, keys }: Inheritance): void {
  for (const owner of Project.allLayers()) {
    // An entry of `mstr.tr` tells that the motion `blk` animates the property `p` of the layer `l`. Entries of `layer`
    // are removed if their keyframes no longer exist. The entry of the layer `from` is copied if the copied keyframes
    // belong to the same motion: their field `mb` contains the motion's id.
    const tracks = (owner.mstr?.tr ?? []).filter(({ l, p }) => l !== layer.id || !p || layer.keys[p]?.length);
    const added = tracks.flatMap((track) => {
      const isSame = track.l === from.id && track.p === prop;
      const first = isSame && keys.find(({ mb, md }) => mb === track.blk && md !== undefined);
      return first ? [{ ...track, l: layer.id, p: newProp, b: valueWithoutMotion(first, track.k ?? 1) }] : [];
    });
    if (added.length) owner.mstr = { ...owner.mstr, tr: [...tracks, ...added] };
  }
}

reframed.add({
  id: "motion-blocks",
  keepsApart: (parents) =>
    parents.some(({ keys }) => Object.values(keys).some((list) => list.some(({ mb }) => mb))),
  gotKeys(layer, all) {
    for (const one of all) copyTracks(layer, one);
  },
  grew(keys, factors) {
    for (const key of keys) {
      if (Array.isArray(key.md)) key.md = key.md.map((one, i) => one * factors[i]!);
      else if (key.md !== undefined) key.md *= factors[0]!;
    }
  },
  run(layer, frame) {
    convertDistances(layer, frame);
    updateRestValues(layer);
  },
  tookOver: joinMotions,
});
