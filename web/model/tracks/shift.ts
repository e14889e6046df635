import { App } from "../../core/app";
import type { Keyframe, Layer } from "../../core/records";
import { util } from "../../core/util";
import { Anim } from "../anim/api";
import { type KeyBefore, moveKeys, withTimesBefore } from "../anim/moving";
import { piecesOf } from "../pieces";
import { Tracks } from "./api";

declare module "../../core/defs" {
  interface LayerTypeDef {
    /**
     * Returns the clip with which the content of this layer must stay in step; null if there is none. If that clip was
     * cut, returns any part of it. For example, a layer that contains the loudness of a sound must stay in step with
     * this sound.
     */
    inStepWith?(layer: Layer): Layer | null;
    /**
     * Called when an edit removes time from the clip that `inStepWith` returns. Returns a function that removes the
     * given number of seconds from the content of this layer too: the time directly before `at`, or directly after `at`
     * if `isAfter` is set. A negative number inserts time, and 0 restores the original content.
     */
    removeTime?(layer: Layer, at: number, isAfter: boolean): (seconds: number) => void;
  }
}

/**
 * Returns the clip with which the content of `clip` must stay in step; null if there is none. For example, if `clip`
 * contains the loudness of a sound, this is the sound: time that is cut out of it must be cut out of `clip` too.
 */
export const stepLeader = (clip: Layer): Layer | null => App.layerType(clip)?.inStepWith?.(clip) ?? null;

/** Clips and keyframes that move when an edit removes or inserts time, with their state before the edit. */
export interface Shift {
  movers: { layer: Layer; start: number; keys: KeyBefore[] }[];
  /**
   * Clips that begin before the time at which the edit removes or inserts something, and end after it. They stay in
   * place, and so do their earlier keyframes (`stays`). Their later keyframes (`moves`) are shifted.
   */
  spanners: { layer: Layer; props: { prop: string; stays: Keyframe[]; moves: KeyBefore[] }[] }[];
  /** The most negative shift (in seconds) at which no clips overlap. */
  minDelta: number;
  /**
   * Id of the timeline row whose clips allow the smallest shift to the left (`minDelta`); null if no row limits the
   * shift.
   */
  heldBy: string | null;
  /**
   * Whether the clips can be shifted in the row in which the edit removes or inserts time. They can't if one of them is
   * locked.
   */
  ownRow: boolean;
  /**
   * Shifts all affected clips and keyframes by `delta` seconds. Always starts from the times that they had before the
   * edit, so 0 restores these times.
   */
  apply(delta: number): void;
}

/** Options of an edit that removes or inserts time, so that later clips move. */
export interface ShiftOptions {
  /** The row in which time is removed or inserted. */
  rowId?: string | null;
  /** Whether removing or inserting time moves the later clips of all rows, not only those of the row `rowId`. */
  allRows?: boolean;
  /** Ids of clips that are not shifted, because the edit itself changes them, for example by trimming them. */
  exclude?: readonly string[];
  /** Whether rows with locked clips move too. */
  withLocked?: boolean;
  /**
   * The clip whose beginning the edit cuts off, if any. The rest of this clip moves to the left, to the clip's old
   * start.
   */
  shortened?: Layer | undefined;
}

/**
 * Other clips limit how far the clips of a timeline row can be shifted to the left. This value stands for a row without
 * a limit, because none of its clips moves. Shifts to the left are negative, so the value is very low.
 */
const UNLIMITED_SHIFT_SECONDS = -1e9;

/**
 * A clip that contains the place where an edit removes or inserts time. The clip stays, but its keyframes after this
 * place are shifted.
 */
type ClipWithMovedKeys = Shift["spanners"][number];

/**
 * Called when an edit removes or inserts time at `at`, in the middle of the clip `layer`. Returns the clip's
 * keyframes in two lists: earlier ones, which stay, and later ones, which move. Returns null if no keyframe moves.
 */
function dividedKeysOf(layer: Layer, at: number): ClipWithMovedKeys | null {
  const props = Object.keys(layer.keys).flatMap((prop) => {
    const keys = Anim.sorted(layer, prop);
    const stays = keys.filter(({ t }) => t < at - Tracks.EPS);
    return stays.length < keys.length
      ? [{ prop, stays, moves: withTimesBefore(keys.slice(stays.length)) }]
      : [];
  });
  return props.length ? { layer, props } : null;
}

/**
 * An edit shifts all keyframes after the time `at` by `delta` seconds. Returns the earlier keyframes that remain. If
 * `delta` is negative, the edit removes the time between `at + delta` and `at`, with all keyframes in it. An earlier
 * keyframe is also removed if a shifted one lands on it.
 */
function keptKeys(
  { stays, moves }: ClipWithMovedKeys["props"][number],
  at: number,
  delta: number,
): Keyframe[] {
  if (delta >= 0) return stays;
  const { EPS } = Tracks;
  const end = at + delta;
  const isOverwritten = (t: number) =>
    t > end - 2 * EPS && moves.some(({ key }) => Math.abs(key.t - t) <= EPS);
  return stays.filter(({ t }) => t <= end + EPS && !isOverwritten(t));
}

