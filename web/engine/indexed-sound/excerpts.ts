import type { MediaItem } from "../../core/records";
import { type Excerpt, excerptFrom, markBefore } from "./copies";

/** The short parts of a recording that an element plays while the whole recording is being copied. */
interface ExcerptState {
  latest?: Excerpt;
  isMaking: boolean;
}

const states = new WeakMap<HTMLMediaElement, ExcerptState>();
/**
 * Elements for which no short part of the recording (excerpt) could be copied or played. They wait until the whole
 * recording is copied.
 */
const withoutExcerpts = new WeakSet<HTMLMediaElement>();

/** Returns the excerpt that an element plays, or null if it plays a whole file. */
export function playedExcerpt(element: HTMLMediaElement): Excerpt | null {
  const latest = states.get(element)?.latest;
  return latest?.url === element.src ? latest : null;
}

/** Copies the part of the recording around a time in seconds, and then makes the element play this short copy. */
export async function playExcerpt(
  element: HTMLMediaElement,
  { file, soundMarks }: MediaItem,
  time: number,
): Promise<void> {
  const state = states.get(element) ?? { isMaking: false };
  const mark = soundMarks && markBefore(soundMarks, time);
  if (!(file && mark) || state.isMaking || withoutExcerpts.has(element)) return;
  states.set(element, state);
  const { src } = element;
  state.isMaking = true;
  const excerpt = await excerptFrom(file, mark);
  state.isMaking = false;
  if (!excerpt) withoutExcerpts.add(element);
  // While the short copy was being made, the element may have got a copy of the whole recording, or the file may have
  // been closed.
  if (!excerpt || element.src !== src) return;
  state.latest = excerpt;
  element.src = excerpt.url;
  element.currentTime = time;
}

/**
 * Call this if the browser can't play copies of short parts of a recording (excerpts). The element then waits until the
 * whole recording is copied.
 */
export const giveUpExcerpts = (element: HTMLMediaElement): void => void withoutExcerpts.add(element);
