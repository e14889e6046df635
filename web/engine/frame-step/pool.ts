import { type FrameSource, VideoDecodeSource } from "../decode/api";
import { positionOf } from "../decode/film-pictures";
import { Media } from "../media/api";
import { allRuntimes } from "../stand-ins";
import type { LimitError } from "../time-limit";
import { type DecoderPool, FrameStep, type FrameStepApi, type PooledDecoder } from "./api";

/**
 * Tolerance for rounded times, in seconds. Without it, a decoder could seem to have passed the wanted picture
 * already.
 */
const ROUNDING_SECONDS = 0.0008;
/** Number of unused decoders that stay open. Each one holds pictures in memory. */
const MAX_IDLE_DECODERS = 6;

const entriesOf = ({ pool }: DecoderPool): PooledDecoder[] => [...pool.values()].flat();

function retire(decoders: DecoderPool, entry: PooledDecoder): void {
  entry.dropped = true;
  entry.src = null;
  for (const list of decoders.pool.values()) {
    const at = list.indexOf(entry);
    if (at >= 0) list.splice(at, 1);
  }
}

/** Closes every decoder, including those that are still opening. */
function emptyPool(decoders: DecoderPool): void {
  for (const entry of entriesOf(decoders)) {
    entry.dropped = true;
    entry.p.then((source) => source?.close()).catch(() => {});
  }
  decoders.pool.clear();
}

/**
 * Replaces all decoders after a timeout, since files that failed before may open now. Files that are still opening
 * have hung. They are refused from now on, as they would delay every frame.
 */
export function renewPool(decoders: DecoderPool): void {
  const hung = [...decoders.pool].filter(([, list]) => list.some(({ src, dropped }) => !src && !dropped));
  emptyPool(decoders);
  decoders.refused = new Set(hung.map(([key]) => key));
}

export function clearFrames(): void {
  for (const rt of allRuntimes()) if (rt.exportFrame) rt.exportFrame = null;
}

/**
 * Returns the free decoder with the nearest position before `mediaTime`. Decoders can't go back without a restart.
 */
function nearestDecoder(list: readonly PooledDecoder[], mediaTime: number): PooledDecoder | null {
  let best: PooledDecoder | null = null;
  let least = Number.POSITIVE_INFINITY;
  for (const entry of list) {
    if (entry.busy || entry.dropped || !entry.src) continue;
    const position = positionOf(entry.src);
    const last = position === undefined ? -1 : position / 1e6;
    if (last > mediaTime + ROUNDING_SECONDS || mediaTime - last >= least) continue;
    least = mediaTime - last;
    best = entry;
  }
  return best;
}

async function finishOpening(
  decoders: DecoderPool,
  key: string,
  entry: PooledDecoder,
  opening: Promise<FrameSource | null>,
): Promise<FrameSource | null> {
  try {
    const source = await opening;
    if (entry.dropped) return source;
    if (source) {
      entry.src = source;
      FrameStep.decStats.opens = (FrameStep.decStats.opens ?? 0) + 1;
    } else {
      retire(decoders, entry);
      decoders.refused.add(key);
    }
    return source;
  } catch (error) {
    retire(decoders, entry);
    if ((error as LimitError).aborted) throw error;
    return null;
  }
}

export const pool = {
  dec: null,
  decStats: { dec: 0, seek: 0, hw: null },

  openDecoders() {
    FrameStep.dec = { pool: new Map(), noWc: new Set(), refused: new Set(), hung: new Map() };
    FrameStep.decStats = { dec: 0, seek: 0, hw: null, opens: 0, reuse: 0, resets: 0 };
  },

  closeDecoders() {
    const { dec } = FrameStep;
    FrameStep.dec = null;
    if (dec) emptyPool(dec);
    clearFrames();
  },

  _decMediaKey: ({ id, data }) => (data.mediaId ? String(data.mediaId) : `layer:${id}`),

  async _borrowDecoder(layer, mediaTime, who, signal) {
    const { dec, decStats, TIMEOUT } = FrameStep;
    const key = FrameStep._decMediaKey(layer);
    if (!dec || dec.noWc.has(layer.id) || dec.refused.has(key)) return null;
    const list = dec.pool.get(key) ?? [];
    dec.pool.set(key, list);
    const free = nearestDecoder(list, mediaTime);
    if (free) {
      free.busy = true;
      decStats.reuse = (decStats.reuse ?? 0) + 1;
      return free.p;
    }
    const source = VideoDecodeSource.open(Media.get(layer.data.mediaId)?.url);
    const opening = FrameStep.guard(source, TIMEOUT.decodeOpen, `mở giải mã «${who}»`, signal);
    // If opening takes too long, the caller stops waiting. Close the decoder when it opens later, because nobody uses
    // it.
    opening.catch(() => source.then((late) => late?.close())).catch(() => {});
    const entry: PooledDecoder = { busy: true, src: null, dropped: false, p: Promise.resolve(null) };
    list.push(entry);
    entry.p = finishOpening(dec, key, entry, opening);
    return entry.p;
  },

  _releaseDecoders() {
    const { dec } = FrameStep;
    if (!dec) return;
    const entries = entriesOf(dec);
    const idle = entries.filter(({ busy, src }) => !busy && src);
    for (const entry of idle.slice(0, Math.max(0, idle.length - MAX_IDLE_DECODERS))) {
      entry.src?.close();
      retire(dec, entry);
    }
    for (const entry of entries) entry.busy = false;
  },

  _tallyResets() {
    const { dec, decStats } = FrameStep;
    decStats.resets = dec ? entriesOf(dec).reduce((sum, { src }) => sum + (src?._resets ?? 0), 0) : 0;
    return decStats.resets;
  },

  dropDecoder(layerId, source) {
    source.close();
    const { dec } = FrameStep;
    if (!dec) return;
    dec.noWc.add(layerId);
    for (const entry of entriesOf(dec)) if (entry.src === source) retire(dec, entry);
  },
} satisfies Partial<FrameStepApi>;
