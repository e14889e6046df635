import { App } from "./app";
import { type Ordered, OrderedList } from "./ordered";

export type MemoryKind = "drawing" | "media" | "history" | "buffers";

/** Somebody who keeps much in memory, and can tell how much. */
export interface MemoryHolder extends Ordered {
  kind: MemoryKind;
  bytes(): number;
  /** Gives back what can be made anew. `hard`: the user asked for it, also old undo steps may go. */
  free?(hard: boolean): void;
}

export const memoryHolders = new OrderedList<MemoryHolder>("Bộ nhớ");

export const canvasBytes = ({ width, height }: { width: number; height: number }): number =>
  width * height * 4;

/** What a drawn picture lacks: nothing, fineness that only lasting pictures need, or something still on its way. */
export type Lack = "nothing" | "detail" | "part";

const GIB = 2 ** 30;
/** Gigabytes: browsers tell no more than this of a computer's memory, and some tell nothing. */
const MOST_TOLD = 8;
const LIKELY = 4;
/** All caches together take this part of it. Tablets end pages that take much more. */
const SHARE = { computer: 1 / 5, tablet: 1 / 12 };
/** What was drawn in one of so many frames is on show: pictures may change each other quickly. */
export const FRAMES_ON_SHOW = 10;

interface Entry {
  readonly cache: { forget(key: unknown): void };
  readonly key: unknown;
  readonly bytes: number;
  /** The last frame that needed it. */
  frame: number;
}

/** What all caches hold, by its last use, the oldest first. */
const entries = new Set<Entry>();
let held = 0;
let frame = 0;
let isInFrame = false;

function limit(): number {
  const { deviceMemory = LIKELY } = (globalThis.navigator ?? {}) as { deviceMemory?: number };
  return Math.min(MOST_TOLD, deviceMemory) * GIB * (App.Touch?.on ? SHARE.tablet : SHARE.computer);
}

/** Each frame has its own. */
export const frameNumber = (): number => frame;

/** Told by whoever draws. One frame is one piece of work: what runs after it belongs to the next. */
export function frameBegins(): void {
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
 * Frees what was not needed for the longest time, whoever made it, until so many bytes more have room. False where all
 * the rest is on show.
 */
export function makeRoom(bytes: number): boolean {
  const most = limit() - bytes;
  for (const { cache, key, frame: last } of entries) {
    if (held <= most || frame - last < FRAMES_ON_SHOW) break;
    cache.forget(key);
  }
  return held <= most;
}

export interface CacheDef<Key, Thing> {
  id: string;
  kind: MemoryKind;
  bytes(thing: Thing, key: Key): number;
  /** Gives back what the browser would keep for longer. */
  free?(thing: Thing, key: Key): void;
  /** Calls `clear` whenever none of the things may be shown any more. */
  until(clear: () => void): void;
  /** Somebody else tells the user of this memory. */
  isToldElsewhere?: boolean;
}

/** For what is made of things that only the project knows. */
export const untilReset = (clear: () => void): void =>
  void App.on("project:changed", ({ reset }) => reset && clear());

interface Kept<Thing> extends Entry {
  readonly thing: Thing;
  readonly lack: Lack;
  readonly look: readonly unknown[];
}

/**
 * The home of everything that is kept in memory although it can be made anew: drawn and decoded pictures. All caches
 * share one limit. What they give back may be shown: it looks as asked and lacks nothing that is needed now.
 */
export class MemoryCache<Key, Thing> {
  readonly #kept = new Map<Key, Kept<Thing>>();
  #bytes = 0;

  constructor(private readonly def: CacheDef<Key, Thing>) {
    const { id, kind, isToldElsewhere } = def;
    memoryHolders.add({
      id,
      kind,
      bytes: () => (isToldElsewhere ? 0 : this.#bytes),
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

  /** The thing as it was kept, whether or not it may be shown. */
  at(key: Key): Thing | undefined {
    return this.#kept.get(key)?.thing;
  }

  /** The thing to be shown now, unless it was made of something that looked otherwise, or is not fine enough. */
  get(key: Key, ...look: readonly unknown[]): Thing | undefined {
    const kept = this.#kept.get(key);
    if (!kept?.look.every((value, i) => value === look[i])) return undefined;
    if (kept.lack !== "nothing" && !App.Renderer.suffices(kept.lack)) return undefined;
    use(kept);
    return kept.thing;
  }

  keys(): Key[] {
    return [...this.#kept.keys()];
  }

  /** How many frames have begun since one has needed the thing; infinite where there is none. */
  age(key: Key): number {
    return frame - (this.#kept.get(key)?.frame ?? Number.NEGATIVE_INFINITY);
  }

  /** The thing is on show, or soon will be, also when it needn't be drawn for that. False: there is none. */
  nowShown(key: Key): boolean {
    const kept = this.#kept.get(key);
    if (kept) use(kept);
    return kept !== undefined;
  }

  /**
   * Keeps a thing in the place of the one before, and makes room for it. `lack` is what `Renderer.lackOf` has told of its
   * drawing, `look` all that decides how it looks, beside the key.
   */
  keep(key: Key, thing: Thing, lack: Lack, ...look: readonly unknown[]): Thing {
    const { def } = this;
    const before = this.#remove(key);
    if (before && before.thing !== thing) def.free?.(before.thing, key);
    const cache = this as { forget(key: unknown): void };
    const kept = { cache, key, thing, lack, look, bytes: def.bytes(thing, key), frame };
    this.#kept.set(key, kept);
    entries.add(kept);
    this.#count(kept.bytes);
    makeRoom(0);
    return thing;
  }

  /** Hands the thing over: whoever takes it frees it or keeps it again. */
  take(key: Key): Thing | undefined {
    return this.#remove(key)?.thing;
  }

  forget(key: Key): void {
    const kept = this.#remove(key);
    if (kept) this.def.free?.(kept.thing, key);
  }

  clear(): void {
    for (const key of this.keys()) this.forget(key);
  }

  #remove(key: Key): Kept<Thing> | undefined {
    const kept = this.#kept.get(key);
    if (!kept) return undefined;
    this.#kept.delete(key);
    entries.delete(kept);
    this.#count(-kept.bytes);
    return kept;
  }

  #count(bytes: number): void {
    this.#bytes += bytes;
    held += bytes;
  }

  /** What the last frame has shown would only be made anew for the next one. */
  #freeUnseen(): void {
    for (const key of this.keys()) if (this.age(key)) this.forget(key);
  }
}
