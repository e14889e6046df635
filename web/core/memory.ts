import { App } from "./app";
import { type Ordered, OrderedList } from "./ordered";

export type MemoryKind = "drawing" | "media" | "history" | "buffers";

/** A module that keeps much data in memory and knows its size. */
export interface MemoryHolder extends Ordered {
  kind: MemoryKind;
  bytes(): number;
  /**
   * Frees data that can be created again. If `hard` is true, the user has asked for free memory, and old undo steps
   * may be deleted too.
   */
  free?(hard: boolean): void;
}

export const memoryHolders = new OrderedList<MemoryHolder>("Bộ nhớ");

export const canvasBytes = ({ width, height }: { width: number; height: number }): number =>
  width * height * 4;

/**
 * What is missing in a drawn picture. "detail": only fine detail, so the picture is good enough for the viewer.
 * "part": a part of the picture is still loading.
 */
export type Missing = "nothing" | "detail" | "part";

const GIB = 2 ** 30;
/** Assumed memory in gigabytes if the browser doesn't tell. */
const DEFAULT_MEMORY_GB = 4;
/** Memory above this many gigabytes isn't counted: other programs need some too. */
const MAX_MEMORY_GB = 8;
/** Fraction of the memory that all caches together may use. Tablets close pages that use much more. */
const CACHE_SHARE = { computer: 1 / 5, tablet: 1 / 12 };
/** Number of recent frames. A cached picture counts as visible if at least one of these frames has used it. */
export const VISIBLE_FRAMES = 10;

interface Entry {
  readonly cache: { forget(key: unknown): void };
  readonly key: unknown;
  readonly bytes: number;
  /** Number of the last frame that used this cache entry. */
  frame: number;
}

/** Entries of all caches, the least recently used first. */
const entries = new Set<Entry>();
let usedBytes = 0;
let frame = 0;
let isInFrame = false;

/** Returns a share of the device's memory in bytes. */
export function shareOfMemory(share: { computer: number; tablet: number }): number {
  const { deviceMemory = DEFAULT_MEMORY_GB } = (globalThis.navigator ?? {}) as { deviceMemory?: number };
  return Math.min(MAX_MEMORY_GB, deviceMemory) * GIB * (App.Touch?.on ? share.tablet : share.computer);
}

/** Returns the number of the frame that is being drawn or was drawn last. */
export const frameNumber = (): number => frame;

/** Call this before drawing. All drawing in the same script task belongs to one frame. */
export function beginFrame(): void {
  if (isInFrame) return;
  isInFrame = true;
  frame++;
  queueMicrotask(() => {
    isInFrame = false;
  });
}

function use(entry: Entry): void {
  entry.frame = frame;
  entries.delete(entry);
  entries.add(entry);
}

/**
 * Frees the least recently used entries of all caches until `bytes` more fit into the memory limit. Returns false if
 * only visible pictures are left; the caller should then use less memory if possible.
 */
export function makeRoom(bytes: number): boolean {
  const maxBytes = shareOfMemory(CACHE_SHARE) - bytes;
  for (const { cache, key, frame: last } of entries) {
    if (usedBytes <= maxBytes || frame - last < VISIBLE_FRAMES) break;
    cache.forget(key);
  }
  return usedBytes <= maxBytes;
}

export interface CacheDef<Key, Value> {
  id: string;
  kind: MemoryKind;
  bytes(thing: Value, key: Key): number;
  /** Frees resources that the browser would otherwise keep for longer. */
  free?(thing: Value, key: Key): void;
  /**
   * Receives the function `clear`, which empties the cache. Must arrange that `clear` is called when all entries
   * become invalid, for example when another project is opened.
   */
  until(clear: () => void): void;
  /**
   * Whether the memory overview that the user sees already counts this data under another entry. The data still
   * counts for the memory limit.
   */
  isCountedElsewhere?: boolean;
}

/** Empties a cache when another project is opened. Pass this function as the option `until` of the cache. */
export const untilReset = (clear: () => void): void =>
  void App.on("project:changed", ({ reset }) => reset && clear());

