import type { Layer, MediaItem } from "../../core/records";
import { discardCopy, filledCopy, isFilledCopy, readyFilledCopy } from "../indexed-sound/copies";
import { addPlayer } from "../indexed-sound/players";
import { Media } from "../media/api";
import { attempt, hasPendingSeek, pauseElement } from "../seeking";
import { Engine } from "./api";
import { isHeard } from "./layer-gain";
import { entranceOf } from "./slow-sound";
import { stereoSource } from "./stereo-source";
import { isVoice } from "./voices";
import type { ClipOccurrence } from "./walk";

/**
 * Plays the sound of a film that has gaps. Video elements leave out the gaps, so what follows would be heard too early.
 * The audio element plays a copy in which the gaps are filled, while the video element only shows the pictures.
 */
interface FilmSound {
  audio: HTMLAudioElement;
  /**
   * Volume of the video element (`film`), and of the audio element with the copied sound (`copy`). Undefined until the
   * film is played.
   */
  volumes?: { film: GainNode; copy: GainNode };
  /** Whether the audio element is heard instead of the video element. */
  isHeard: boolean;
}

const filmSounds = new WeakMap<HTMLMediaElement, FilmSound>();

/**
 * Films for which a copy of the sound was requested, in which silence fills the gaps (times without sound data). True:
 * the film was known to have gaps. False: the film is first searched for gaps, and only copied if it has some.
 */
const requestedCopies = new WeakMap<Blob, boolean>();
/** Films with gaps in their sound, while a copy of the sound is being made in which silence fills the gaps. */
const copiesInProgress = new WeakSet<Blob>();

/**
 * Gaps in the sound of a film are usually found while its waveform is made. For films of more seconds than this, that
 * takes long, so their files are searched for gaps separately.
 */
const LONG_SECONDS = 300;
/**
 * Seconds in which one of the two elements, video or audio, becomes silent and the other one audible. Both play the
 * same sound, so the change can be short.
 */
const CHANGE_SECONDS = 0.03;
/**
 * The user hears the audio element instead of the video element as soon as the audio element's time is wrong by less
 * than this many seconds.
 */
const MAX_ERROR_SECONDS = 0.045;

/**
 * Returns the address of a copy of the film's sound in which the gaps are filled, or null as long as there is none. The
 * first call starts making the copy for this video element.
 *
 * Gaps are found when the sound is read for its waveform for the first time. That takes minutes for long films, and
 * doesn't happen to films that are only in nested compositions. The files of these films are searched for gaps here.
 */
function copyFor(
  video: HTMLMediaElement,
  { file, hasSoundGaps, duration = 0 }: Partial<MediaItem>,
  isNested: boolean,
): string | null {
  const areKnown = Boolean(hasSoundGaps);
  const mustLook = hasSoundGaps === undefined && (isNested || duration > LONG_SECONDS);
  if (!file || !(areKnown || mustLook)) return null;
  const ready = readyFilledCopy(file);
  if (ready || requestedCopies.get(file) === areKnown) return ready;
  requestedCopies.set(file, areKnown);
  if (areKnown) copiesInProgress.add(file);
  void filledCopy(file, areKnown).then((copy) => {
    copiesInProgress.delete(file);
    if (!copy) return;
    requestedCopies.delete(file);
    // Copies of sounds are deleted if no media element has them open. So open this one, even if the film isn't shown
    // any more.
    if (video.hasAttribute("src")) openCopy(video, copy.url);
    if (Engine._started) Engine.syncMedia(Engine.playing);
  });
  return null;
}

/** Lets the user hear either the audio element (if `isHeard` is true) or the video element. */
function hear(sound: FilmSound, isHeard: boolean): void {
  sound.isHeard = isHeard;
  if (!sound.volumes) return;
  const { film, copy } = sound.volumes;
  const now = film.context.currentTime;
  for (const [node, share] of [
    [film, isHeard ? 0 : 1],
    [copy, isHeard ? 1 : 0],
  ] as const) {
    node.gain.cancelScheduledValues(now);
    node.gain.setValueAtTime(node.gain.value, now);
    node.gain.linearRampToValueAtTime(share, now + CHANGE_SECONDS);
  }
}

