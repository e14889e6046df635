import { util } from "../core/util";
import { earliestTime, mayMissPictures, pictureStart } from "./decode/times";
import { noteStepsOf } from "./element-steps";
import { loadNow } from "./loading";
import { forgetNextSeek, noteEarliestTime, reachableTime } from "./seeking";
import { limited } from "./time-limit";

/**
 * Seconds added to a picture's start time when seeking to the picture. Many files round these times to milliseconds,
 * and without the addition the browser would show the previous picture.
 */
export const SEEK_OFFSET_SECONDS = 0.0008;
/** To show the last picture of a file, the program asks for the picture at this many seconds before the file's end. */
export const LAST_PICTURE_MARGIN_SECONDS = 0.001;
/**
 * Seeks stop this many seconds before the end of a file. That is the middle of the last picture at 120 frames per
 * second, and still within the last picture at any lower frame rate.
 */
const SEEK_MARGIN_SECONDS = 0.004;
/**
 * Start times that differ by less than this many seconds belong to the same picture. Files and browsers round them.
 */
const SAME_START_SECONDS = 0.0006;
/** Milliseconds between two checks of which picture an element shows. */
const CHECK_INTERVAL_MS = 20;
/**
 * After a seek, the program checks again and again whether the video shows the expected picture. After this many
 * checks, the picture counts as missing. Checks are counted instead of time, because a busy computer needs longer.
 */
const MAX_CHECKS_FOR_EXPECTED = 250;
/**
 * In some films, browsers show a neighbouring picture instead of the expected one after a seek. If the video still
 * shows the same picture as before the seek after this many checks, the program accepts this picture.
 */
const MAX_CHECKS_FOR_CHANGE = 100;
/**
 * In films in which browsers may show a neighbouring picture instead of the expected one, any new picture is accepted
 * after this many checks.
 */
const MAX_CHECKS_FOR_ANY_PICTURE = 15;
/** A seek has failed if the program makes no progress for this many milliseconds. */
export const SEEK_TIMEOUT_MS = 8000;

