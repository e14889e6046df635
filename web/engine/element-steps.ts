import { noteStep } from "../core/movement";
import { limited } from "./time-limit";

/** Milliseconds between two looks at how many pictures an element has decoded. */
const LOOK_INTERVAL_MS = 250;

/** Events that tell that an element has read or found something. */
const STEP_EVENTS = ["progress", "loadedmetadata", "durationchange", "loadeddata", "seeked"];

const decodedPictures = (element: HTMLMediaElement): number =>
  element instanceof HTMLVideoElement ? element.getVideoPlaybackQuality().totalVideoFrames : 0;

/**
 * Waits for something that a paused media element does, such as a seek. Rejects when nothing in the program gets on
 * for `limit` milliseconds.
 *
 * The element's own steps count too. To show one picture, a browser decodes all pictures since the last keyframe. On a
 * slow computer this may take minutes, and the element emits no event meanwhile.
 */
export async function limitedForElement<T>(
  element: HTMLMediaElement,
  work: Promise<T>,
  limit: number,
): Promise<T> {
  const watching = new AbortController();
  for (const name of STEP_EVENTS) element.addEventListener(name, noteStep, { signal: watching.signal });
  let decoded = decodedPictures(element);
  const timer = setInterval(() => {
    const now = decodedPictures(element);
    if (now !== decoded) noteStep();
    decoded = now;
  }, LOOK_INTERVAL_MS);
  try {
    return await limited(work, limit, "");
  } finally {
    clearInterval(timer);
    watching.abort();
  }
}
