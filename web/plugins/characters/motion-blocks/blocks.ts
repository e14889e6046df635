import { App } from "../../../core/app";
import type { Keyframe, Layer } from "../../../core/records";
import { util } from "../../../core/util";
import { Renderer } from "../../../engine/renderer/api";
import { Anim } from "../../../model/anim/api";
import { allowedTime, moveKeys, withTimesBefore } from "../../../model/anim/moving";
import { originOf } from "../../../model/pieces";
import { Project } from "../../../model/project/api";
import { hostedComp } from "../../../model/project/nesting";
import { compIn, timeAround, walkWithin } from "../../../model/project/within";
import {
  type BlockRowItem,
  type BlockSpan,
  type MotionBlock,
  MotionBlocks,
  type MotionBlocksApi,
} from "../motion-blocks-api";
import { continueBehindCuts, rememberClipsBehind, withContinuations } from "./going-on";
import { extendingClips } from "./room";
import { factorOf, rescale, strengthOf } from "./strength";

const OVERLAP_TOLERANCE_S = 1e-6;
/**
 * Tolerance in seconds. Times are rounded when the speed of a motion changes, so smaller differences don't count as
 * edits.
 */
const EDIT_TOLERANCE_S = 1e-3;

/**
 * Iterates over the keyframes that belong to a motion, such as walking. Each keyframe (`k`) comes with its layer
 * (`l`) and the name of its property (`p`). Without `id`, the keyframes of all motions are returned.
 */
function* keysWithBlock(id?: string): Generator<{ l: Layer; p: string; k: Keyframe }> {
  for (const layer of Project.allLayers()) {
    for (const [prop, keys] of Object.entries(layer.keys))
      for (const key of keys)
        if (key.mb && (id === undefined || key.mb === id)) yield { l: layer, p: prop, k: key };
  }
}

/**
 * Returns a cached lookup of the frame rate for each layer. A motion has hundreds of keyframes on only a few layers.
 */
function frameRates(): (layer: Layer) => number | undefined {
  const known = new Map<Layer, number | undefined>();
  return (layer) => {
    if (!known.has(layer)) known.set(layer, Project.getCompData(Project.compIdOf(layer))?.comp.fps);
    return known.get(layer);
  };
}

/** After a change of speed, the times of keyframes are rounded to 1/1000 of a frame. */
const STEPS_PER_FRAME = 1000;

/**
 * Returns the new time of a keyframe if its motion begins at `start` and plays at `speed`. The keyframe's field `mo` is
 * its distance from the start of the motion, in seconds at speed 1.
 */
function timeOf(key: Keyframe, start: number, speed: number, fps?: number): number {
  const rate = util.fpsOf(fps) * STEPS_PER_FRAME;
  return allowedTime(key, Math.round((start + key.mo! / speed) * rate) / rate, fps);
}

/**
 * Returns the time at which a motion, such as walking, begins. `t0` is the start time that was stored last. If the
 * user has moved keyframes since then, their median shift is added to `t0`.
 *
 * In `keys`, `k` is a keyframe and `l` its layer.
 */
function startOf(
  { t0 = 0, s: speed = 1 }: MotionBlock,
  keys: readonly { l: Layer; k: Keyframe }[],
  fpsOf: (layer: Layer) => number | undefined,
): number {
  const timed = keys.filter(({ k: key }) => key.mo !== undefined);
  const offsets = timed
    .map(({ l, k: key }) => key.t - timeOf(key, t0, speed, fpsOf(l)))
    .sort((a, b) => a - b);
  return t0 + (offsets[offsets.length >> 1] ?? 0);
}

/** A clip that shows a character with motions, and the layers that contain this clip, the outermost first. */
interface PlacedClip {
  clip: Layer;
  through: readonly Layer[];
}

/**
 * If a scene was cut, both parts may contain a clip with the same character, but only one of these clips stores its
 * motions. Returns a key that both have in common.
 */
const figureKey = (clip: Layer): string => `${originOf(clip)} ${hostedComp(clip)}`;

