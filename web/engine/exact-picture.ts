import { loadNow } from "./loading";

/**
 * Times on the edge between two pictures are aimed this far into the later one. Many files round the times of
 * their pictures to milliseconds, and the browser would show the earlier one.
 */
export const INTO_PICTURE = 0.0008;
/** So long before the end of a file there still is a picture. */
export const LAST_MOMENT = 0.001;
/** The middle of the last picture at 120 per second, and inside it at any lower rate. */
const BEFORE_END = 0.004;
/**
 * The browser reports a seek before the new picture is there. A busy computer needs long for it; once a new one
 * has come, another would follow soon.
 */
const NO_PICTURE_LIMIT = 2000;
const NEXT_PICTURE_LIMIT = 300;
const SEEK_LIMIT = 8000;

/** From when to when in the file the picture lasts that an element shows. */
export interface PictureSpan {
  from: number;
  to: number;
}

function shownPicture(video: HTMLVideoElement): PictureSpan | null {
  try {
    const frame = new VideoFrame(video);
    const from = frame.timestamp / 1e6;
    const to = from + (frame.duration ?? 0) / 1e6;
    frame.close();
    return { from, to };
  } catch {
    return null;
  }
}

const lasts = (span: PictureSpan | null, t: number): boolean =>
  span !== null && span.from <= t + 0.0001 && t < span.to + 0.0001;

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

/** Where the last picture of an element begins, known once something after it was sought. */
const lastPictures = new WeakMap<HTMLVideoElement, number>();

/** Waits for the picture of that time; `before` is the beginning of the one shown before the seek. */
async function awaitPicture(video: HTMLVideoElement, t: number, before?: number): Promise<PictureSpan> {
  const start = performance.now();
  for (;;) {
    const shown = shownPicture(video);
    if (shown && (lasts(shown, t) || (shown.to <= t && shown.from === lastPictures.get(video)))) return shown;
    const limit = shown && shown.from !== before ? NEXT_PICTURE_LIMIT : NO_PICTURE_LIMIT;
    if (performance.now() - start > limit) {
      if (shown && shown.to <= t) lastPictures.set(video, shown.from);
      return shown ?? { from: t, to: t };
    }
    await nextPicture(video);
  }
}

/**
 * Brings the picture at a file time into a paused element, past the end the last one. Completes with the span
 * of the picture shown, which ends before `t` where the pictures end before the sound; null when that failed.
 */
export async function showPicture(
  video: HTMLVideoElement,
  t: number,
  limit = SEEK_LIMIT,
): Promise<PictureSpan | null> {
  loadNow(video);
  if (video.error || (video.readyState < 1 && !(await event(video, "loadedmetadata", limit)))) return null;
  const end = Number.isFinite(video.duration) ? video.duration : Number.POSITIVE_INFINITY;
  const target = Math.min(t, Math.max(0, end - BEFORE_END));
  const before = shownPicture(video);
  if (video.readyState >= 2 && !video.seeking && lasts(before, target)) return before;
  video.currentTime = target;
  if (!(await event(video, "seeked", limit))) return null;
  return awaitPicture(video, target, before?.from);
}

/** An element that only serves to take pictures from; it makes no sound. */
export function pictureElement(url: string): HTMLVideoElement {
  const video = document.createElement("video");
  Object.assign(video, { muted: true, playsInline: true, preload: "auto", src: url });
  return video;
}
