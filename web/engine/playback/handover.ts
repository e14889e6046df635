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
/** Two pieces play the same place of a recording if their times in its file differ by less than this many seconds. */
const SAME_PLACE_SECONDS = 0.002;
/**
 * Two pieces are equally loud if their gains differ by less than this. If they aren't, the player of the first piece
 * must stop exactly at the cut.
 */
const SAME_GAIN = 0.01;
/** The player of a piece only continues after the piece's end if its time is wrong by less than this many seconds. */
const MAX_ERROR_SECONDS = 0.05;
/** After a player has started, its sound is heard once its time has advanced by this many seconds. */
const HEARD_AFTER_SECONDS = 0.005;
/**
 * While the sound changes from one player to the next, the gain of the old player falls. Once it has reached this
 * value, the old player can stop without a click.
 */
const FADED_GAIN = 0.05;

/**
 * Seconds in which the sound changes from the player of one piece to that of the next. The change must be short: both
 * players play the same sound, a few milliseconds apart, which sounds hollow.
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

const goesOnIn =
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
 * Where a recording was cut but goes on without a gap, the player of the first piece plays on until the player of the
 * second one is heard. Players need some milliseconds to start, and this silence would be heard as a click.
 *
 * Returns the factors for the volume of the pieces on both sides of such cuts: 1 for the piece that is heard now, 0 for
 * the other one. The result contains no other clips. A piece that has ended must play on as long as the result contains
 * it.
 */
export function sharesAtCuts(clips: ReadonlyMap<Layer, ClipOccurrence>): ReadonlyMap<Layer, number> {
  const shares = new Map<Layer, number>();
  for (const ended of clips) {
    if (!playsBeyondEnd(ended)) continue;
    // Several clips may play the same recording at once. So each ended clip passes its sound on to a clip that has no
    // share yet.
    const withoutShare = [...clips].filter(([layer]) => !shares.has(layer));
    const next = withoutShare.find(goesOnIn(ended));
    if (!next) continue;
    const share = isHeardNow(next) ? 1 : 0;
    if (share && ended[0].rt.gain!.gain.value < FADED_GAIN) continue;
    shares.set(ended[0], 1 - share).set(next[0], share);
  }
  return shares;
}
