import { App } from "../core/app";
import { canvasBytes, MemoryCache, untilReset } from "../core/memory";
import { noteStep } from "../core/movement";
import type { Layer, MediaItem } from "../core/records";
import { takingTurns } from "../core/turns";
import { mayRead } from "../engine/exchange";
import { readiness } from "../engine/frame-step/api";
import { Media } from "../engine/media/api";
import { currentFile } from "../engine/media/moved";
import type { PaintedPart, PaintedPartAnswer, PaintedPartRequest } from "./sparse-picture-worker";
import SparsePictureWorker from "./sparse-picture-worker?worker&inline";

/**
 * Finds the painted part of large, mostly transparent pictures, to draw only that part. Characters often consist of
 * one such picture for each body part. A worker does the search; until it has finished, the whole picture is drawn.
 */

/**
 * Only pictures that need at least this much memory are searched for transparent areas. Smaller ones are drawn
 * quickly anyway.
 */
const MIN_PICTURE_BYTES = 1 << 20;
/**
 * Larger pictures aren't searched for transparent areas, because the search decodes the picture a second time and
 * would need too much memory.
 */
const MAX_PICTURE_BYTES = 1 << 28;
/** Pictures of shorter layers aren't searched for transparent areas. The layer would end before the search does. */
const MIN_LAYER_SECONDS = 1;
/** File types that aren't searched for transparent areas, because they have none or have no fixed size. */
const UNSEARCHED_TYPES = /jpe?g|bmp|svg/;
/** Number of pictures that are searched for transparent areas at the same time. Each search uses a processor core. */
const MAX_PARALLEL = 2;
/** Milliseconds after which an idle worker is stopped to free its memory. */
const WORKER_IDLE_MS = 5000;

let worker: Worker | undefined;
let idle: ReturnType<typeof setTimeout> | undefined;
const pendingRequests = new Map<number, (part?: PaintedPart) => void>();
let lastNumber = 0;

function end(): void {
  worker?.terminate();
  worker = undefined;
  for (const answer of pendingRequests.values()) answer();
  pendingRequests.clear();
}

function startWorker(): Worker {
  const started = new SparsePictureWorker();
  started.onmessage = ({ data: { id, part } }: MessageEvent<PaintedPartAnswer>) => {
    pendingRequests.get(id)?.(part);
    pendingRequests.delete(id);
    noteStep();
    clearTimeout(idle);
    if (!pendingRequests.size) idle = setTimeout(end, WORKER_IDLE_MS);
  };
  started.onerror = (event) => {
    event.preventDefault();
    end();
  };
  return started;
}

function findPaintedPart(file: Blob): Promise<PaintedPart | undefined> {
  clearTimeout(idle);
  worker ??= startWorker();
  const id = lastNumber++;
  return new Promise((resolve) => {
    pendingRequests.set(id, resolve);
    worker!.postMessage({ id, file } satisfies PaintedPartRequest);
  });
}

const copyQueues = Array.from({ length: MAX_PARALLEL }, () => takingTurns());
let nextQueue = 0;

/**
 * For each large picture that is mostly transparent: a copy of the rectangle that contains all painted pixels.
 * Drawing this copy is faster than drawing the whole picture.
 */
const copies = new MemoryCache<SparsePicture, ImageBitmap>({
  id: "sheet-parts",
  kind: "drawing",
  bytes: canvasBytes,
  free(picture, { part }) {
    picture.close();
    delete part?.picture;
  },
  until: untilReset,
});

class SparsePicture {
  /**
   * The rectangle that contains all painted pixels of the picture, and a copy of these pixels. Undefined while the
   * picture is being searched, and if the whole picture must be drawn.
   */
  part?: PaintedPart;
  /** Resolves when the search for the painted pixels has ended. */
  whenSearched: Promise<void>;
  /**
   * The picture's file. The reference is weak: after a save, the file may belong to an outdated project file, which
   * must not stay in memory.
   */
  #file: WeakRef<Blob>;
  #isCopying = false;
  #isForgotten = false;

