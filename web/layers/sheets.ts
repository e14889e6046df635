import { App } from "../core/app";
import { canvasBytes, MemoryCache, untilReset } from "../core/memory";
import type { Layer, MediaItem } from "../core/records";
import { takingTurns } from "../core/turns";
import { mayRead } from "../engine/exchange";
import { readiness } from "../engine/frame-step/api";
import { Media } from "../engine/media/api";
import { whereNow } from "../engine/media/moved";
import type { SheetAnswer, SheetOrder, SheetPart } from "./sheet-worker";
import SheetWorker from "./sheet-worker?worker&inline";

/**
 * Characters often come as a file for each part, as large as the whole picture and mostly empty. Of such sheets only the
 * painted part is drawn. A worker looks for it; until it is found, the sheet is drawn whole.
 */

/** Smaller pictures are drawn quickly as they are. */
const LEAST_BYTES = 1 << 20;
/** Larger ones take too much memory to be decoded once more. */
const MOST_BYTES = 1 << 28;
/** Seconds. Pictures of an animation take each other's place sooner than they could be looked at. */
const LASTING = 1;
/** These formats know no transparency, or no size of their own. */
const NO_SHEET = /jpe?g|bmp|svg/;
/** Decoding takes a core each. */
const AT_ONCE = 2;
/** Milliseconds after which the worker gives its memory back. */
const IDLE = 5000;

let worker: Worker | undefined;
let idle: ReturnType<typeof setTimeout> | undefined;
const orders = new Map<number, (part?: SheetPart) => void>();
let count = 0;

function end(): void {
  worker?.terminate();
  worker = undefined;
  for (const answer of orders.values()) answer();
  orders.clear();
}

function startWorker(): Worker {
  const started = new SheetWorker();
  started.onmessage = ({ data: { id, part } }: MessageEvent<SheetAnswer>) => {
    orders.get(id)?.(part);
    orders.delete(id);
    clearTimeout(idle);
    if (!orders.size) idle = setTimeout(end, IDLE);
  };
  started.onerror = (event) => {
    event.preventDefault();
    end();
  };
  return started;
}

function lookAt(file: Blob): Promise<SheetPart | undefined> {
  clearTimeout(idle);
  worker ??= startWorker();
  const id = count++;
  return new Promise((resolve) => {
    orders.set(id, resolve);
    worker!.postMessage({ id, file } satisfies SheetOrder);
  });
}

const lanes = Array.from({ length: AT_ONCE }, () => takingTurns());
let turn = 0;

/** The painted parts of sheets. */
const copies = new MemoryCache<Sheet, ImageBitmap>({
  id: "sheet-parts",
  kind: "drawing",
  bytes: canvasBytes,
  free(picture, { part }) {
    picture.close();
    delete part?.picture;
  },
  until: untilReset,
});

class Sheet {
  /** Absent until it is found, and where the whole picture is drawn. */
  part?: SheetPart;
  /** Ends when the worker has looked. */
  seen: Promise<void>;
  /** Not held: after a save it may be a part of an old project file. */
  #file: WeakRef<Blob>;
  #isLooking = false;
  #isForgotten = false;

  constructor(file: Blob) {
    this.#file = new WeakRef(file);
    this.seen = this.#look(file);
  }

  forget(): void {
    this.#isForgotten = true;
    copies.forget(this);
  }

  /** Saving puts media into other files, with the same pictures. */
  isOf(file: Blob): boolean {
    const own = this.#file.deref();
    if (own === file) return true;
    if (!own || whereNow(own) !== file) return false;
    this.#file = new WeakRef(file);
    return true;
  }

  /** It is on show: a copy that was given back is made anew. */
  use(): void {
    const file = this.#file.deref();
    if (!copies.nowShown(this) && this.part?.box && !this.#isLooking && file) this.seen = this.#look(file);
  }

  #look(file: Blob): Promise<void> {
    this.#isLooking = true;
    return lanes[turn++ % AT_ONCE]!(async () => {
      await mayRead();
      const part = this.#isForgotten ? undefined : await lookAt(whereNow(file));
      this.#isLooking = false;
      if (this.#isForgotten) {
        part?.picture?.close();
        return;
      }
      this.part = part;
      if (part?.picture) copies.keep(this, part.picture, "nothing");
    });
  }
}

/** By their media: undo and loading replace layers and their elements. */
const sheets = new Map<string, Sheet>();

function mayBeSheet({ kind, width, height }: MediaItem, file: Blob): boolean {
  const bytes = canvasBytes({ width, height });
  return kind === "image" && bytes >= LEAST_BYTES && bytes <= MOST_BYTES && !NO_SHEET.test(file.type);
}

function sheetOf({ type, data, dur }: Layer): Sheet | undefined {
  const item = type === "image" ? Media.get(data.mediaId) : undefined;
  if (!item?.file || !mayBeSheet(item, item.file)) return undefined;
  const known = sheets.get(item.id);
  if (known?.isOf(item.file)) return known;
  known?.forget();
  sheets.delete(item.id);
  if (dur < LASTING) return undefined;
  const sheet = new Sheet(item.file);
  sheets.set(item.id, sheet);
  return sheet;
}

function sheetInUse(layer: Layer): Sheet | undefined {
  const sheet = sheetOf(layer);
  sheet?.use();
  return sheet;
}

/** What has to be drawn of an image layer's picture; undefined: all of it, as far as is known. */
export const knownPart = (layer: Layer): SheetPart | undefined => sheetOf(layer)?.part;

/** The same for a layer that is on show now; undefined also while there is no copy of the part. */
export function shownPart(layer: Layer): SheetPart | undefined {
  const part = sheetInUse(layer)?.part;
  return part?.picture || !part?.box ? part : undefined;
}

// A film must not change its sharpness when a part is found on the way.
readiness.add({ id: "sheets", ready: (layer) => sheetInUse(layer)?.seen });

App.on("media:replaced", () => {
  for (const [id, sheet] of sheets) {
    const file = Media.get(id)?.file;
    if (file && sheet.isOf(file)) continue;
    sheet.forget();
    sheets.delete(id);
  }
});
