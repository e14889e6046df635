import { canvasBytes, FRAMES_ON_SHOW, frameNumber, MemoryCache, makeRoom, untilReset } from "../core/memory";
import { Renderer } from "../engine/renderer/api";
import { isPassing } from "../engine/renderer/lacks";

/**
 * Browsers decode pictures while they draw them and keep them so, until those on show take some hundred megabytes. From
 * then on they decode each of them anew for every frame, which takes seconds. What doesn't fit any more, or comes too
 * much at once, is therefore decoded beside the page and kept here.
 */
interface Entry {
  bytes: number;
  /** The first frame that showed it. */
  since: number;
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
/** After so many frames nobody waits for a picture to return. */
const GONE = 600;
/** Decoding takes a core each. */
const DECODERS = 4;

/** By their files: undo and loading replace layers and their elements. */
const entries = new MemoryCache<Blob, Entry>({
  id: "decoded-pictures",
  kind: "media",
  bytes: ({ bytes }) => bytes,
  free: ({ bitmap }) => bitmap?.close(),
  until: untilReset,
  // Every medium in use counts once as it is.
  isToldElsewhere: true,
});

const isOnShow = (file: Blob): boolean => entries.age(file) < FRAMES_ON_SHOW;

const sum = (some: readonly Entry[]): number => some.reduce((bytes, entry) => bytes + entry.bytes, 0);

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
  const size = {
    resizeWidth: Math.ceil(naturalWidth / entry.reduced),
    resizeHeight: Math.ceil(naturalHeight / entry.reduced),
    resizeQuality: "medium",
  } as const;
  const isWanted = () => entries.at(file) === entry;
  waiting.push(async () => {
    if (!isWanted()) return;
    // Drawings of vectors are only understood by elements.
    const bitmap = await createImageBitmap(file, entry.reduced > 1 ? size : {}).catch(() => undefined);
    if (isWanted()) entry.bitmap = bitmap;
    else bitmap?.close();
  });
  decodeNext();
}

/** Whether the browser keeps one more picture, and decodes it in this frame without holding up the user. */
function isLeftToBrowser(bytes: number): boolean {
  const shown = entries.keys().filter(isOnShow);
  const left = shown.map((file) => entries.at(file)!).filter(({ bitmap }) => bitmap === undefined);
  const fresh = left.filter(({ since }) => since === frameNumber());
  return !left.length || (sum(left) + bytes <= KEPT_BY_BROWSER && sum(fresh) + bytes <= AT_ONCE);
}

function admit(file: Blob, picture: HTMLImageElement): Entry {
  for (const other of entries.keys()) if (entries.age(other) > GONE) entries.forget(other);
  const bytes = canvasBytes({ width: picture.naturalWidth, height: picture.naturalHeight });
  const entry: Entry = { bytes, since: frameNumber(), reduced: 1 };
  if (isLeftToBrowser(bytes)) return entries.keep(file, entry, "nothing");
  entry.bitmap = null;
  // Beside all that is on show it gets half its size, as long as nobody exports it.
  if (!makeRoom(bytes)) Object.assign(entry, { reduced: 2, bytes: bytes / 4 });
  entries.keep(file, entry, "nothing");
  decode(file, entry, picture);
  return entry;
}

/** What to draw of a loaded picture; null on the viewer while there is too much to decode at once. */
export function decoded(picture: HTMLImageElement, file: Blob | null | undefined): CanvasImageSource | null {
  if (!file) return picture;
  const known = entries.at(file);
  const entry = known && (known.bitmap !== undefined || isOnShow(file)) ? known : admit(file, picture);
  entries.nowShown(file);
  const { bitmap, reduced } = entry;
  const isWhole = reduced === 1;
  if (!isPassing()) return bitmap && isWhole ? bitmap : picture;
  if (bitmap === undefined) return picture;
  if (!bitmap) Renderer.lacks("part");
  else if (!isWhole) Renderer.lacks("detail");
  return bitmap;
}

/** A picture that is on show without being drawn must not have to be decoded anew when it is. */
export const staysDecoded = (file: Blob | null | undefined): void => void (file && entries.nowShown(file));