/**
 * Returns by how many seconds the clips in `moving` can be shifted to the left: a negative number, or 0 if they can't
 * move. They must not overlap the clips before them on the same row, or begin before the time 0. The clips in
 * `shrinking` become shorter by the same time, so they make room.
 */
function minShiftOf(
  clips: readonly Layer[],
  moving: ReadonlySet<Layer>,
  shrinking: ReadonlyMap<Layer, unknown>,
): number {
  const staying = clips.filter((clip) => !moving.has(clip));
  const ends = staying.map((clip) => clip.start + (shrinking.has(clip) ? 0 : clip.dur));
  const starts = clips.filter((clip) => moving.has(clip)).map(({ start }) => start);
  return starts.length ? Math.min(0, Math.max(0, ...ends) - Math.min(...starts)) : UNLIMITED_SHIFT_SECONDS;
}

function moverOf(layer: Layer): Shift["movers"][number] {
  return { layer, start: layer.start, keys: withTimesBefore(Object.values(layer.keys).flat()) };
}

/**
 * Shifts the keyframes of a clip that are after the time `at` by `delta` seconds. The clip itself stays, and so do its
 * earlier keyframes, unless the edit removes their time (see `keptKeys`).
 */
function shiftKeysAfter({ layer, props }: ClipWithMovedKeys, at: number, delta: number): void {
  for (const prop of props) {
    moveKeys(prop.moves, delta);
    const keys = [...keptKeys(prop, at, delta), ...prop.moves.map(({ key }) => key)];
    layer.keys[prop.prop] = keys.sort((a, b) => a.t - b.t);
  }
}

/**
 * Finds the clips and keyframes of the open composition that must be shifted because an edit removes time before
 * `at`, or inserts time there. They only move when `apply` of the returned object is called.
 */
export function shiftFrom(at: number, options: ShiftOptions): Shift {
  const { rowId, allRows = false, exclude = [], withLocked = false, shortened } = options;
  const excludedIds = new Set(exclude);
  const movableRows = Tracks.rows().filter(({ clips }) => withLocked || !clips.some(({ locked }) => locked));
  const rows = movableRows
    .filter(({ id }) => allRows || id === rowId)
    .map(({ id, clips }) => ({ id, clips: clips.filter((clip) => !excludedIds.has(clip.id)) }));
  const clips = rows.flatMap((row) => row.clips);
  const moving = new Set(clips.filter(({ start }) => start >= at - Tracks.EPS));
  const lastsLonger = (clip: Layer) => !moving.has(clip) && clip.start + clip.dur > at + Tracks.EPS;

  const movers = Array.from(moving, moverOf);
  const clipsAcross = allRows ? clips.filter(lastsLonger) : [];
  const spanners = clipsAcross.map((clip) => dividedKeysOf(clip, at)).filter((one) => one !== null);
  const contentChanges = new Map<Layer, (seconds: number) => void>();
  for (const clip of allRows ? clips.filter((one) => !moving.has(one)) : []) {
    const leader = stepLeader(clip);
    const pieces = leader ? piecesOf(leader) : [];
    const isShortened = pieces.some(({ id }) => id === shortened?.id);
    const removedAt = isShortened ? shortened!.start : at;
    // The content of `clip` may depend on another clip (`leader`). For example, `clip` stores the loudness of a sound.
    // If the edit cuts off the beginning of the sound or moves a part of it, the stored loudness must change too.
    const doesLeaderChange = isShortened || pieces.some((piece) => moving.has(piece));
    if (doesLeaderChange && clip.start + clip.dur > removedAt + Tracks.EPS)
      contentChanges.set(clip, App.layerType(clip)!.removeTime!(clip, removedAt, isShortened));
  }
  const limits = rows.map((row) => ({ id: row.id, minShift: minShiftOf(row.clips, moving, contentChanges) }));
  // All rows are shifted together, so the row with the least room on its left limits the shift. Shifts to the left are
  // negative, so this is the row with the highest `minShift`.
  const limit = limits.reduce((highest, one) => (one.minShift > highest.minShift ? one : highest), {
    id: null as string | null,
    minShift: UNLIMITED_SHIFT_SECONDS,
  });
  return {
    movers,
    spanners,
    minDelta: limit.minShift,
    heldBy: limit.id,
    ownRow: movableRows.some(({ id }) => id === rowId),
    apply(delta) {
      for (const { layer, start, keys } of movers) {
        layer.start = delta ? util.exactTime(start + delta) : start;
        moveKeys(keys, delta);
      }
      for (const spanner of spanners) shiftKeysAfter(spanner, at, delta);
      for (const remove of contentChanges.values()) remove(-delta);
    },
  };
}
