import { App } from "../../../core/app";
import type { Keyframe, Layer, PropValue } from "../../../core/records";
import { util } from "../../../core/util";
import { Renderer } from "../../../engine/renderer/api";
import { Anim } from "../../../model/anim/api";
import { History } from "../../../model/history/api";
import { piecesOf } from "../../../model/pieces";
import { Project } from "../../../model/project/api";
import { hostedComp } from "../../../model/project/nesting";
import { newId } from "../../../model/refs";
import {
  type MotionBlock,
  MotionStrength,
  type MotionStrengthApi,
  type StrengthTrack,
} from "../motion-blocks-api";

const TIME_TOLERANCE_S = 1e-4;
const VALUE_TOLERANCE = 1e-6;

/** Keyframes that hold an arm up. They don't lift the arm any higher if the user makes the motion stronger. */
const heldKeys = new WeakSet<Keyframe>();

const number = (value: unknown): number => Number(value) || 0;

/** Converts percent to a factor from 0 to 2. */
export const factorOf = (percent: unknown): number => util.clamp(number(percent) / 100, 0, 2);

/**
 * Returns the difference between a property's value in a motion and its value without the motion (`rest`), such as
 * the angle by which an arm is raised. Returns undefined if the values aren't numbers or lists of the same length.
 */
function difference(value: PropValue | undefined, rest: PropValue | undefined): PropValue | undefined {
  if (Array.isArray(value) && Array.isArray(rest)) {
    return value.length === rest.length ? value.map((v, i) => number(v) - number(rest[i])) : undefined;
  }
  return typeof value === "number" && typeof rest === "number" ? value - rest : undefined;
}

const multiplied = (value: PropValue, factor: number): PropValue =>
  Array.isArray(value) ? value.map((one) => one * factor) : value * factor;

const addDistance = (rest: PropValue, distance: PropValue): PropValue =>
  Array.isArray(rest)
    ? rest.map((one, i) => one + number((distance as number[])[i]))
    : rest + number(distance);

function keysOfTrack({
  c: compId,
  l: layerId,
  p: prop = "",
  blk: motionId,
  t0 = 0,
  t1 = 0,
}: StrengthTrack): Keyframe[] {
  // Older files may contain the same layer id in two compositions, so the layer's own composition is searched first.
  // If the layer was moved to another composition, `findLayer` finds it there.
  const layer =
    Project.getCompData(compId)?.layers.find(({ id }) => id === layerId) ?? App.findLayer(layerId);
  // Keyframes that belong to a motion, such as walking, have two additional fields: the id of the motion (`mb`) and
  // the difference from the value at rest (`md`).
  const keys = (layer?.keys[prop] ?? []).filter(({ md }) => md !== undefined);
  return motionId
    ? keys.filter(({ mb }) => mb === motionId)
    : keys.filter(({ t }) => t >= t0 - TIME_TOLERANCE_S && t <= t1 + TIME_TOLERANCE_S);
}

/**
 * Updates `b`, the value that a property has without the motion that animates it. If all keyframes of the motion have
 * changed by the same amount, the user has moved the whole layer or given it a new parent. `b` is then changed by
 * this amount too.
 *
 * The field `md` of a keyframe tells how far the original motion moves the property away from `b`.
 */
function updateRest(track: StrengthTrack, keys: readonly Keyframe[]): void {
  const { b: valueAtRest, k: strengthFactor = 1 } = track;
  if (valueAtRest === undefined) return;
  const changes = keys.map(({ v, md }) =>
    difference(v, addDistance(valueAtRest, multiplied(md!, strengthFactor))),
  );
  const [first] = changes;
  const differs = (one: PropValue | undefined) =>
    [difference(one, first) ?? 1].flat().some((by) => Math.abs(by) > VALUE_TOLERANCE);
  if (first !== undefined && !changes.some(differs)) track.b = addDistance(valueAtRest, first);
}

/**
 * Makes a motion stronger or weaker on one property of a layer. `wanted`: the new strength as a factor; 1 is the
 * original movement. Returns the number of keyframes.
 */
export function rescale(track: StrengthTrack, wanted: number): number {
  const factor = track.held ? Math.min(1, wanted) : wanted;
  const keys = keysOfTrack(track);
  updateRest(track, keys);
  const { k: strengthBefore = 1, b: valueAtRest } = track;
  for (const key of keys) {
    const distance = strengthBefore > VALUE_TOLERANCE ? difference(key.v, valueAtRest) : undefined;
    // The user may have changed the keyframe. So its distance from the value without the motion is measured again,
    // and stored in `md` as it would be at the original strength.
    if (distance !== undefined) key.md = multiplied(distance, 1 / strengthBefore);
    if (valueAtRest !== undefined) key.v = addDistance(valueAtRest, multiplied(key.md!, factor));
  }
  track.k = factor;
  return keys.length;
}

interface KeyGroup {
  comp: string;
  layer: string;
  prop: string;
  keys: Keyframe[];
}

/** Groups the keyframes of a new motion by layer and property. Keyframes that no longer exist are left out. */
function grouped(collected: readonly Keyframe[]): KeyGroup[] {
  const wanted = new Map([...new Set(collected)].map((key, i) => [key, i]));
  const groups: (KeyGroup & { first: number })[] = [];
  for (const { id: comp, layers } of Project.allComps()) {
    for (const { id: layer, keys: lists } of layers) {
      for (const [prop, list] of Object.entries(lists)) {
        const keys = list.filter((key) => wanted.has(key));
        const first = Math.min(...keys.map((key) => wanted.get(key)!));
        if (keys.length) groups.push({ comp, layer, prop, keys, first });
      }
    }
  }
  return groups.sort((a, b) => a.first - b.first);
}

