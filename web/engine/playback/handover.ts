import { App } from "../../core/app";
import type { Layer } from "../../core/records";
import { heardGain } from "./layer-gain";
import { type ClipOccurrence, untilEnd, untilStart } from "./walk";

type Clip = readonly [Layer, ClipOccurrence];

/**
 * When a clip was cut into pieces, the player of each piece continues for at most this many seconds after the piece's
 * end.
 */
const MAX_SECONDS_AFTER_END = 0.15;
/**
 * Where a clip was cut, the recording goes on without a gap if the second piece begins at the place in the media file
 * where the first one ends. These two places may differ by less than this many seconds.
 */
const SAME_PLACE_SECONDS = 0.002;
/**
 * Two pieces of a recording are equally loud if their gains differ by less than this. Otherwise the change must be
 * heard at the cut.
 */
const SAME_GAIN = 0.01;
/**
 * Where a clip was cut, the player of the first piece continues until the second piece is heard. It only does so if its
 * time in the media file is wrong by less than this many seconds.
 */
const MAX_ERROR_SECONDS = 0.05;
/** After a player has started, its sound is heard once its time has advanced by this many seconds. */
const HEARD_AFTER_SECONDS = 0.005;
/**
 * While the sound changes from one player to the next, the gain of the old player falls. Once it has reached this
 * value, the old player can stop without a click.
 */
const FADED_GAIN = 0.05;

/**
 * Where a recording was cut, the sound changes from one player to another within this many seconds. Both play the same
 * sound a few milliseconds apart, which sounds hollow while both are heard.
 */
const SWITCH_SECONDS = 0.004;

export function switchGain(node: GainNode | undefined, gain: number): void {
  if (!node) return;
  const now = node.context.currentTime;
  const { value } = node.gain;
  node.gain.cancelScheduledValues(now);
  node.gain.setValueAtTime(value, now);
  node.gain.linearRampToValueAtTime(gain, now + SWITCH_SECONDS);
}

const placeOf = ([layer, { context }]: Clip): number => App.mediaTimeAt(layer, context.t);

/**
 * Whether a piece of a cut clip has just ended, but its player wasn't paused yet and so plays what follows in the media
 * file.
 */
function playsBeyondEnd([layer, occurrence]: Clip): boolean {
  const { element, context } = occurrence;
  if (context.active || element.paused || layer.reverse || !layer.rt.gain) return false;
  return (
    untilEnd(layer, occurrence) > -MAX_SECONDS_AFTER_END &&
    Math.abs(element.currentTime - placeOf([layer, occurrence])) < MAX_ERROR_SECONDS * App.clipSpeed(layer)
  );
}

const isContinuedBy =
  (ended: Clip) =>
  (next: Clip): boolean =>
    next[1].context.active &&
    next[0].data.mediaId === ended[0].data.mediaId &&
    !next[0].reverse &&
    App.clipSpeed(next[0]) === App.clipSpeed(ended[0]) &&
    Math.abs(placeOf(next) - placeOf(ended)) < SAME_PLACE_SECONDS &&
    Math.abs(heardGain(next[0], next[1].context) - heardGain(ended[0], ended[1].context)) < SAME_GAIN;

function isHeardNow([layer, occurrence]: Clip): boolean {
  const start = App.mediaTimeAt(layer, occurrence.context.t + untilStart(layer, occurrence));
  return (
    !occurrence.element.paused &&
    occurrence.element.currentTime > start + HEARD_AFTER_SECONDS * App.clipSpeed(layer)
  );
}

/**
 * Prevents crackling where a recording was cut but goes on without a gap. Players need some milliseconds to start, so
 * the player of the first clip continues until the player of the second clip is heard.
 *
 * Returns the factors by which the gains of the clips at such cuts must be multiplied now. As long as the result
 * contains a clip that has ended, its player must not be paused.
 */
export function sharesAtCuts(clips: ReadonlyMap<Layer, ClipOccurrence>): ReadonlyMap<Layer, number> {
  const gainFactors = new Map<Layer, number>();
  for (const ended of clips) {
    if (!playsBeyondEnd(ended)) continue;
    // Several clips may play the same recording at once. Each clip that has ended needs another clip that continues it,
    // so clips that already continue one are left out.
    const free = [...clips].filter(([layer]) => !gainFactors.has(layer));
    const next = free.find(isContinuedBy(ended));
    if (!next) continue;
    const share = isHeardNow(next) ? 1 : 0;
    if (share && ended[0].rt.gain!.gain.value < FADED_GAIN) continue;
    gainFactors.set(ended[0], 1 - share).set(next[0], share);
  }
  return gainFactors;
}
