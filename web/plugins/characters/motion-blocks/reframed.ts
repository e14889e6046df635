import type { Keyframe, Layer, Matrix, PropValue } from "../../../core/records";
import { Anim } from "../../../model/anim/api";
import type { Inheritance } from "../../../model/project/api";
import { Project, reframed } from "../../../model/project/api";
import { distanceThrough, PLACE } from "../../../model/project/standing";
import { type BlockRef, MotionBlocks, type StrengthTrack } from "../motion-blocks-api";

const TIME_TOLERANCE_S = 1e-6;

const tracksOf = (layer: Layer): StrengthTrack[] =>
  Project.allLayers().flatMap(({ mstr }) => (mstr?.tr ?? []).filter(({ l }) => l === layer.id));

const inBlock = (layer: Layer, prop: string, blk?: string): Keyframe[] =>
  Anim.sorted(layer, prop).filter(({ mb, md }) => (blk ? mb === blk : md !== undefined));

/**
 * Updates the stored value (`b`) that each property (`p`) has before its motion begins. The first keyframe of a
 * motion has this value.
 */
function updateRestValues(layer: Layer): void {
  for (const strengthTrack of tracksOf(layer)) {
    const [first] = inBlock(layer, strengthTrack.p ?? "", strengthTrack.blk);
    if (first && PLACE.some((prop) => prop === strengthTrack.p)) strengthTrack.b = Anim._copy(first.v);
  }
}

/** Converts the movements that motions add to the layer (`md`) to the coordinate system of its new parent. */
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

/** Returns the difference between a value and the value at rest, as it would be at full strength of the motion. */
function distanceFromRest(value: PropValue, rest: PropValue, strength: number): PropValue {
  const distances = [value].flat().map((one, i) => (one - [rest].flat()[i]!) / (strength || 1));
  return Array.isArray(value) ? distances : distances[0]!;
}

/**
 * Adds a property of the layer to those that change when the user makes the motion stronger or weaker. The layer
 * `owner` stores the list of these properties in `mstr`.
 */
function addStrengthTrack(layer: Layer, prop: string, { owner, blk }: BlockRef, { from, to }: Span): void {
  const keys = inBlock(layer, prop, blk.id);
  if (!keys.length) return;
  const tracks = owner.mstr?.tr ?? [];
  const known = tracks.find(({ l, p, blk: id }) => l === layer.id && p === prop && id === blk.id);
  const k = known?.k ?? tracks.find(({ blk: id }) => id === blk.id)?.k ?? 1;
  const b = Anim._copy(keys[0]!.v);
  for (const key of keys) key.md = distanceFromRest(key.v, b, k);
  if (known) {
    known.b = b;
    return;
  }
  const c = Project.compIdOf(layer) ?? undefined;
  const own = { c, l: layer.id, p: prop, b, t0: from, t1: to, k, blk: blk.id };
  owner.mstr = { ...owner.mstr, tr: [...tracks, own] };
}

/**
 * Assigns new keyframes of a layer to the motions of its parents, such as walking. The keyframes replace the movement
 * that the layer got from its parents, so they must change too if the user makes such a motion stronger.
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
 * Returns the value of a keyframe without the part that a motion has added. `md` is this part for a strength of 1.
 */
function restOf({ v, md }: Keyframe, strength: number): PropValue {
  const distances = [md ?? 0].flat();
  const rest = [v].flat().map((one, i) => one - (distances[i] ?? 0) * strength);
  return Array.isArray(v) ? rest : rest[0]!;
}

/**
 * Copies strength settings for keyframes that were copied from the layer `from`. If the user makes a motion stronger
 * or weaker, the keyframes of both layers change.
 */
function copyTracks(layer: Layer, { from, prop, own, keys }: Inheritance): void {
  for (const owner of Project.allLayers()) {
    // `tr` contains the strength settings, each for one property (`p`) of one layer (`l`). Settings for deleted
    // keyframes are left out.
    const tracks = (owner.mstr?.tr ?? []).filter(({ l, p }) => l !== layer.id || !p || layer.keys[p]?.length);
    const added = tracks.flatMap((track) => {
      const isSame = track.l === from.id && track.p === prop;
      const first = isSame && keys.find(({ mb, md }) => mb === track.blk && md !== undefined);
      return first ? [{ ...track, l: layer.id, p: own, b: restOf(first, track.k ?? 1) }] : [];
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
  run(layer, frame) {
    convertDistances(layer, frame);
    updateRestValues(layer);
  },
  tookOver: joinMotions,
});
