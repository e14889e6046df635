import { App } from "../core/app";
import { memoryHolders } from "../core/memory";
import { Renderer } from "../engine/renderer/api";
import { isPassing } from "../engine/renderer/lacks";

/**
 * Browsers decode pictures while they draw them and keep them so, until those on show take some hundred megabytes. From
 * then on they decode each of them anew for every frame, which takes seconds. What doesn't fit any more, or comes too
 * much at once, is therefore decoded beside the page and kept here.
 */
interface Entry {
  bytes: number;
  /** The last frame that showed it. */
  used: number;
  /** Undefined for what is left to the browser, null while it is being decoded. */
  bitmap?: ImageBitmap | null;
  /** So many times smaller than the file's picture. */
  reduced: number;
}

const MB = 1_048_576;
/** What the browser surely keeps. */
const KEPT_BY_BROWSER = 256 * MB;
/** What it decodes in one frame without holding up the user's hand. */
const AT_ONCE = 64 * MB;
/** What is kept here at full size; anything more at half its size, as long as nobody exports it. */
const FULL_SIZE = ((navigator as { deviceMemory?: number }).deviceMemory ?? 2) * 192 * MB;
/** What was in one of so many frames is on show: pictures may change each other quickly. */
const ON_SHOW = 10;
/** After so many frames nobody waits for a picture to return. */
const GONE = 600;
/** Decoding takes a core each. */
const DECODERS = 4;

/** By their files: undo and loading replace layers and their elements. */
const entries = new Map<Blob, Entry>();
let frame = 0;
/** Left to the browser since this frame began. */
let fresh = 0;
let inFrame = false;

const sum = (which: (entry: Entry) => boolean): number =>
  [...entries.values()].reduce((bytes, entry) => bytes + (which(entry) ? entry.bytes : 0), 0);

function forget(which: (entry: Entry) => boolean): void {
  for (const [file, entry] of entries) {
    if (!which(entry)) continue;
    entry.bitmap?.close();
    entries.delete(file);
  }
}

const unusedFor =
  (frames: number) =>
  ({ used, bitmap }: Entry): boolean =>
    bitmap !== null && used < frame - frames;

/** Drawing is one piece of work: what runs after it belongs to the next frame. */
function countFrame(): void {
  if (inFrame) return;
  inFrame = true;
  frame++;
  fresh = 0;
  queueMicrotask(() => {
    inFrame = false;
  });
}

const waiting: (() => Promise<void>)[] = [];
let decoding = 0;

function decodeNext(): void {
  if (decoding >= DECODERS) return;
  const work = waiting.shift();
  if (!work) return;
  decoding++;
  void work().finally(() => {
    decoding--;
    Renderer.request();
    decodeNext();
  });
}

function decode(file: Blob, entry: Entry, { naturalWidth, naturalHeight }: HTMLImageElement): void {
  entry.bitmap = null;
  const held = () => sum(({ bitmap }) => bitmap !== undefined);
  if (held() > FULL_SIZE) forget(unusedFor(ON_SHOW));
  if (held() > FULL_SIZE) {
    entry.reduced = 2;
    entry.bytes /= 4;
  }
  const size = {
    resizeWidth: Math.ceil(naturalWidth / entry.reduced),
    resizeHeight: Math.ceil(naturalHeight / entry.reduced),
    resizeQuality: "medium",
  } as const;
  const isWanted = () => entries.get(file) === entry;
  waiting.push(async () => {
    if (!isWanted()) return;
    // Drawings of vectors are only understood by elements.
    const bitmap = await createImageBitmap(file, entry.reduced > 1 ? size : {}).catch(() => undefined);
    if (isWanted()) entry.bitmap = bitmap;
    else bitmap?.close();
  });
  decodeNext();
}

function admit(file: Blob, picture: HTMLImageElement): Entry {
  forget(unusedFor(GONE));
  const bytes = picture.naturalWidth * picture.naturalHeight * 4;
  const entry: Entry = { bytes, used: frame, reduced: 1 };
  const left = sum(({ bitmap, used }) => bitmap === undefined && used >= frame - ON_SHOW);
  entries.set(file, entry);
  const fits = left + bytes <= KEPT_BY_BROWSER && fresh + bytes <= AT_ONCE;
  if (fits || !left) fresh += bytes;
  else decode(file, entry, picture);
  return entry;
}

/** What to draw of a loaded picture; null on the viewer while there is too much to decode at once. */
export function decoded(picture: HTMLImageElement, file: Blob | null | undefined): CanvasImageSource | null {
  if (!file) return picture;
  countFrame();
  const known = entries.get(file);
  const entry =
    known && (known.bitmap !== undefined || known.used >= frame - ON_SHOW) ? known : admit(file, picture);
  entry.used = frame;
  const { bitmap, reduced } = entry;
  const isWhole = reduced === 1;
  if (!isPassing()) return bitmap && isWhole ? bitmap : picture;
  if (bitmap === undefined) return picture;
  if (!bitmap) Renderer.lacks("part");
  else if (!isWhole) Renderer.lacks("detail");
  return bitmap;
}

/** A picture that is on show without being drawn must not have to be decoded anew when it is. */
export function staysDecoded(file: Blob | null | undefined): void {
  const entry = file && entries.get(file);
  countFrame();
  if (entry) entry.used = frame;
}

memoryHolders.add({
  id: "decoded-pictures",
  kind: "media",
  // Every medium in use counts once as it is.
  bytes: () => 0,
  free: () => forget(unusedFor(ON_SHOW)),
});

App.on("project:changed", ({ reset }) => {
  if (reset) forget(() => true);
});
