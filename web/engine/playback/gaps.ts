import { Media, type SoundGap } from "../media/api";
import { hasPendingSeek } from "../seeking";

/**
 * Media elements ignore gaps in a sound: they play what follows at once, and so too early by the length of the gap.
 * If the sound is early by more than this many seconds, the element must seek.
 */
const MAX_LEAD_SECONDS = 0.05;
/** An element doesn't seek more often than this, in seconds of its file, because each seek interrupts the playback. */
const MIN_SECONDS_BETWEEN_SEEKS = 0.5;

/**
 * If a gap in the sound is longer than this, the element is muted during the gap, because what it plays belongs to a
 * later time. Muting shorter ones would only cut holes into words.
 */
const MIN_MUTED_SECONDS = 0.2;

/** The part of its file that each element has played since its last start or seek, in seconds. */
const playedParts = new WeakMap<HTMLMediaElement, { from: number; to: number }>();

/**
 * What a media element must do because of the gaps in its sound, which it skips. `gap`: be silent, because it is in a
 * gap or right behind one. `early`: seek, because it plays the sound after a gap too early.
 */
export type GapState = "none" | "gap" | "early";

/**
 * Returns how many seconds of a gap a media element has skipped. It plays the sound after the gap too early by this
 * time. `from`: time in the file at which the element has started to play.
 */
const skippedSeconds = (gap: SoundGap, from: number): number =>
  gap.to - (from < gap.to ? Math.max(from, gap.from) : gap.from);

/**
 * Returns what a playing element must do now because of gaps in its sound. Call this with each frame. `mediaId`: the
 * medium that the element plays. `target`: the time in the file that should be heard now. `isCopyComing`: whether a
 * copy without gaps will soon be heard instead. Until then, silence is better than a sound from a wrong place.
 */
export function followGaps(
  element: HTMLMediaElement,
  mediaId: unknown,
  target: number,
  isCopyComing: boolean,
): GapState {
  const gaps = Media.get(mediaId as string)?.peaks?.gaps;
  if (!gaps?.length) return "none";
  const before = playedParts.get(element);
  const isFresh = !before || element.paused || hasPendingSeek(element) || target < before.to;
  const from = isFresh ? target : before.from;
  playedParts.set(element, { from, to: target });
  const passed = gaps.filter((gap) => gap.from <= target && gap.back > from);
  const lead = passed.reduce((sum, gap) => sum + skippedSeconds(gap, from), 0);
  if (lead <= MAX_LEAD_SECONDS) return "none";
  const last = passed.at(-1)!;
  if (last.to > target) return last.to - last.from < MIN_MUTED_SECONDS ? "none" : "gap";
  if (last.back > target || target - from < MIN_SECONDS_BETWEEN_SEEKS)
    return isCopyComing && lead >= MIN_MUTED_SECONDS ? "gap" : "none";
  playedParts.set(element, { from: target, to: target });
  return "early";
}