/**
 * A cache entry. It contains a cached thing, such as a drawn picture, and what must be known to decide whether this
 * thing can still be used.
 */
interface Kept<Value> extends Entry {
  readonly thing: Value;
  /** What couldn't be drawn yet, for example because media were still loading. */
  readonly missing: Missing;
  /** All values on which the picture depends. If one has changed, the picture is outdated. */
  readonly look: readonly unknown[];
}

/**
 * A cache for things that can be made again, such as drawn or decoded pictures. All caches share one memory limit.
 * Above it, the least recently used entries are freed, but never visible ones.
 */
export class MemoryCache<Key, Value> {
  readonly #kept = new Map<Key, Kept<Value>>();
  #bytes = 0;

  constructor(private readonly def: CacheDef<Key, Value>) {
    const { id, kind, isCountedElsewhere } = def;
    memoryHolders.add({
      id,
      kind,
      bytes: () => (isCountedElsewhere ? 0 : this.#bytes),
      free: () => this.#freeUnseen(),
    });
    def.until(() => this.clear());
  }

  get bytes(): number {
    return this.#bytes;
  }

  get size(): number {
    return this.#kept.size;
  }

  /** Returns what is cached under this key, such as a drawn picture, even if it is outdated. */
  at(key: Key): Value | undefined {
    return this.#kept.get(key)?.thing;
  }

  /**
   * Returns what is cached under this key, such as a drawn picture. `look`: all values on which the picture depends.
   *
   * Returns undefined if these values have changed since the picture was drawn, or if the picture lacks too much
   * because media were still loading.
   */
  get(key: Key, ...look: readonly unknown[]): Value | undefined {
    const kept = this.#kept.get(key);
    if (!kept?.look.every((value, i) => value === look[i])) return undefined;
    if (kept.missing !== "nothing" && !App.Renderer.isGoodEnough(kept.missing)) return undefined;
    use(kept);
    return kept.thing;
  }

  keys(): Key[] {
    return [...this.#kept.keys()];
  }

  /** Returns the number of frames since the entry was last used; infinite if there is none. */
  age(key: Key): number {
    return frame - (this.#kept.get(key)?.frame ?? Number.NEGATIVE_INFINITY);
  }

  /**
   * Marks the entry with this key as used in the current frame, so that it isn't freed. Returns false if there is no
   * entry.
   */
  markVisible(key: Key): boolean {
    const kept = this.#kept.get(key);
    if (kept) use(kept);
    return kept !== undefined;
  }

  /**
   * Stores `thing`, for example a drawn picture, and frees what was stored under the same key before. `missing` tells
   * which parts of a drawn picture couldn't be drawn yet. `look` contains all values on which the picture depends,
   * besides the key.
   */
  keep(key: Key, thing: Value, missing: Missing, ...look: readonly unknown[]): Value {
    const { def } = this;
    const before = this.#remove(key);
    if (before && before.thing !== thing) def.free?.(before.thing, key);
    const cache = this as { forget(key: unknown): void };
    const kept = { cache, key, thing, missing, look, bytes: def.bytes(thing, key), frame };
    this.#kept.set(key, kept);
    entries.add(kept);
    this.#count(kept.bytes);
    makeRoom(0);
    return thing;
  }

  /** Removes an entry without freeing it. The caller must free it or store it again. */
  take(key: Key): Value | undefined {
    return this.#remove(key)?.thing;
  }

  forget(key: Key): void {
    const kept = this.#remove(key);
    if (kept) this.def.free?.(kept.thing, key);
  }

  clear(): void {
    for (const key of this.keys()) this.forget(key);
  }

  #remove(key: Key): Kept<Value> | undefined {
    const kept = this.#kept.get(key);
    if (!kept) return undefined;
    this.#kept.delete(key);
    entries.delete(kept);
    this.#count(-kept.bytes);
    return kept;
  }

  #count(bytes: number): void {
    this.#bytes += bytes;
    usedBytes += bytes;
  }

  /** Frees all entries except those that the last frame has used. */
  #freeUnseen(): void {
    for (const key of this.keys()) if (this.age(key)) this.forget(key);
  }
}
