import { App } from "../../../core/app";
import type { Keyframe, Layer } from "../../../core/records";
import { util } from "../../../core/util";
import { Renderer } from "../../../engine/renderer/api";
import { Anim } from "../../../model/anim/api";
import { allowedTime, heldKeys, moveKeys } from "../../../model/anim/moving";
import { Project } from "../../../model/project/api";
import { compIn, timeAround, walkWithin } from "../../../model/project/within";
import {
  type BlockRowItem,
  type BlockSpan,
  type MotionBlock,
  MotionBlocks,
  type MotionBlocksApi,
} from "../motion-blocks-api";
import { holdBehind, takeAcross, together } from "./going-on";
import { inRoom } from "./room";
import { factorOf, rescale, strengthOf } from "./strength";

const TOUCHING = 1e-6;
/** By less, the times of sped up keyframes are off. */
const ROUNDED = 1e-3;

/** Those of one block, or of all. */
function* keysWithBlock(id?: string): Generator<{ l: Layer; p: string; k: Keyframe }> {
  for (const l of Project.allLayers()) {
    for (const [p, keys] of Object.entries(l.keys))
      for (const k of keys) if (k.mb && (id === undefined || k.mb === id)) yield { l, p, k };
  }
}

/** Answers the frame rate in which a layer's keyframes stand; a motion has hundreds on a few layers. */
function frameRates(): (layer: Layer) => number | undefined {
  const known = new Map<Layer, number | undefined>();
  return (layer) => {
    if (!known.has(layer)) known.set(layer, Project.getCompData(Project.compIdOf(layer))?.comp.fps);
    return known.get(layer);
  };
}

/** Parts of a frame on which sped up keyframes stand. */
const PARTS = 1000;

/** When a keyframe of a motion that begins at `start` takes its turn. */
function timeOf(key: Keyframe, start: number, speed: number, fps?: number): number {
  const rate = util.fpsOf(fps) * PARTS;
  return allowedTime(key, Math.round((start + key.mo! / speed) * rate) / rate, fps);
}

/**
 * Where the block begins: it has gone along with clips that were moved. Most of its keyframes tell by how far, as some
 * may have been moved by hand.
 */
function startOf(
  { t0 = 0, s = 1 }: MotionBlock,
  keys: readonly { l: Layer; k: Keyframe }[],
  fpsOf: (layer: Layer) => number | undefined,
): number {
  const timed = keys.filter(({ k }) => k.mo !== undefined);
  const by = timed.map(({ l, k }) => k.t - timeOf(k, t0, s, fpsOf(l))).sort((a, b) => a - b);
  return t0 + (by[by.length >> 1] ?? 0);
}

/** The layers through which those inside of a layer are seen, by their ids; none for the layer itself. */
function waysInto(layer: Layer): Map<string, readonly Layer[]> {
  const ways = new Map<string, readonly Layer[]>();
  walkWithin<readonly Layer[]>({ layers: [layer], t: 0 }, [], (inner, _, through) => {
    if (!ways.has(inner.id)) ways.set(inner.id, through);
    return [...through, inner];
  });
  return ways;
}

/** The owner's keyframes may stand beside it or in the composition that it shows. */
function wayToKeys(owner: Layer, { lids }: BlockSpan, through: readonly Layer[]): readonly Layer[] {
  return compIn(owner)?.layers.some(({ id }) => lids.has(id)) ? [...through, owner] : through;
}

/** Puts the keyframes' lists back in order. */
function settle(keys: readonly { l: Layer; p: string }[]): void {
  const lists = new Map(keys.map(({ l, p }) => [l.keys[p], { l, p }]));
  for (const { l, p } of lists.values()) Anim.sorted(l, p);
  Renderer.request();
}

/** Blocks that overlap in time stand on lanes of their own. */
function stacked(items: BlockRowItem[]): BlockRowItem[] {
  const ends: number[] = [];
  for (const item of items.sort((a, b) => a.t0 - b.t0)) {
    const free = ends.findIndex((end) => end <= item.t0 + TOUCHING);
    item.tier = free < 0 ? ends.length : free;
    ends[item.tier] = item.t1;
  }
  return items;
}

