import type { MediaItem } from "../../core/records";
import type { MediaKind } from "../../model/media-item";
import { noteStepsOf } from "../element-steps";
import { awaitDrawing } from "../exact-picture";
import { isEndlessPicture } from "../svg/check";
import { limited } from "../time-limit";
import { Media, type MediaApi } from "./api";
import { tellCutPicture } from "./damage";
import { completeItem, readToEnd, refuse } from "./understand";

/** A file counts as unreadable if the program makes no progress for this many milliseconds. */
const PROBE_TIMEOUT_MS = 15_000;
/**
 * Files recorded by browsers don't tell how long they are, so the media element reads them to their end to find out. It
 * emits no event meanwhile. Slow disks deliver at least this many bytes in a millisecond.
 */
const MIN_BYTES_PER_MS = 5000;
const THUMB_SIDE = 120;
/** Colour below transparent pictures. Black and white drawings are both visible on it. */
const THUMB_GROUND = "#c9ced8";
/** Time of the thumbnail in a film, in seconds. Many films begin black. */
const THUMB_SECONDS = 0.5;

type Done = (ok: boolean) => void;

/**
 * Calls `use` with the element's duration in seconds. The duration of files recorded by browsers is unknown until the
 * element seeks to the end.
 */
function withLength(item: MediaItem, element: HTMLMediaElement, use: (length: number) => void): void {
  if (element.duration !== Number.POSITIVE_INFINITY) {
    use(element.duration || 0);
    return;
  }
  const checkDuration = () => {
    if (!Number.isFinite(element.duration)) return;
    element.removeEventListener("durationchange", checkDuration);
    readToEnd.add(item);
    use(element.duration);
  };
  element.addEventListener("durationchange", checkDuration);
  element.currentTime = Number.MAX_SAFE_INTEGER;
}

/** Releases the element's decoder. */
function release(element: HTMLMediaElement): void {
  element.removeAttribute("src");
  element.load();
}

/**
 * Makes the thumbnail of a loaded picture. The browser decodes the file in the background: drawing the picture itself
 * would block the page for most of a second if it comes from a camera. Formats that can't be decoded that way, such
 * as SVG, are drawn nevertheless.
 */
async function thumbOf(picture: HTMLImageElement, item: MediaItem): Promise<string | undefined> {
  const { naturalWidth: width, naturalHeight: height } = picture;
  const bitmap = item.file && (await createImageBitmap(item.file).catch(() => undefined));
  if (!bitmap) tellCutPicture(item, width, height);
  const thumb = Media._thumb(bitmap ?? picture, width, height);
  bitmap?.close();
  return thumb;
}

function image(item: MediaItem, url: string, done: Done): () => void {
  const picture = new Image();
  picture.onload = async () => {
    const { naturalWidth: width, naturalHeight: height } = picture;
    const thumb = await thumbOf(picture, item);
    Object.assign(item, { width, height, duration: 0, thumb });
    done(true);
  };
  picture.onerror = () => done(false);
  void isEndlessPicture(item.file).then((isEndless) => {
    if (isEndless) done(false);
    else picture.src = url;
  });
  return () => {
    picture.onload = picture.onerror = null;
  };
}

function audio(item: MediaItem, url: string, done: Done): () => void {
  const element = document.createElement("audio");
  element.preload = "metadata";
  element.onerror = () => done(false);
  element.onloadedmetadata = () =>
    withLength(item, element, (duration) => {
      Object.assign(item, { width: 0, height: 0, duration });
      done(true);
    });
  element.src = url;
  const endSteps = noteStepsOf(element);
  return () => {
    endSteps();
    element.onerror = element.onloadedmetadata = null;
    release(element);
  };
}

function video(item: MediaItem, url: string, done: Done): () => void {
  const element = document.createElement("video");
  Object.assign(element, { muted: true, playsInline: true, preload: "auto" });
  const draw = async () => {
    // On a busy computer, the browser has no picture to draw yet, and the thumbnail would stay empty.
    await awaitDrawing(element);
    if (!element.onseeked) return;
    item.thumb = Media._thumb(element, element.videoWidth, element.videoHeight);
    done(true);
  };
  element.onerror = () => done(false);
  element.onloadedmetadata = () =>
    withLength(item, element, (duration) => {
      Object.assign(item, { width: element.videoWidth, height: element.videoHeight, duration });
      try {
        element.currentTime = Math.min(THUMB_SECONDS, duration / 2);
        element.onseeked = draw;
      } catch {
        done(true);
      }
    });
  element.src = url;
  const endSteps = noteStepsOf(element);
  return () => {
    endSteps();
    element.onerror = element.onloadedmetadata = element.onseeked = null;
    release(element);
  };
}

const PROBES: Record<MediaKind, typeof image> = { image, audio, video };

export const probe = {
  async _probe(item, quiet = false) {
    let release = () => {};
    const reading = new Promise<boolean>((done) => {
      release = PROBES[item.kind](item, item.url ?? "", done);
    });
    const limit = PROBE_TIMEOUT_MS + item.size / MIN_BYTES_PER_MS;
    const outcome = await limited(reading, limit, "").catch(() => "late");
    release();
    if (outcome === true) return completeItem(item);
    return quiet ? false : refuse(item, outcome === "late");
  },

  _thumb(source, w, h) {
    try {
      const scale = THUMB_SIDE / Math.max(w, h, 1);
      const canvas = document.createElement("canvas");
      canvas.width = Math.max(1, Math.round(w * scale));
      canvas.height = Math.max(1, Math.round(h * scale));
      // The canvas is read right away, which would be slow if it were on the graphics card.
      const ctx = canvas.getContext("2d", { willReadFrequently: true });
      if (!ctx) return undefined;
      ctx.fillStyle = THUMB_GROUND;
      ctx.fillRect(0, 0, canvas.width, canvas.height);
      ctx.drawImage(source, 0, 0, canvas.width, canvas.height);
      return canvas.toDataURL("image/jpeg", 0.7);
    } catch {
      return undefined;
    }
  },
} satisfies Partial<MediaApi>;
