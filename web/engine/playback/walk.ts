import { App } from "../../core/app";
import type { Layer } from "../../core/records";
import { util } from "../../core/util";
import { Inplace } from "../../model/inplace/api";
import { isVisual } from "../../model/layer";
import { Project } from "../../model/project/api";
import { hostedComp } from "../../model/project/nesting";
import { type NestingStep, type Place, walkWithin } from "../../model/project/within";
import { LAST_PICTURE_MARGIN_SECONDS } from "../exact-picture";
import { Renderer } from "../renderer/api";
import { assignPlayers, isSameTime } from "../stand-ins";
import { Engine, type EngineApi, type MediaWalkContext } from "./api";
import { runsAhead, soundAhead } from "./clock";
import { isHeard, isSilent, layerGain } from "./layer-gain";
import { restVoices, voiceOf } from "./voices";

App.clipSpeed = (layer) => {
  const speed = Number(layer?.speed);
  return Number.isFinite(speed) && speed > 0 ? speed : 1;
};

App.mediaTimeAt = (layer, t) => {
  const forward = (layer.srcOffset || 0) + (t - layer.start) * App.clipSpeed(layer);
  if (!layer.reverse) return forward;
  const length = Number(App.layerType(layer)?.mediaDuration?.(layer));
  return length > 0
    ? util.clamp(length - forward, 0, Math.max(0, length - LAST_PICTURE_MARGIN_SECONDS))
    : forward;
};

function isShown(layer: Layer, t: number, above: NestingStep | null): boolean {
  const only = above && App.layerType(above.layer)?.shownInside;
  return only ? only(above.layer, above.t) === layer : Renderer.isActive(layer, t);
}

/**
 * One occurrence of a clip with a media element. If a composition is nested several times, its clips occur several
 * times.
 *
 * `above`: the composition layer that contains this occurrence; null at the top level.
 */
export interface ClipOccurrence {
  element: HTMLMediaElement;
  context: MediaWalkContext;
  above: NestingStep | null;
  /** Seconds by which a sound is ahead of the playhead; 0 if missing. */
  ahead?: number;
  /**
   * Further places in which the same moment of the clip is heard now. `element` plays the sound of all these places, so
   * the volume in `context` is the sum of their volumes.
   */
  others?: readonly Occurrence[];
}
type Occurrence = Omit<ClipOccurrence, "element">;

/**
 * Returns the seconds until the clip and all compositions around it have started. The result is negative after the
 * start.
 */
export function untilStart(layer: Layer, { context, above }: Occurrence): number {
  let wait = layer.start - context.t;
  for (let outer = above; outer; outer = outer.above) wait = Math.max(wait, outer.layer.start - outer.t);
  return wait;
}

/** Returns the seconds until the clip or a composition around it ends. */
export function untilEnd(layer: Layer, { context, above }: Occurrence): number {
  let left = layer.start + layer.dur - context.t;
  for (let outer = above; outer; outer = outer.above)
    left = Math.min(left, outer.layer.start + outer.layer.dur - outer.t);
  return left;
}

/**
 * Returns when a clip starts next. `wait`: seconds until the start. `startsAt`: time of the start in the clip's own
 * composition.
 */
export function nextStart(layer: Layer, occurrence: Occurrence): { wait: number; startsAt: number } {
  const wait = untilStart(layer, occurrence);
  const { t } = occurrence.context;
  if (wait > 0 || !Engine.loop) return { wait, startsAt: t + wait };
  // The clip has already started, so `wait` is negative, and `time + wait` is the time at which it started. With looped
  // playback, the clip starts again after playback has reached the end and continued at time 0.
  const time = App.state.time + (occurrence.ahead ?? 0);
  const secondsAfterRestart = Math.max(0, wait + time);
  return { wait: Engine.maxTime() - time + secondsAfterRestart, startsAt: t - time + secondsAfterRestart };
}