function close(sound: FilmSound): void {
  hear(sound, false);
  sound.audio.removeAttribute("src");
  sound.audio.load();
}

/** Creates the audio element that plays a film's sound without gaps, while the video element shows the pictures. */
function newSound(video: HTMLMediaElement): FilmSound {
  const audio = new Audio();
  audio.preload = "auto";
  const sound: FilmSound = { audio, isHeard: false };
  // When the film is paused or closed, its sound is paused or closed too.
  video.addEventListener("pause", () => pauseElement(audio));
  video.addEventListener("emptied", () => close(sound));
  audio.addEventListener("error", () => {
    const { src } = audio;
    close(sound);
    // The copy of the film's sound can't be played. The next time the film is played, a new copy is made, unless too
    // many copies have failed.
    discardCopy(src);
  });
  filmSounds.set(video, sound);
  return sound;
}

function openCopy(video: HTMLMediaElement, url: string): HTMLAudioElement {
  const { audio } = filmSounds.get(video) ?? newSound(video);
  if (audio.hasAttribute("src")) return audio;
  audio.src = url;
  addPlayer(audio);
  return audio;
}

/** Returns the audio element that plays the sound of a clip's film, or null if the video element does it. */
export function filmSoundOf(
  layer: Layer,
  { element: video, above }: ClipOccurrence,
): HTMLAudioElement | null {
  const playsFilm = video instanceof HTMLVideoElement || isVoice(layer);
  if (!playsFilm || layer.reverse || !isHeard(layer) || !video.hasAttribute("src")) return null;
  const known = filmSounds.get(video);
  if (known?.audio.hasAttribute("src")) return known.audio;
  const url = copyFor(video, Media.get(layer.data.mediaId) ?? {}, above !== null);
  return url ? openCopy(video, url) : null;
}

/** Whether the user hears this element's sound with the gaps filled by silence. */
export const hasFilledGaps = (element: HTMLMediaElement): boolean =>
  Boolean(filmSounds.get(element)?.isHeard) || isFilledCopy(element.src);

/**
 * Whether the film's sound has gaps (times without sound data), and the user will soon hear a copy in which silence
 * fills them.
 */
export function awaitsFilledGaps(mediaId: unknown): boolean {
  const { file } = Media.get(mediaId as string) ?? {};
  return Boolean(file && (copiesInProgress.has(file) || readyFilledCopy(file)));
}

/**
 * Connects the sound of the video element and of the audio element to the clip's volume. Returns false if that isn't
 * possible.
 */
function connect(layer: Layer, sound: FilmSound): boolean {
  if (sound.volumes) return true;
  const { rt } = layer;
  const { src, gain } = rt;
  if (!(src && gain)) return false;
  const context = gain.context as AudioContext;
  attempt(() => {
    const source = stereoSource(sound.audio, context, layer);
    const [film, copy, both] = [
      new GainNode(context),
      new GainNode(context, { gain: 0 }),
      new GainNode(context),
    ];
    source.connect(copy).connect(both);
    src.disconnect();
    src.connect(film).connect(both).connect(entranceOf(gain));
    rt.src = both;
    sound.volumes = { film, copy };
  });
  return Boolean(sound.volumes);
}

/**
 * Call this before the audio element of a playing film starts to play or seeks. Lets the user hear the audio element
 * instead of the video element as soon as both play the same moment, so that nobody notices the change. `target`: the
 * wanted time in the file. Returns false if the film has no audio element that can be heard.
 */
export function joinFilmSound(layer: Layer, video: HTMLMediaElement, target: number): boolean {
  const sound = filmSounds.get(video);
  if (!(sound && connect(layer, sound))) return false;
  const { audio, isHeard } = sound;
  if (isHeard) return true;
  const isOpen = audio.readyState >= HTMLMediaElement.HAVE_METADATA;
  const error = Math.abs(audio.currentTime - target);
  const plays = isOpen && !audio.paused && !hasPendingSeek(audio) && error < MAX_ERROR_SECONDS;
  if (plays || (isOpen && video.paused)) hear(sound, true);
  return true;
}
