import type { Keyframe, Layer } from "../../core/records";
import { util } from "../../core/util";
import { Anim } from "../anim/api";
import { heldKeys, type KeyBefore, moveKeys } from "../anim/moving";
import { Tracks } from "./api";

/** Clips and keyframes that move when an edit removes or inserts time, with their state before the edit. */
export interface Shift {
  movers: { layer: Layer; start: number; keys: KeyBefore[] }[];
  /**
   * Clips that contain the time at which the edit removes or inserts time. These clips stay, but their later
   * keyframes move.
   */
  spanners: { layer: Layer; props: { prop: string; stays: Keyframe[]; moves: KeyBefore[] }[] }[];
  /** The most negative shift (in seconds) at which no clips overlap. */
  minDelta: number;
  /** Id of the row whose clips limit the shift to `minDelta`; null if there is none. */
  heldBy: string | null;
  /** Whether the later clips of the edited row can move, which means that no clip of this row is locked. */
  ownRow: boolean;
  /**
   * Moves the clips in `movers` and the keyframes in `spanners` by `delta` seconds from the times that they had
   * before the edit.
   */
  apply(delta: number): void;
}

/** Options of an edit that removes or inserts time, so that later clips move. */
export interface ShiftOptions {
  /** The row in which time is removed or inserted. */
  rowId?: string | null;
  /** Whether removing or inserting time moves the later clips of all rows, not only those of the row `rowId`. */
  allRows?: boolean;
  /** Ids of clips that the edit itself changes. They are not moved together with the others. */
  exclude?: readonly string[];
  /** Whether rows with locked clips move too. */
  withLocked?: boolean;
}

/**
 * Number of seconds that means "no limit": the timeline row has no clips to move, so it doesn't limit how far other
 * clips are moved back.
 */
const NO_LIMIT = -1e9;

/** A clip that lasts longer than the time at which an edit removes or inserts time. Only its later keyframes move. */
type LongerClip = Shift["spanners"][number];

/**
 * `at` is the time at which an edit removes or inserts time, and the clip lasts longer. Divides the clip's keyframes
 * into those that stay and those that move. Returns null if none of them moves.
 */
function longerClipOf(layer: Layer, at: number): LongerClip | null {
  const props = Object.keys(layer.keys).flatMap((prop) => {
    const keys = Anim.sorted(layer, prop);
    const stays = keys.filter(({ t }) => t < at - Tracks.EPS);
    return stays.length < keys.length ? [{ prop, stays, moves: heldKeys(keys.slice(stays.length)) }] : [];
  });
  return props.length ? { layer, props } : null;
}

/**
 * An edit inserts time at `at`, or removes time before `at` if `delta` is negative. Returns the earlier keyframes of
 * a clip without those in the removed time.
 */
function keptKeys({ stays, moves }: LongerClip["props"][number], at: number, delta: number): Keyframe[] {
  if (delta >= 0) return stays;
  const { EPS } = Tracks;
  const end = at + delta;
  const covered = (t: number) => t > end - 2 * EPS && moves.some(({ key }) => Math.abs(key.t - t) <= EPS);
  return stays.filter(({ t }) => t <= end + EPS && !covered(t));
}

/** Returns how far the clips of a row can move back: to the end of the clip before them, or to time 0. */
function limitOf(clips: readonly Layer[], moving: ReadonlySet<Layer>): number {
  const ends = clips.filter((clip) => !moving.has(clip)).map(({ start, dur }) => start + dur);
  const starts = clips.filter((clip) => moving.has(clip)).map(({ start }) => start);
  return starts.length ? Math.min(0, Math.max(0, ...ends) - Math.min(...starts)) : NO_LIMIT;
}

function moverOf(layer: Layer): Shift["movers"][number] {
  return { layer, start: layer.start, keys: heldKeys(Object.values(layer.keys).flat()) };
}

/** Moves the later keyframes of a clip that contains `at`, the time at which an edit removes or inserts time. */
function moveSpanned({ layer, props }: LongerClip, at: number, delta: number): void {
  for (const prop of props) {
    moveKeys(prop.moves, delta);
    const keys = [...keptKeys(prop, at, delta), ...prop.moves.map(({ key }) => key)];
    layer.keys[prop.prop] = keys.sort((a, b) => a.t - b.t);
  }
}

/**
 * Finds the clips and keyframes of the open composition that move when an edit removes time before `at` or inserts
 * time there. Nothing moves until `apply` is called. Each call starts from the original state, so `apply(0)` restores
 * it.
 */
export function shiftFrom(at: number, options: ShiftOptions): Shift {
  const { rowId, allRows = false, exclude = [], withLocked = false } = options;
  const edited = new Set(exclude);
  const free = Tracks.rows().filter(({ clips }) => withLocked || !clips.some(({ locked }) => locked));
  const rows = free
    .filter(({ id }) => allRows || id === rowId)
    .map(({ id, clips }) => ({ id, clips: clips.filter((clip) => !edited.has(clip.id)) }));
  const clips = rows.flatMap((row) => row.clips);
  const moving = new Set(clips.filter(({ start }) => start >= at - Tracks.EPS));
  const runsAcross = (clip: Layer) => !moving.has(clip) && clip.start + clip.dur > at + Tracks.EPS;

  const movers = Array.from(moving, moverOf);
  const across = allRows ? clips.filter(runsAcross).map((clip) => longerClipOf(clip, at)) : [];
  const spanners = across.filter((one) => one !== null);
  const limits = rows.map((row) => ({ id: row.id, least: limitOf(row.clips, moving) }));
  const limit = limits.reduce((most, one) => (one.least > most.least ? one : most), {
    id: null as string | null,
    least: NO_LIMIT,
  });
  return {
    movers,
    spanners,
    minDelta: limit.least,
    heldBy: limit.id,
    ownRow: free.some(({ id }) => id === rowId),
    apply(delta) {
      for (const { layer, start, keys } of movers) {
        layer.start = delta ? util.exactTime(start + delta) : start;
        moveKeys(keys, delta);
      }
      for (const spanner of spanners) moveSpanned(spanner, at, delta);
    },
  };
}