/** Whether the clip will start sooner in the first of two occurrences than in the second. */
function isSooner(layer: Layer, first: Occurrence, second: Occurrence): boolean {
  const [firstWait, secondWait] = [untilStart(layer, first), untilStart(layer, second)];
  return firstWait > 0 && (secondWait <= 0 || firstWait < secondWait);
}

/**
 * If a composition is nested several times, different moments of a clip inside it may play at once. These are the
 * occurrences of one clip that play now, and the one that starts next.
 */
interface Occurrences {
  playing: Occurrence[];
  next: Occurrence | null;
}

/**
 * If a composition is nested twice, a clip in it may be heard twice at once. One media element then plays for both
 * occurrences, with the sum of their volumes.
 */
function joined(first: Occurrence, second: Occurrence): Occurrence {
  if (first.context.muted) return second;
  if (second.context.muted) return first;
  const context = { ...first.context, vol: first.context.vol + second.context.vol };
  return { ...first, context, others: [...(first.others ?? []), second] };
}

function addPlaying({ playing }: Occurrences, occurrence: Occurrence): void {
  const same = playing.findIndex((one) => isSameTime(one, occurrence));
  if (same < 0) playing.push(occurrence);
  else playing[same] = joined(playing[same]!, occurrence);
}

/**
 * Finds all places where the `wanted` clips are shown. A clip is shown in several places if its composition is nested
 * several times. `above` is the layer that shows the clip's composition. `place` is where the search begins; if
 * missing, it is the composition at the playhead.
 */
export function findOccurrences(
  wanted: (layer: Layer, above: NestingStep | null) => boolean,
  place?: Pick<Place, "layers" | "t">,
): Map<Layer, Occurrences> {
  const found = new Map<Layer, Occurrences>();
  Engine.walkMedia((layer, context, above) => {
    if (!wanted(layer, above)) return;
    const known = found.get(layer);
    const occurrences = known ?? { playing: [], next: null };
    if (!known) found.set(layer, occurrences);
    const one = { context, above };
    if (context.active) addPlaying(occurrences, one);
    else if (!occurrences.next || isSooner(layer, one, occurrences.next)) occurrences.next = one;
  }, place);
  return found;
}

/**
 * A clip can be shown several times, for example if its composition is nested twice. If it starts once more within this
 * many seconds, while it still plays, it gets a second media element beforehand.
 */
const PREPARED_SECONDS = 5;

/**
 * A clip occurs several times if its composition is nested several times. Returns the occurrences that need a media
 * element: all that play now, or the next one if none plays. The next one is also included if it begins soon, before
 * the playing ones have ended.
 */
function playedOccurrences(layer: Layer, { playing, next }: Occurrences): Occurrence[] {
  if (!next) return playing;
  if (!playing.length) return [next];
  const wait = untilStart(layer, next);
  if (wait <= 0 || wait > PREPARED_SECONDS || playing.some((one) => isSameTime(one, next))) return playing;
  const overlaps = playing.some((one) => untilEnd(layer, one) > wait + util.timeOfFrame(0.5));
  return overlaps ? [...playing, next] : playing;
}

const hasPlayer = (layer: Layer): boolean => Boolean(App.layerMedia(layer));

/**
 * A film may have a second player, which only plays its sound. It is opened this many seconds before the film starts.
 */
const OPENED_SECONDS = 5;
/**
 * The player that only plays a film's sound stays open for this many seconds after the film's end, because the end of
 * slow sound is heard late.
 */
const KEPT_AFTER_END_SECONDS = 1;

/**
 * Whether the separate player for a film's sound must be open: the film is heard now, will be heard soon, or was
 * heard a moment ago.
 */
function needsSoundPlayer(film: Layer, { playing, next }: Occurrences): boolean {
  if (playing.length || !next) return playing.length > 0;
  const { wait } = nextStart(film, next);
  const left = untilEnd(film, next);
  return (wait > 0 && wait < OPENED_SECONDS) || (left <= 0 && left > -KEPT_AFTER_END_SECONDS);
}