/** Returns the start time, in seconds, of the picture that the element shows; null if there is none. */
function shownPictureStart(video: HTMLVideoElement): number | null {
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
 * Whether drawing the element would taint the canvas, which then can't be read. Browsers treat an element that can't
 * read its file any more as cross-origin. After a decoding error, the element keeps its last picture and can still be
 * drawn.
 */
export const taintsCanvas = ({ error }: HTMLVideoElement): boolean =>
  error !== null && error.code !== MediaError.MEDIA_ERR_DECODE;

/** Elements that were drawn successfully since they opened their file. */
const drawnElements = new WeakSet<HTMLVideoElement>();
let probe: CanvasRenderingContext2D | undefined;

/**
 * Whether the element can be drawn. Its `readyState` doesn't tell: shortly after loading, it reports a picture that
 * can't be drawn yet, and during a seek it reports none, though the old one can be drawn. So one pixel is drawn as a
 * test.
 */
export function hasPicture(video: HTMLVideoElement): boolean {
  if (taintsCanvas(video)) return false;
  if (drawnElements.has(video)) return true;
  probe ??= util.h("canvas", { width: 1, height: 1 }).getContext("2d", { willReadFrequently: true })!;
  probe.clearRect(0, 0, 1, 1);
  probe.drawImage(video, 0, 0, 1, 1);
  if (!probe.getImageData(0, 0, 1, 1).data[3]) return false;
  drawnElements.add(video);
  video.addEventListener("emptied", () => drawnElements.delete(video), { once: true });
  return true;
}

const isSamePicture = (shown: number | null, begin: number | null): boolean =>
  shown !== null && begin !== null && Math.abs(shown - begin) < SAME_START_SECONDS;

/** Whether a paused video shows a picture that doesn't belong to its current time. */
export async function showsWrongPicture(video: HTMLVideoElement): Promise<boolean> {
  if (!(await mayMissPictures(video.currentSrc))) return false;
  const begin = await pictureStart(video.currentSrc, video.currentTime);
  const shown = shownPictureStart(video);
  return begin !== null && shown !== null && !isSamePicture(shown, begin);
}

/**
 * If a media element is later than the requested time by more than this many seconds after a seek, it may be unable to
 * show that time.
 */
const MISSED_SECONDS = 0.005;

/**
 * Some browsers can't show the beginning of some films, and seek to a later time than requested. Calls `onFound` once
 * it is known that this is the case for the element's film.
 */
export function watchReach(video: HTMLVideoElement, onFound: () => void): void {
  let requested = 0;
  const arrive = async () => {
    const { currentSrc } = video;
    if (video.currentTime < requested + MISSED_SECONDS) return;
    const earliest = await earliestTime(currentSrc);
    if (earliest <= requested || video.currentSrc !== currentSrc) return;
    noteEarliestTime(video, earliest);
    onFound();
  };
  video.addEventListener("emptied", () => {
    requested = 0;
  });
  // While the element seeks, `currentTime` is the requested time. Afterwards it is the time that the element has
  // reached.
  video.addEventListener("seeking", () => {
    requested = video.currentTime;
  });
  for (const event of ["loadeddata", "seeked"])
    video.addEventListener(event, () => void arrive().catch(() => {}));
}

/**
 * Resolves to true at the element's next event `name`. Resolves to false after an error, or if the program makes no
 * progress for `limit` milliseconds.
 */
async function nextEvent(video: HTMLVideoElement, name: string, limit: number): Promise<boolean> {
  const listening = new AbortController();
  const { signal } = listening;
  const event = new Promise<boolean>((resolve) => {
    video.addEventListener(name, () => resolve(true), { signal });
    video.addEventListener("error", () => resolve(false), { signal });
  });
  const endSteps = noteStepsOf(video);
  const happened = await limited(event, limit, "").catch(() => false);
  endSteps();
  listening.abort();
  return happened;
}

/**
 * Waits for the element's next picture, but not longer than `CHECK_INTERVAL_MS`: in a hidden page, browsers don't report
 * new pictures.
 */
function nextPicture(video: HTMLVideoElement): Promise<void> {
  return new Promise((resolve) => {
    const id = video.requestVideoFrameCallback(() => resolve());
    setTimeout(() => {
      video.cancelVideoFrameCallback(id);
      resolve();
    }, CHECK_INTERVAL_MS);
  });
}

/**
 * Waits until the video shows the picture that starts at `begin` seconds. In some films, browsers seek to a
 * neighbouring picture, so after a short wait any new picture is accepted. Resolves to false if the video shows no
 * picture at all.
 */
async function awaitPicture(
  video: HTMLVideoElement,
  begin: number | null,
  oldPictureStart: number | null,
): Promise<boolean> {
  const isSure = begin !== null && !(await mayMissPictures(video.currentSrc));
  for (let checks = 1; ; checks++) {
    const shown = shownPictureStart(video);
    if (isSamePicture(shown, begin)) return true;
    const maxChecks = shown === oldPictureStart ? MAX_CHECKS_FOR_CHANGE : MAX_CHECKS_FOR_ANY_PICTURE;
    if (checks > (isSure ? MAX_CHECKS_FOR_EXPECTED : maxChecks)) return shown !== null;
    await nextPicture(video);
  }
}

/**
 * Waits until the element can be drawn. The wait is limited, because a film that begins transparent never passes the
 * test of `hasPicture`.
 */
export async function awaitDrawing(video: HTMLVideoElement): Promise<void> {
  for (let checks = 0; !hasPicture(video) && checks < MAX_CHECKS_FOR_ANY_PICTURE; checks++)
    await nextPicture(video);
}

async function seekTo(video: HTMLVideoElement, t: number, limit: number): Promise<boolean> {
  loadNow(video);
  forgetNextSeek(video);
  if (video.error || (video.readyState < 1 && !(await nextEvent(video, "loadedmetadata", limit))))
    return false;
  const end = Number.isFinite(video.duration) ? video.duration : Number.POSITIVE_INFINITY;
  const target = reachableTime(video, Math.min(t, Math.max(0, end - SEEK_MARGIN_SECONDS)));
  const begin = await pictureStart(video.currentSrc, target);
  const oldPictureStart = shownPictureStart(video);
  if (video.readyState >= 2 && !video.seeking && isSamePicture(oldPictureStart, begin)) return true;
  video.currentTime = target;
  if (!(await nextEvent(video, "seeked", limit))) return false;
  // If the video showed no picture before the seek, the first picture that it shows may still belong to its old time.
  // `awaitPicture` must not take this picture for the new one.
  return awaitPicture(video, begin, oldPictureStart ?? shownPictureStart(video));
}

/**
 * Makes a paused video show its picture at `t` seconds after the start of the file. If `t` is after the end of the
 * file, the last picture is shown. Resolves to false if that fails.
 */
export async function showPicture(
  video: HTMLVideoElement,
  t: number,
  limit = SEEK_TIMEOUT_MS,
): Promise<boolean> {
  if (!(await seekTo(video, t, limit))) return false;
  await awaitDrawing(video);
  return true;
}
