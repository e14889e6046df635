import type { Keyframe, Layer, Matrix, PropValue } from "../../../core/records";
import { Anim } from "../../../model/anim/api";
import type { Inheritance } from "../../../model/project/api";
import { Project, reframed } from "../../../model/project/api";
import { distanceThrough, PLACE } from "../../../model/project/standing";
import { type BlockRef, MotionBlocks, type StrengthTrack } from "../motion-blocks-api";

const TOUCHING = 1e-6;

const tracksOf = (layer: Layer): StrengthTrack[] =>
  Project.allLayers().flatMap(({ mstr }) => (mstr?.tr ?? []).filter(({ l }) => l === layer.id));

const inBlock = (layer: Layer, prop: string, blk?: string): Keyframe[] =>
  Anim.sorted(layer, prop).filter(({ mb, md }) => (blk ? mb === blk : md !== undefined));

/** A motion begins at rest. */
function findRest(layer: Layer): void {
  for (const track of tracksOf(layer)) {
    const [first] = inBlock(layer, track.p ?? "", track.blk);
    if (first && PLACE.some((prop) => prop === track.p)) track.b = Anim._copy(first.v);
  }
}

/** Distances from rest count from what the layer hangs on. */
function turnDistances({ keys }: Layer, frame: Matrix): void {
  for (const prop of PLACE)
    for (const key of keys[prop] ?? [])
      if (key.md !== undefined) key.md = distanceThrough(frame, prop, key.md);
}

interface Span {
  from: number;
  to: number;
  /** Tells when in the motion its keyframes take their turn. */
  timed?: Keyframe;
}

/** The motions whose keyframes move these layers. */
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

/** The distance from rest at full strength. */
function away(value: PropValue, rest: PropValue, strength: number): PropValue {
  const by = [value].flat().map((one, i) => (one - [rest].flat()[i]!) / (strength || 1));
  return Array.isArray(value) ? by : by[0]!;
}

/** The strength of the motion now also counts for this property. */
function track(layer: Layer, prop: string, { owner, blk }: BlockRef, { from, to }: Span): void {
  const keys = inBlock(layer, prop, blk.id);
  if (!keys.length) return;
  const tracks = owner.mstr?.tr ?? [];
  const known = tracks.find(({ l, p, blk: id }) => l === layer.id && p === prop && id === blk.id);
  const k = known?.k ?? tracks.find(({ blk: id }) => id === blk.id)?.k ?? 1;
  const b = Anim._copy(keys[0]!.v);
  for (const key of keys) key.md = away(key.v, b, k);
  if (known) {
    known.b = b;
    return;
  }
  const c = Project.compIdOf(layer) ?? undefined;
  const own = { c, l: layer.id, p: prop, b, t0: from, t1: to, k, blk: blk.id };
  owner.mstr = { ...owner.mstr, tr: [...tracks, own] };
}

/** What a parent's motion did with the layer is part of that motion: it is moved, slowed and deleted with it. */
function joinMotions(layer: Layer, parents: readonly Layer[], added: readonly Keyframe[]): void {
  for (const [id, span] of motionsOf([...parents, layer])) {
    const found = MotionBlocks.find(id);
    if (!found) continue;
    const { from, to, timed } = span;
    for (const key of added) {
      if (key.mb || key.t < from - TOUCHING || key.t > to + TOUCHING) continue;
      key.mb = id;
      if (timed) key.mo = timed.mo! + (key.t - timed.t) * (found.blk.s || 1);
    }
    for (const prop of PLACE) track(layer, prop, found, span);
  }
}

/** Where a keyframe would stand without its motion. */
function restOf({ v, md }: Keyframe, strength: number): PropValue {
  const by = [md ?? 0].flat();
  const rest = [v].flat().map((one, i) => one - (by[i] ?? 0) * strength);
  return Array.isArray(v) ? rest : rest[0]!;
}

/** Motions whose keyframes another layer has now as well are as strong there. */
function spread(layer: Layer, { from, prop, own, keys }: Inheritance): void {
  for (const owner of Project.allLayers()) {
    // Of what the layer had inherited before, nothing may be left.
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
    for (const one of all) spread(layer, one);
  },
  run(layer, frame) {
    turnDistances(layer, frame);
    findRest(layer);
  },
  tookOver: joinMotions,
});