/**
 * Some devices play sound late, so sound must be sent to them before the playhead reaches it. Returns the time of the
 * sound that must be sent now, minus the time of the playhead, in seconds of the composition.
 */
function secondsAhead(): number {
  const { time } = App.state;
  const end = Engine.maxTime();
  const t = time + soundAhead();
  return (Engine.loop && t >= end ? t % end : t) - time;
}

/**
 * Some devices, such as wireless headphones, play sound late. Finds the sounds that must be sent to them now, before
 * the playhead reaches these sounds. The sound of a film is played by a separate element, which the result contains in
 * place of the film.
 */
function findEarlySounds(): Map<Layer, Occurrences> {
  const ahead = secondsAhead();
  const t = App.state.time + ahead;
  const isOver = t >= Engine.maxTime();
  const adapt = (one: Occurrence): Occurrence => ({
    ...one,
    ahead,
    context: { ...one.context, muted: one.context.muted || isOver },
  });
  const place = { layers: Inplace.hostData().layers, t: Inplace.hostTime(t) };
  const sounds = new Map<Layer, Occurrences>();
  const isWanted = (layer: Layer) =>
    hasPlayer(layer) && (!isVisual(layer) || (isHeard(layer) && !layer.reverse));
  for (const [layer, found] of findOccurrences(isWanted, place)) {
    const all = { playing: found.playing.map(adapt), next: found.next && adapt(found.next) };
    if (!isVisual(layer)) sounds.set(layer, all);
    else if (needsSoundPlayer(layer, all)) {
      const voice = voiceOf(layer);
      if (voice) sounds.set(voice, all);
    }
  }
  return sounds;
}

/**
 * Finds all clips with a media element.
 *
 * If the device plays sound late, sounds must be played before the playhead reaches them (`runsAhead`). The media
 * elements of films, which show the pictures, are then muted. Separate players play the sound of the films earlier.
 * `restVoices` pauses those of these players that aren't needed.
 */
function findClips(): Map<Layer, Occurrences> {
  if (!runsAhead()) {
    restVoices();
    return findOccurrences(hasPlayer);
  }
  const films = findOccurrences((layer) => hasPlayer(layer) && isVisual(layer));
  const sounds = findEarlySounds();
  restVoices(sounds.keys());
  return new Map([...[...films].map(([film, all]) => [{ ...film, muted: true }, all] as const), ...sounds]);
}

/**
 * Returns the clips that need a media element now, each with this element and the time that it plays. If a composition
 * is nested several times, a clip in it may need several elements. The result then also contains copies of the clip's
 * layer, each with an element of its own.
 */
export function clipOccurrences(): Map<Layer, ClipOccurrence> {
  const found = findClips();
  const played = new Map([...found].map(([layer, all]) => [layer, playedOccurrences(layer, all)]));
  const occurrences = new Map<Layer, ClipOccurrence>();
  for (const [layer, occurrence] of assignPlayers(played)) {
    if (!found.has(layer)) Project.ensureRt(layer);
    const element = App.layerMedia(layer);
    if (element) occurrences.set(layer, { ...occurrence, element });
  }
  return occurrences;
}

export const walk = {
  walkMedia(visit, place = { layers: Inplace.hostData().layers, t: Inplace.hostTime() }) {
    const whole: Omit<MediaWalkContext, "t"> = { active: true, muted: false, vol: 1 };
    walkWithin(place, whole, (layer, { t, above }, inherited) => {
      const active = inherited.active && isShown(layer, t, above);
      if (!hostedComp(layer)) {
        visit(layer, { ...inherited, t, active }, above);
        return null;
      }
      const muted = isSilent(layer, inherited) || !App.layerType(layer)?.hasAudio;
      return { active, muted, vol: inherited.vol * layerGain(layer, t, active) };
    });
  },
} satisfies Partial<EngineApi>;
