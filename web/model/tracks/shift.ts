import type { Keyframe, Layer } from "../../core/records";
import { util } from "../../core/util";
import { Anim } from "../anim/api";
import { type HeldKey, held, moveKeys } from "../anim/moving";
import { Tracks } from "./api";

/** What moves along when an edit takes time away or puts time in, as it stood when the edit began. */
export interface Shift {
  movers: { layer: Layer; start: number; keys: HeldKey[] }[];
  /** Clips that run across the edit point: they stay, and of their keyframes only the later ones move. */
  spanners: { layer: Layer; props: { prop: string; stays: Keyframe[]; moves: HeldKey[] }[] }[];
  /** The most negative shift that lets no clips overlap. */
  minDelta: number;
  /** The row that allows no more. */
  heldBy: string | null;
  /** The edited row takes part: no clip on it is locked. */
  ownRow: boolean;
  /** Shifts everything by so many seconds from where it stood when the edit began. */
  apply(delta: number): void;
}

export interface ShiftOptions {
  /** The row on which time is taken away or put in. */
  rowId?: string | null;
  /** The later clips of every row move, not of that one alone. */
  allRows?: boolean;
  /** Clips that are edited themselves. */
  exclude?: readonly string[];
  /** Rows with a locked clip move too. */
  withLocked?: boolean;
}

/** No row sets a limit. */
const FAR_BACK = -1e9;

type Spanner = Shift["spanners"][number];

/** The keyframes of a clip that runs across the edit point; null when none of them moves. */
function spannerOf(layer: Layer, at: number): Spanner | null {
  const props = Object.keys(layer.keys).flatMap((prop) => {
    const keys = Anim.sorted(layer, prop);
    const stays = keys.filter(({ t }) => t < at - Tracks.EPS);
    return stays.length < keys.length ? [{ prop, stays, moves: held(keys.slice(stays.length)) }] : [];
  });
  return props.length ? { layer, props } : null;
}

/** What stays of the earlier keyframes when those after the edit point move: the ones in removed time are gone. */
function keptKeys({ stays, moves }: Spanner["props"][number], at: number, delta: number): Keyframe[] {
  if (delta >= 0) return stays;
  const { EPS } = Tracks;
  const end = at + delta;
  const covered = (t: number) => t > end - 2 * EPS && moves.some(({ key }) => Math.abs(key.t - t) <= EPS);
  return stays.filter(({ t }) => t <= end + EPS && !covered(t));
}

/** How far each row lets its movers go back: up to the clip that stays before them, or to the start. */
function limitOf(clips: readonly Layer[], moving: ReadonlySet<Layer>): number {
  const ends = clips.filter((clip) => !moving.has(clip)).map(({ start, dur }) => start + dur);
  const starts = clips.filter((clip) => moving.has(clip)).map(({ start }) => start);
  return starts.length ? Math.min(0, Math.max(0, ...ends) - Math.min(...starts)) : FAR_BACK;
}

function moverOf(layer: Layer): Shift["movers"][number] {
  return { layer, start: layer.start, keys: held(Object.values(layer.keys).flat()) };
}

/** Only their later keyframes move. */
function moveSpanned({ layer, props }: Spanner, at: number, delta: number): void {
  for (const prop of props) {
    moveKeys(prop.moves, delta);
    const keys = [...keptKeys(prop, at, delta), ...prop.moves.map(({ key }) => key)];
    layer.keys[prop.prop] = keys.sort((a, b) => a.t - b.t);
  }
}

/**
 * Everything in the open composition that follows when time is taken away before `at`, or put in there. Nothing
 * moves until `apply` is called, which always reckons from how things stood at first: 0 puts everything back.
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
  const across = allRows ? clips.filter(runsAcross).map((clip) => spannerOf(clip, at)) : [];
  const spanners = across.filter((one) => one !== null);
  const limits = rows.map((row) => ({ id: row.id, least: limitOf(row.clips, moving) }));
  const limit = limits.reduce((most, one) => (one.least > most.least ? one : most), {
    id: null as string | null,
    least: FAR_BACK,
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