/**
 * Each record stores how strongly a motion changes a property (`p`) of a layer (`l`) in the composition `c`, from the
 * time `t0` to `t1`. A new record replaces an old one for the same property and time, unless the old one has the id
 * of a motion that the timeline shows (`blk`).
 */
const replaces = (now: StrengthTrack, old: StrengthTrack): boolean =>
  !old.blk &&
  old.c === now.c &&
  old.l === now.l &&
  old.p === now.p &&
  (old.t0 ?? 0) <= now.t1! + TIME_TOLERANCE_S &&
  (old.t1 ?? 0) >= now.t0! - TIME_TOLERANCE_S;

function trackOf({ comp: c, layer: layerId, prop, keys }: KeyGroup, motionId: string): StrengthTrack | null {
  const list = [...keys].sort((a, b) => a.t - b.t);
  const b = Anim._copy(list[0]!.v);
  if (difference(b, b) === undefined) return null;
  for (const key of list) key.md = difference(key.v, b) ?? multiplied(b, 0);
  const held = list.some((key) => heldKeys.has(key)) && { held: true };
  return { c, l: layerId, p: prop, b, t0: list[0]!.t, t1: list.at(-1)!.t, k: 1, blk: motionId, ...held };
}

/**
 * Groups new keyframes (`collected`) into a motion, such as walking, which the timeline shows as one bar. `owner` is
 * the clip that stores the motion. If this clip was cut, each part gets its own motion and bar for the layers that it
 * shows.
 */
function createBlocks(owner: Layer, collected: readonly Keyframe[], strength: number, name: string): void {
  const pieces = piecesOf(owner, Project.getCompData(Project.compIdOf(owner))?.layers);
  const holderOf = ({ comp }: KeyGroup) =>
    hostedComp(owner) === comp ? owner : (pieces.find((piece) => hostedComp(piece) === comp) ?? owner);
  const groups = grouped(collected);
  const holders = new Set(groups.map(holderOf));
  const run = holders.size > 1 ? { run: newId("mr") } : {};
  for (const holder of holders) {
    const own = groups.filter((group) => holderOf(group) === holder);
    createBlockOn(holder, own, { name, k: strength, ...run });
  }
}

function createBlockOn(
  owner: Layer,
  groups: readonly KeyGroup[],
  fields: Pick<MotionBlock, "name" | "k" | "run">,
) {
  const times = groups.flatMap(({ keys }) => keys.map(({ t }) => t));
  const [first, last] = [Math.min(...times), Math.max(...times)];
  const block: MotionBlock = {
    ...fields,
    id: newId("mb"),
    t0: first,
    d1: last - first,
    s: 1,
    open: false,
  };
  const all = owner.mstr ?? { k: 1, tr: [] };
  let tracks = all.tr ?? [];
  for (const group of groups) {
    for (const key of group.keys) Object.assign(key, { mb: block.id, mo: key.t - first });
    const track = trackOf(group, block.id);
    if (!track) continue;
    tracks = [...tracks.filter((old) => !replaces(track, old)), track];
    rescale(track, (all.k ?? 1) * (fields.k ?? 1));
  }
  owner.mblk = [...(owner.mblk ?? []), block];
  if (tracks.length) owner.mstr = { ...all, tr: tracks };
}

/** Returns the current object of a layer. Undo may have replaced the object. */
const currentLayer = (layer: Layer | null | undefined): Layer | null =>
  layer?.id ? App.findLayer(layer.id) : null;

/**
 * Returns how strong a motion is; 1 is the normal strength. The user can change the strength of all motions of a
 * layer (`mstr.k`) and that of a single motion (`k` in `mblk`). The result is the product of both.
 */
export function strengthOf({ mstr, mblk }: Layer, { blk: motionId }: StrengthTrack): number {
  return (mstr?.k ?? 1) * (mblk?.find(({ id }) => id === motionId)?.k ?? 1);
}

export const strength: MotionStrengthApi = {
  // While `capture` (below) records a motion, the motion's keyframes are collected in this list. Otherwise null.
  _col: null,

  collect(_layer, _prop, key, held) {
    MotionStrength._col?.push(key);
    // `held` marks a keyframe in which an arm is held up. This arm must not rise any higher when the user makes the
    // motion stronger.
    if (held) heldKeys.add(key);
  },

  has: (layer) => Boolean(layer.mstr?.tr?.length),
  get: (layer) => (MotionStrength.has(layer) ? Math.round((layer.mstr!.k ?? 1) * 100) : 100),

  set(owner, percent) {
    if (!MotionStrength.has(owner)) return 0;
    owner.mstr!.k = factorOf(percent);
    const changed = owner.mstr!.tr!.reduce((sum, track) => sum + rescale(track, strengthOf(owner, track)), 0);
    Renderer.request();
    return changed;
  },

  capture({ run, owner, amp, name }) {
    const outer = MotionStrength._col;
    const since = History.undoStack.at(-1);
    const collected: Keyframe[] = [];
    MotionStrength._col = collected;
    let result: ReturnType<typeof run>;
    try {
      result = run();
    } finally {
      MotionStrength._col = outer;
    }
    const holder = collected.length
      ? currentLayer(typeof owner === "function" ? owner(result) : owner)
      : null;
    if (!holder) return result;
    const factor = amp === undefined || amp === null || amp === "" ? 1 : factorOf(amp);
    App.edit("Cường độ chuyển động", () => createBlocks(holder, collected, factor, name || "Động tác"));
    History.mergeTop(since);
    Renderer.request();
    return result;
  },
};
