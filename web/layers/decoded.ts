import { canvasBytes, frameNumber, MemoryCache, makeRoom, untilReset, VISIBLE_FRAMES } from "../core/memory";
import { noteStep } from "../core/movement";
import { Renderer } from "../engine/renderer/api";
import { isForViewer } from "../engine/renderer/missing";

/**
 * A picture of an image layer, decoded in advance.
 *
 * Browsers decode pictures when they are drawn, and cache some hundred megabytes of them. Beyond that, they decode
 * every visible picture again for each frame, which takes seconds. So pictures that don't fit into the browser's
 * cache are decoded in the background and kept here.
 */
interface Entry {
  bytes: number;
  /** Number of the frame that showed the picture first. */
  firstFrame: number;
  /**
   * The picture, decoded in advance. Undefined if the browser decodes the picture itself when drawing it; null while
   * decoding is still under way.
   */
  bitmap?: ImageBitmap | null;
  /** Factor by which the decoded picture is smaller than the original. */
  reduced: number;
}

const MB = 1_048_576;
/** Bytes of decoded pictures that browsers reliably cache. */
const MAX_BROWSER_BYTES = 256 * MB;
/** Bytes that the browser can decode in one frame without a noticeable delay. */
const MAX_BYTES_PER_FRAME = 64 * MB;
/** Number of frames after which a picture that is no longer shown is removed from the cache. */
const MAX_HIDDEN_FRAMES = 600;
/** Number of pictures decoded at the same time. Each one uses a processor core. */
const DECODERS = 4;

/**
 * Cache of decoded pictures, by file. Layers and their image elements can't be the keys, because undo and loading
 * replace them.
 */
const entries = new MemoryCache<Blob, Entry>({
  id: "decoded-pictures",
  kind: "media",
  bytes: ({ bytes }) => bytes,
  free: ({ bitmap }) => bitmap?.close(),
  until: untilReset,
  // The memory overview counts the file of each image layer. It must not count the decoded pictures of these files as
  // well.
  isCountedElsewhere: true,
});

const isVisible = (file: Blob): boolean => entries.age(file) < VISIBLE_FRAMES;

const totalBytes = (list: readonly Entry[]): number => list.reduce((bytes, entry) => bytes + entry.bytes, 0);

const waiting: (() => Promise<void>)[] = [];
let decoding = 0;

function decodeNext(): void {
  if (decoding >= DECODERS) return;
  const work = waiting.shift();
  if (!work) return;
  decoding++;
  void work().finally(() => {
    decoding--;
    noteStep();
    Renderer.request();
    decodeNext();
  });
}

function decode(file: Blob, entry: Entry, { naturalWidth, naturalHeight }: HTMLImageElement): void {
  const size = {
    resizeWidth: Math.ceil(naturalWidth / entry.reduced),
    resizeHeight: Math.ceil(naturalHeight / entry.reduced),
    resizeQuality: "medium",
  } as const;
  const isWanted = () => entries.at(file) === entry;
  waiting.push(async () => {
    if (!isWanted()) return;
    // Decoding fails for SVG files, which only image elements can show. They are left to the browser.
    const bitmap = await createImageBitmap(file, entry.reduced > 1 ? size : {}).catch(() => undefined);
    if (isWanted()) entry.bitmap = bitmap;
    else bitmap?.close();
  });
  decodeNext();
}

/**
 * Whether the browser itself can decode and cache one more picture of this size without a noticeable delay. Otherwise,
 * the picture is decoded in the background.
 */
function canLeaveToBrowser(bytes: number): boolean {
  const shown = entries.keys().filter(isVisible);
  const leftToBrowser = shown.map((file) => entries.at(file)!).filter(({ bitmap }) => bitmap === undefined);
  const newPictures = leftToBrowser.filter(({ firstFrame }) => firstFrame === frameNumber());
  return (
    !leftToBrowser.length ||
    (totalBytes(leftToBrowser) + bytes <= MAX_BROWSER_BYTES &&
      totalBytes(newPictures) + bytes <= MAX_BYTES_PER_FRAME)
  );
}

function addEntry(file: Blob, picture: HTMLImageElement): Entry {
  for (const other of entries.keys()) if (entries.age(other) > MAX_HIDDEN_FRAMES) entries.forget(other);
  const bytes = canvasBytes({ width: picture.naturalWidth, height: picture.naturalHeight });
  const entry: Entry = { bytes, firstFrame: frameNumber(), reduced: 1 };
  if (canLeaveToBrowser(bytes)) return entries.keep(file, entry, "nothing");
  entry.bitmap = null;
  // If there isn't enough memory, the picture is decoded at half its size. Exports still use the full size.
  if (!makeRoom(bytes)) Object.assign(entry, { reduced: 2, bytes: bytes / 4 });
  entries.keep(file, entry, "nothing");
  decode(file, entry, picture);
  return entry;
}

/** Returns what to draw for a loaded picture. Returns null in the viewer while the picture is still being decoded. */
export function decoded(picture: HTMLImageElement, file: Blob | null | undefined): CanvasImageSource | null {
  if (!file) return picture;
  const known = entries.at(file);
  const entry = known && (known.bitmap !== undefined || isVisible(file)) ? known : addEntry(file, picture);
  entries.markVisible(file);
  const { bitmap, reduced } = entry;
  const isWhole = reduced === 1;
  if (!isForViewer()) return bitmap && isWhole ? bitmap : picture;
  if (bitmap === undefined) return picture;
  if (!bitmap) Renderer.reportMissing("part");
  else if (!isWhole) Renderer.reportMissing("detail");
  return bitmap;
}

/**
 * Keeps the decoded picture of a file that is needed again soon, although no layer draws the picture at the moment.
 */
export const staysDecoded = (file: Blob | null | undefined): void => void (file && entries.markVisible(file));