/** The fields go when nothing is left in them. */
export function dropBlocks(owner: Layer, gone: (id: string) => boolean): void {
  const blocks = owner.mblk?.filter(({ id }) => !gone(id));
  if (blocks?.length) owner.mblk = blocks;
  else delete owner.mblk;
  const tracks = owner.mstr?.tr?.filter(({ blk }) => !blk || !gone(blk));
  if (tracks?.length) owner.mstr = { ...owner.mstr, tr: tracks };
  else delete owner.mstr;
}

/** A copy of one motion, as a layer that has no other. */
export function ownPart({ mstr }: Pick<Layer, "mstr">, blk: MotionBlock): Layer {
  const tr = mstr?.tr?.filter((track) => track.blk === blk.id);
  return util.clone({ mblk: [blk], mstr: { ...mstr, tr } }) as Layer;
}

/** Regroups the keyframes as they stand now: what was moved by hand is the motion's new shape. */
function measure(id: string): void {
  const block = MotionBlocks.find(id)!.blk;
  const keys = MotionBlocks.keysOf(id);
  if (!keys.length) return;
  const times = keys.map(({ k }) => k.t);
  const first = Math.min(...times);
  const speed = block.s || 1;
  const length = (Math.max(...times) - first) * speed;
  // With another beginning or end it no longer fits to how it goes on behind a cut.
  const differs = (now: number, before = now) => Math.abs(now - before) > ROUNDED;
  if (differs(first, block.t0) || differs(length, block.d1)) delete block.run;
  block.t0 = first;
  block.d1 = length;
  for (const { k } of keys) k.mo = (k.t - first) * speed;
}

/** Notes where the block stands; the answer puts it back there. */
export function holdBlock(id: string): () => void {
  const found = together(id);
  const moving = found.flatMap(({ blk }) => MotionBlocks.keysOf(blk.id));
  const keys = heldKeys(moving.map(({ k }) => k));
  const starts = found.map(({ blk }) => ({ record: blk, t0: blk.t0, run: blk.run }));
  const tracks = found.flatMap(({ owner }) => owner.mstr?.tr ?? []);
  const spans = tracks.map((record) => ({ record, t0: record.t0, t1: record.t1 }));
  const owners = found.map(({ owner }) => ({ owner, mstr: owner.mstr }));
  const clear = holdBehind([...owners.map(({ owner }) => owner), ...new Set(moving.map(({ l }) => l))]);
  return () => {
    clear();
    moveKeys(keys, 0);
    for (const { owner, mstr } of owners) if (mstr) owner.mstr = mstr;
    for (const { record, ...were } of [...starts, ...spans]) Object.assign(record, were);
  };
}

/** The block with all in which its motion goes on, where they begin and what they move. */
function movingWith(id: string) {
  const fpsOf = frameRates();
  const blocks = together(id).map(({ owner, blk }) => {
    const keys = MotionBlocks.keysOf(blk.id);
    return { owner, blk, keys, start: startOf(blk, keys, fpsOf) };
  });
  return { blocks, fpsOf, all: blocks.flatMap(({ keys }) => keys) };
}

/** Where the last of the keyframes stands. */
const endOf = (id: string): number => Math.max(0, ...MotionBlocks.keysOf(id).map(({ k }) => k.t));

