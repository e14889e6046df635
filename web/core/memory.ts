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
/** Gigabytes of a computer whose browser doesn't tell how many there are. */
const LIKELY_MEMORY = 4;
/** What a computer has beyond so many gigabytes is left to others. */
const MOST_MEMORY = 8;
/** All caches together take this part of the memory. Tablets end pages that take much more. */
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

/** The things of all caches, those that were used longest ago first. */
const entries = new Set<Entry>();
let held = 0;
let frame = 0;
let isInFrame = false;

function limit(): number {
  const { deviceMemory = LIKELY_MEMORY } = (globalThis.navigator ?? {}) as { deviceMemory?: number };
  return Math.min(MOST_MEMORY, deviceMemory) * GIB * (App.Touch?.on ? SHARE.tablet : SHARE.computer);
}

/** The number of the frame that was begun last. */
export const frameNumber = (): number => frame;

/** Called by whoever begins to draw. All drawing until the running code ends belongs to one frame. */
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
 * Frees the things that were not needed for the longest time, whoever made them, until there is room for so many bytes.
 * False: all that is left is on show. Whoever can do without more memory asks here first.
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
  /** The things count in the limit, but somebody else already tells the user of their memory. */
  isToldElsewhere?: boolean;
}

/** For `until`: the things are made of layers and media, which another project doesn't have. */
export const untilReset = (clear: () => void): void =>
  void App.on("project:changed", ({ reset }) => reset && clear());

interface Kept<Thing> extends Entry {
  readonly thing: Thing;
  readonly lack: Lack;
  readonly look: readonly unknown[];
}

/**
 * Keeps things that can be made anew, such as drawn and decoded pictures. All caches share one limit: beyond it, the
 * things go that were not needed for the longest time, but nothing that is on show.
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

  /** The thing, if it may be shown now: it was kept with this look and lacks nothing that is needed. */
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

  /** Notes that the thing is on show or soon will be, also where it isn't drawn for that. False: there is none. */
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