/**
 * Finds the layers that are nested in `layer`, at any depth, and `layer` itself. The keys are their ids, and for clips
 * that show a composition also the results of `figureKey`.
 */
function clipsWithin(layer: Layer): Map<string, PlacedClip> {
  const found = new Map<string, PlacedClip>();
  walkWithin<readonly Layer[]>({ layers: [layer], t: 0 }, [], (clip, _, through) => {
    for (const key of hostedComp(clip) ? [clip.id, figureKey(clip)] : [clip.id])
      if (!found.has(key)) found.set(key, { clip, through });
    return [...through, clip];
  });
  return found;
}

/**
 * The keyframes of a motion may lie in a nested composition. Returns the layers that contain this composition, the
 * outermost first.
 *
 * `owner` is the layer that stores the motion, `through` are the layers that contain `owner`, and `lids` are the ids
 * of the layers with keyframes.
 */
function pathToKeys(owner: Layer, { lids }: BlockSpan, through: readonly Layer[]): readonly Layer[] {
  return compIn(owner)?.layers.some(({ id }) => lids.has(id)) ? [...through, owner] : through;
}

/** Sorts the lists that contain the keyframes, after keyframes were moved. */
function sortKeys(keys: readonly { l: Layer; p: string }[]): void {
  const lists = new Map(keys.map(({ l: layer, p: prop }) => [layer.keys[prop], { l: layer, p: prop }]));
  for (const { l: layer, p: prop } of lists.values()) Anim.sorted(layer, prop);
  Renderer.request();
}

/**
 * The timeline shows each motion, such as walking, as a bar in the row of a layer. Assigns bars that overlap in time
 * to different lanes of the row (`tier`).
 */
function withLanes(items: BlockRowItem[]): BlockRowItem[] {
  const ends: number[] = [];
  for (const item of items.sort((a, b) => a.t0 - b.t0)) {
    const freeLane = ends.findIndex((end) => end <= item.t0 + OVERLAP_TOLERANCE_S);
    item.tier = freeLane < 0 ? ends.length : freeLane;
    ends[item.tier] = item.t1;
  }
  return items;
}

/**
 * Removes motions, such as walking, from the layer that stores them, together with the settings for their strength.
 * `isRemoved` tells which motions to remove.
 */
export function dropBlocks(owner: Layer, isRemoved: (id: string) => boolean): void {
  const blocks = owner.mblk?.filter(({ id }) => !isRemoved(id));
  if (blocks?.length) owner.mblk = blocks;
  else delete owner.mblk;
  const tracks = owner.mstr?.tr?.filter(({ blk: motionId }) => !motionId || !isRemoved(motionId));
  if (tracks?.length) owner.mstr = { ...owner.mstr, tr: tracks };
  else delete owner.mstr;
}

/**
 * Copies one motion of a layer, together with the settings for its strength (`mstr`). Returns the copy as a layer
 * without any other data, because `MotionBlocks.handOver` moves motions from one layer to another.
 */
export function singleMotion({ mstr }: Pick<Layer, "mstr">, motion: MotionBlock): Layer {
  const tracks = mstr?.tr?.filter((track) => track.blk === motion.id);
  return util.clone({ mblk: [motion], mstr: { ...mstr, tr: tracks } }) as Layer;
}

/**
 * Stores the present start and length of a motion, and each keyframe's distance from the start (`mo`). The user may
 * have moved keyframes, and a later change of the motion's speed must not move them back.
 */
function updateTiming(id: string): void {
  const block = MotionBlocks.find(id)!.blk;
  const keys = MotionBlocks.keysOf(id);
  if (!keys.length) return;
  const times = keys.map(({ k: key }) => key.t);
  const first = Math.min(...times);
  const speed = block.s || 1;
  const length = (Math.max(...times) - first) * speed;
  // If a clip was cut during a motion, each of its pieces has its own record of the motion, and `run` connects these
  // records. If the user has changed the start (`t0`) or the length (`d1`) of one record, the motion no longer
  // continues exactly from piece to piece. So this record is disconnected.
  const differs = (now: number, before = now) => Math.abs(now - before) > EDIT_TOLERANCE_S;
  if (differs(first, block.t0) || differs(length, block.d1)) delete block.run;
  block.t0 = first;
  block.d1 = length;
  // `mo` is the time from the motion's start to the keyframe, in seconds at normal speed.
  for (const { k: key } of keys) key.mo = (key.t - first) * speed;
}