export const blocks = {
  all: () => Project.allLayers().flatMap((owner) => (owner.mblk ?? []).map((blk) => ({ owner, blk }))),
  find: (id) => (id ? (MotionBlocks.all().find(({ blk }) => blk.id === id) ?? null) : null),
  keysOf: (id) => [...keysWithBlock(id)],

  index() {
    const spans: Record<string, BlockSpan> = {};
    for (const { l, k } of keysWithBlock()) {
      const span = (spans[k.mb!] ??= { min: k.t, max: k.t, n: 0, lids: new Set() });
      span.min = Math.min(span.min, k.t);
      span.max = Math.max(span.max, k.t);
      span.n++;
      span.lids.add(l.id);
    }
    return spans;
  },

  closed: () =>
    Object.fromEntries(
      MotionBlocks.all()
        .filter(({ blk }) => !blk.open)
        .map(({ blk }) => [blk.id, 1]),
    ),

  forRow(layer, index = MotionBlocks.index()) {
    const ways = waysInto(layer);
    const { fps } = App.project.comp;
    const items = MotionBlocks.all().flatMap(({ owner, blk }) => {
      const span = index[blk.id];
      const way = ways.get(owner.id);
      const here = span?.lids.has(layer.id);
      if (!span || !(here || way)) return [];
      const through = here ? [] : wayToKeys(owner, span, way!);
      const [t0, t1] = [timeAround(through, span.min, fps), timeAround(through, span.max, fps)];
      return [{ owner, blk, t0, t1, off: t0 - span.min, tier: 0 }];
    });
    return stacked(items);
  },

  shift(id, dt) {
    const found = MotionBlocks.find(id);
    if (!found || !dt) return undefined;
    takeAcross(found, endOf(id) + dt);
    const { blocks, fpsOf, all } = movingWith(id);
    const first = Math.min(...blocks.map(({ start }) => start), ...all.map(({ k }) => k.t));
    // Those of a cut clip may stand before the beginning already.
    const by = Math.max(dt, Math.min(0, -first));
    for (const { l, k } of all) moveKeys(heldKeys([k]), by, fpsOf(l));
    for (const { owner, blk, start } of blocks) {
      blk.t0 = start + by;
      for (const track of owner.mstr?.tr ?? []) {
        if (track.blk === blk.id)
          Object.assign(track, { t0: (track.t0 ?? 0) + by, t1: (track.t1 ?? 0) + by });
      }
    }
    settle(all);
    return by;
  },

  setSpeed(id, speed) {
    const found = MotionBlocks.find(id);
    if (!found) return;
    const s = util.clamp(Number(speed) || 1, 0.1, 4);
    const { start: begins } = movingWith(id).blocks[0]!;
    takeAcross(found, begins + ((endOf(id) - begins) * (found.blk.s || 1)) / s);
    const { blocks, fpsOf, all } = movingWith(id);
    for (const { blk, start } of blocks) Object.assign(blk, { t0: start, s });
    inRoom(blocks, () => {
      for (const { keys, start } of blocks) {
        for (const { k, l } of keys) if (k.mo !== undefined) k.t = timeOf(k, start, s, fpsOf(l));
      }
      settle(all);
    });
  },

  setAmp(id, percent) {
    for (const { owner, blk } of together(id)) {
      blk.k = factorOf(percent);
      const own = (owner.mstr?.tr ?? []).filter((track) => track.blk === blk.id);
      for (const track of own) rescale(track, strengthOf(owner, track));
    }
    Renderer.request();
  },

  setOpen(id, open) {
    const found = MotionBlocks.find(id);
    if (!found) return;
    if (!open) measure(id);
    found.blk.open = open;
  },

  remove(id) {
    const found = together(id);
    const keys = found.flatMap(({ blk }) => MotionBlocks.keysOf(blk.id));
    const gone = new Set(found.map(({ blk }) => blk.id));
    for (const { l, p } of keys) l.keys[p] = l.keys[p]!.filter(({ mb }) => !mb || !gone.has(mb));
    for (const { owner } of found) dropBlocks(owner, (one) => gone.has(one));
    if (gone.has(App.state.selBlock?.id ?? "")) App.state.selBlock = null;
    Renderer.request();
    return keys.length;
  },

  handOver(from, to) {
    const { mblk = [], mstr } = from;
    // Each stays as strong as it was, also on a layer whose motions are all weaker.
    const ratio = (mstr?.k ?? 1) / (to.mstr?.k || mstr?.k || 1);
    const own = ratio === 1 ? mblk : mblk.map((blk) => ({ ...blk, k: Math.min(2, (blk.k ?? 1) * ratio) }));
    if (own.length) to.mblk = [...(to.mblk ?? []), ...own];
    if (mstr?.tr?.length) to.mstr = { k: mstr.k, ...to.mstr, tr: [...(to.mstr?.tr ?? []), ...mstr.tr] };
    delete from.mblk;
    delete from.mstr;
  },

  pct: ({ k = 1 }) => Math.round(k * 100),
} satisfies Partial<MotionBlocksApi>;
