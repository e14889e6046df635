import { util } from "../core/util";
import { firstBegin, pictureBegin } from "./decode/times";
import { loadNow } from "./loading";
import { forgetNextSeek } from "./seeking";

/**
 * Times on the edge between two pictures are aimed this far into the later one. Many files round the times of
 * their pictures to milliseconds, and the browser would show the earlier one.
 */
export const INTO_PICTURE = 0.0008;
/** So long before the end of a file there still is a picture. */
export const LAST_MOMENT = 0.001;
/** The middle of the last picture at 120 per second, and inside it at any lower rate. */
const BEFORE_END = 0.004;
/** Files and browsers round the beginnings of pictures. */
const SAME = 0.0006;
/**
 * The browser reports a seek before the new picture is there, and may show others on the way. A busy computer needs
 * long for it. Where the browser may keep to another one, it would follow soon once a new one has come.
 */
const PICTURE_LIMIT = 2000;
const NEXT_PICTURE_LIMIT = 300;
export const SEEK_LIMIT = 8000;

/** When the picture begins that an element shows. */
function shownBegin(video: HTMLVideoElement): number | null {
  try {
    const frame = new VideoFrame(video);
    const { timestamp } = frame;
    frame.close();
    return timestamp / 1e6;
  } catch {
    return null;
  }
}

/**
 * An element that can't read its file any more counts as foreign, and marks every canvas into which it is drawn. One
 * that has only met a damaged place keeps its last picture.
 */
export const isForeign = ({ error }: HTMLVideoElement): boolean =>
  error !== null && error.code !== MediaError.MEDIA_ERR_DECODE;

/** Those that have drawn something since they opened their file. */
const drawn = new WeakSet<HTMLVideoElement>();
let probe: CanvasRenderingContext2D | undefined;

/**
 * Whether an element can be drawn. For a moment it can't, though it reports a picture and hands it out as a frame;
 * and while it seeks it can, though it reports none. So one pixel of it is drawn.
 */
export function hasPicture(video: HTMLVideoElement): boolean {
  if (isForeign(video)) return false;
  if (drawn.has(video)) return true;
  probe ??= util.h("canvas", { width: 1, height: 1 }).getContext("2d", { willReadFrequently: true })!;
  probe.clearRect(0, 0, 1, 1);
  probe.drawImage(video, 0, 0, 1, 1);
  if (!probe.getImageData(0, 0, 1, 1).data[3]) return false;
  drawn.add(video);
  video.addEventListener("emptied", () => drawn.delete(video), { once: true });
  return true;
}

const same = (shown: number | null, begin: number | null): boolean =>
  shown !== null && begin !== null && Math.abs(shown - begin) < SAME;

/**
 * Whether a resting element shows another picture than the one of its time. Only in films whose first picture comes
 * later than their first data, such as many that are stored in fragments, browsers miss the pictures right behind a
 * key frame when they seek.
 */
export async function showsWrong(video: HTMLVideoElement): Promise<boolean> {
  if (!(await firstBegin(video.currentSrc))) return false;
  const begin = await pictureBegin(video.currentSrc, video.currentTime);
  const shown = shownBegin(video);
  return begin !== null && shown !== null && !same(shown, begin);
}

/** Completes with the element's next event of that name; false after an error or the limit. */
function event(video: HTMLVideoElement, name: string, limit: number): Promise<boolean> {
  return new Promise((resolve) => {
    const listening = new AbortController();
    const settle = (ok: boolean) => {
      clearTimeout(timer);
      listening.abort();
      resolve(ok);
    };
    const timer = setTimeout(() => settle(false), limit);
    video.addEventListener(name, () => settle(true), { signal: listening.signal });
    video.addEventListener("error", () => settle(false), { signal: listening.signal });
  });
}

/** The browser tells of new pictures only while the page is visible; otherwise a short wait has to do. */
function nextPicture(video: HTMLVideoElement): Promise<void> {
  return new Promise((resolve) => {
    const id = video.requestVideoFrameCallback(() => resolve());
    setTimeout(() => {
      video.cancelVideoFrameCallback(id);
      resolve();
    }, 20);
  });
}

/** Waits for the picture with that beginning, or for any new one where the browser shows another. */
async function awaitPicture(
  video: HTMLVideoElement,
  begin: number | null,
  before: number | null,
): Promise<boolean> {
  const start = performance.now();
  const isSure = begin !== null && !(await firstBegin(video.currentSrc));
  for (;;) {
    const shown = shownBegin(video);
    if (same(shown, begin)) return true;
    const limit = shown === before || isSure ? PICTURE_LIMIT : NEXT_PICTURE_LIMIT;
    if (performance.now() - start > limit) return shown !== null;
    await nextPicture(video);
  }
}

/** Of films that begin transparent it can't be told when they are drawn. */
async function awaitDrawing(video: HTMLVideoElement): Promise<void> {
  const start = performance.now();
  while (!hasPicture(video) && performance.now() - start < NEXT_PICTURE_LIMIT) await nextPicture(video);
}

async function seekTo(video: HTMLVideoElement, t: number, limit: number): Promise<boolean> {
  loadNow(video);
  forgetNextSeek(video);
  if (video.error || (video.readyState < 1 && !(await event(video, "loadedmetadata", limit)))) return false;
  const end = Number.isFinite(video.duration) ? video.duration : Number.POSITIVE_INFINITY;
  const target = Math.min(t, Math.max(0, end - BEFORE_END));
  const begin = await pictureBegin(video.currentSrc, target);
  const before = shownBegin(video);
  if (video.readyState >= 2 && !video.seeking && same(before, begin)) return true;
  video.currentTime = target;
  if (!(await event(video, "seeked", limit))) return false;
  // An element without a picture so far may have got that of the place where it was.
  return awaitPicture(video, begin, before ?? shownBegin(video));
}

/** Brings the picture at a file time into a paused element, past the end the last one; false when that failed. */
export async function showPicture(video: HTMLVideoElement, t: number, limit = SEEK_LIMIT): Promise<boolean> {
  if (!(await seekTo(video, t, limit))) return false;
  await awaitDrawing(video);
  return true;
}