  constructor(file: Blob) {
    this.#file = new WeakRef(file);
    this.whenSearched = this.#copyPaintedPart(file);
  }

  forget(): void {
    this.#isForgotten = true;
    copies.forget(this);
  }

  /**
   * Whether this picture was read from `file`. Saving a project may replace the picture's file by another one with
   * the same content; returns true for the new file too.
   */
  isOf(file: Blob): boolean {
    const own = this.#file.deref();
    if (own === file) return true;
    if (!own || currentFile(own) !== file) return false;
    this.#file = new WeakRef(file);
    return true;
  }

  /**
   * Call this when the picture is shown. A large picture that is mostly transparent is drawn from a copy of its
   * painted part. If this copy was deleted to free memory, creates the copy again.
   */
  use(): void {
    const file = this.#file.deref();
    if (!copies.markVisible(this) && this.part?.box && !this.#isCopying && file)
      this.whenSearched = this.#copyPaintedPart(file);
  }

  #copyPaintedPart(file: Blob): Promise<void> {
    this.#isCopying = true;
    return copyQueues[nextQueue++ % MAX_PARALLEL]!(async () => {
      await mayRead();
      const part = this.#isForgotten ? undefined : await findPaintedPart(currentFile(file));
      this.#isCopying = false;
      if (this.#isForgotten) {
        part?.picture?.close();
        return;
      }
      this.part = part;
      if (part?.picture) copies.keep(this, part.picture, "nothing");
    });
  }
}

/**
 * Large pictures and their painted parts, by media id. Layers can't be the keys, because undo and loading replace
 * them.
 */
const sparsePictures = new Map<string, SparsePicture>();

function maybeSparse({ kind, width, height }: MediaItem, file: Blob): boolean {
  const bytes = canvasBytes({ width, height });
  return (
    kind === "image" &&
    bytes >= MIN_PICTURE_BYTES &&
    bytes <= MAX_PICTURE_BYTES &&
    !UNSEARCHED_TYPES.test(file.type)
  );
}

function sparsePictureOf({ type, data, dur }: Layer): SparsePicture | undefined {
  const item = type === "image" ? Media.get(data.mediaId) : undefined;
  if (!item?.file || !maybeSparse(item, item.file)) return undefined;
  const known = sparsePictures.get(item.id);
  if (known?.isOf(item.file)) return known;
  known?.forget();
  sparsePictures.delete(item.id);
  if (dur < MIN_LAYER_SECONDS) return undefined;
  const picture = new SparsePicture(item.file);
  sparsePictures.set(item.id, picture);
  return picture;
}

function usedSparsePicture(layer: Layer): SparsePicture | undefined {
  const picture = sparsePictureOf(layer);
  picture?.use();
  return picture;
}

/**
 * Returns the rectangle that contains all painted pixels of an image layer's picture. Returns undefined if the
 * picture has hardly any transparent areas or hasn't been searched yet.
 */
export const knownPart = (layer: Layer): PaintedPart | undefined => sparsePictureOf(layer)?.part;

/**
 * Returns the painted part of an image layer's picture, if only this part needs to be drawn. Returns undefined if the
 * whole picture must be drawn, for example while the part is still being searched.
 */
export function shownPart(layer: Layer): PaintedPart | undefined {
  const part = usedSparsePicture(layer)?.part;
  return part?.picture || !part?.box ? part : undefined;
}

// Before an export, wait until large pictures were searched for transparent areas. After the search, only their
// painted part is drawn, which looks slightly sharper. This difference must not appear in the middle of a film.
readiness.add({ id: "sheets", ready: (layer) => usedSparsePicture(layer)?.whenSearched });

App.on("media:replaced", () => {
  for (const [id, sparsePicture] of sparsePictures) {
    const file = Media.get(id)?.file;
    if (file && sparsePicture.isOf(file)) continue;
    sparsePicture.forget();
    sparsePictures.delete(id);
  }
});