/**
 * Call this before the user drags a motion on the timeline. Remembers the times of the motion `id` and of its
 * keyframes. The returned function restores these times.
 */
export function rememberMotionTimes(id: string): () => void {
  const found = withContinuations(id);
  const moving = found.flatMap(({ blk: motion }) => MotionBlocks.keysOf(motion.id));
  const keys = withTimesBefore(moving.map(({ k: key }) => key));
  const starts = found.map(({ blk: motion }) => ({ record: motion, t0: motion.t0, run: motion.run }));
  const tracks = found.flatMap(({ owner }) => owner.mstr?.tr ?? []);
  const spans = tracks.map((record) => ({ record, t0: record.t0, t1: record.t1 }));
  const owners = found.map(({ owner }) => ({ owner, mstr: owner.mstr }));
  const clear = rememberClipsBehind([
    ...owners.map(({ owner }) => owner),
    ...new Set(moving.map(({ l: layer }) => layer)),
  ]);
  return () => {
    clear();
    moveKeys(keys, 0);
    for (const { owner, mstr } of owners) if (mstr) owner.mstr = mstr;
    for (const { record, ...were } of [...starts, ...spans]) Object.assign(record, were);
  };
}

/**
 * Returns the records of a motion (`blk`), each with its keyframes and start time. There are several if a clip was cut
 * during the motion, because each part of the clip then has a record of its own.
 */
function connectedBlocks(id: string) {
  const fpsOf = frameRates();
  const blocks = withContinuations(id).map(({ owner, blk: motion }) => {
    const keys = MotionBlocks.keysOf(motion.id);
    return { owner, blk: motion, keys, start: startOf(motion, keys, fpsOf) };
  });
  return { blocks, fpsOf, all: blocks.flatMap(({ keys }) => keys) };
}

/** Returns the time of the last keyframe of a motion, such as walking. `id` is the motion's id. */
const endOf = (id: string): number => Math.max(0, ...MotionBlocks.keysOf(id).map(({ k: key }) => key.t));

