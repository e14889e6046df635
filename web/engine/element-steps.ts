import { noteStep } from "../core/movement";

/** Milliseconds between two looks at how many pictures an element has decoded. */
const LOOK_INTERVAL_MS = 250;

/** Events that tell that an element has loaded data or finished a seek. */
const STEP_EVENTS = ["progress", "loadedmetadata", "durationchange", "loadeddata", "seeked"];

const decodedPictures = (element: HTMLMediaElement): number =>
  element instanceof HTMLVideoElement ? element.getVideoPlaybackQuality().totalVideoFrames : 0;

/**
 * Reports progress while a media element loads its file or seeks, so that no time limit ends this work too early. Call
 * the returned function as soon as the element may play: a playing element would report progress forever.
 *
 * To show one picture, a browser decodes all pictures since the last keyframe. On a slow computer this may take
 * minutes, and the element emits no event meanwhile. So its decoded pictures are counted.
 */
export function noteStepsOf(element: HTMLMediaElement): () => void {
  const watching = new AbortController();
  for (const name of STEP_EVENTS) element.addEventListener(name, noteStep, { signal: watching.signal });
  let decoded = decodedPictures(element);
  const timer = setInterval(() => {
    const now = decodedPictures(element);
    if (now !== decoded) noteStep();
    decoded = now;
  }, LOOK_INTERVAL_MS);
  return () => {
    clearInterval(timer);
    watching.abort();
  };
}