export const blocks = {
  all: () =>
    Project.allLayers().flatMap((owner) => (owner.mblk ?? []).map((motion) => ({ owner, blk: motion }))),
  find: (id) => (id ? (MotionBlocks.all().find(({ blk: motion }) => motion.id === id) ?? null) : null),
  keysOf: (id) => [...keysWithBlock(id)],

  index() {
    const spans: Record<string, BlockSpan> = {};
    for (const { l: layer, k: key } of keysWithBlock()) {
      const span = (spans[key.mb!] ??= { min: key.t, max: key.t, n: 0, lids: new Set() });
      span.min = Math.min(span.min, key.t);
      span.max = Math.max(span.max, key.t);
      span.n++;
      span.lids.add(layer.id);
    }
    return spans;
  },

  closed: () =>
    Object.fromEntries(
      MotionBlocks.all()
        .filter(({ blk: motion }) => !motion.open)
        .map(({ blk: motion }) => [motion.id, 1]),
    ),

  forRow(layer, index = MotionBlocks.index()) {
    const clips = clipsWithin(layer);
    const { fps } = App.project.comp;
    const items = MotionBlocks.all().flatMap(({ owner, blk: motion }) => {
      const span = index[motion.id];
      const placed = clips.get(owner.id) ?? clips.get(figureKey(owner));
      const here = span?.lids.has(layer.id);
      if (!span || !(here || placed)) return [];
      const through = here ? [] : pathToKeys(placed!.clip, span, placed!.through);
      const [start, end] = [timeAround(through, span.min, fps), timeAround(through, span.max, fps)];
      return [{ owner, blk: motion, t0: start, t1: end, off: start - span.min, tier: 0 }];
    });
    return withLanes(items);
  },

  shift(id, dt) {
    const found = MotionBlocks.find(id);
    if (!found || !dt) return undefined;
    continueBehindCuts(found, endOf(id) + dt);
    const { blocks, fpsOf, all } = connectedBlocks(id);
    const first = Math.min(...blocks.map(({ start }) => start), ...all.map(({ k: key }) => key.t));
    // A motion can't be moved before time 0. If it already begins before 0, because its clip was cut, it can only be
    // moved to a later time.
    const seconds = Math.max(dt, Math.min(0, -first));
    for (const { l: layer, k: key } of all) moveKeys(withTimesBefore([key]), seconds, fpsOf(layer));
    for (const { owner, blk: motion, start } of blocks) {
      motion.t0 = start + seconds;
      // `mstr.tr` contains the start and end of the motion for each property that it moves.
      for (const track of owner.mstr?.tr ?? []) {
        if (track.blk === motion.id)
          Object.assign(track, { t0: (track.t0 ?? 0) + seconds, t1: (track.t1 ?? 0) + seconds });
      }
    }
    sortKeys(all);
    return seconds;
  },

  setSpeed(id, speed) {
    const found = MotionBlocks.find(id);
    if (!found) return;
    const factor = util.clamp(Number(speed) || 1, 0.1, 4);
    const { start: begins } = connectedBlocks(id).blocks[0]!;
    continueBehindCuts(found, begins + ((endOf(id) - begins) * (found.blk.s || 1)) / factor);
    const { blocks, fpsOf, all } = connectedBlocks(id);
    for (const { blk: motion, start } of blocks) Object.assign(motion, { t0: start, s: factor });
    extendingClips(blocks, () => {
      for (const { keys, start } of blocks) {
        for (const { k: key, l: layer } of keys)
          if (key.mo !== undefined) key.t = timeOf(key, start, factor, fpsOf(layer));
      }
      sortKeys(all);
    });
  },

  setAmp(id, percent) {
    for (const { owner, blk: motion } of withContinuations(id)) {
      motion.k = factorOf(percent);
      const own = (owner.mstr?.tr ?? []).filter((track) => track.blk === motion.id);
      for (const track of own) rescale(track, strengthOf(owner, track));
    }
    Renderer.request();
  },

  setOpen(id, open) {
    const found = MotionBlocks.find(id);
    if (!found) return;
    if (!open) updateTiming(id);
    found.blk.open = open;
  },

  remove(id) {
    const found = withContinuations(id);
    const keys = found.flatMap(({ blk: motion }) => MotionBlocks.keysOf(motion.id));
    const gone = new Set(found.map(({ blk: motion }) => motion.id));
    for (const { l: layer, p: prop } of keys)
      layer.keys[prop] = layer.keys[prop]!.filter(({ mb }) => !mb || !gone.has(mb));
    for (const { owner } of found) dropBlocks(owner, (one) => gone.has(one));
    if (gone.has(App.state.selBlock?.id ?? "")) App.state.selBlock = null;
    Renderer.request();
    return keys.length;
  },

  handOver(from, to) {
    const { mblk = [], mstr } = from;
    // The strength of a motion is `k` of its entry in the list `mblk`, multiplied by `mstr.k`, which applies to all
    // motions of the layer. If `mstr.k` differs on the new layer, `k` of each motion is changed, so that the product
    // stays the same.
    const strengthRatio = (mstr?.k ?? 1) / (to.mstr?.k || mstr?.k || 1);
    const scaledBlocks =
      strengthRatio === 1
        ? mblk
        : mblk.map((motion) => ({ ...motion, k: Math.min(2, (motion.k ?? 1) * strengthRatio) }));
    if (scaledBlocks.length) to.mblk = [...(to.mblk ?? []), ...scaledBlocks];
    if (mstr?.tr?.length) to.mstr = { k: mstr.k, ...to.mstr, tr: [...(to.mstr?.tr ?? []), ...mstr.tr] };
    delete from.mblk;
    delete from.mstr;
  },

  pct: ({ k = 1 }) => Math.round(k * 100),
} satisfies Partial<MotionBlocksApi>;
