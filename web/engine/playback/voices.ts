import { App } from "../../core/app";
import type { Layer, LayerRuntime } from "../../core/records";
import { freePlayer } from "../../model/project/media";
import { addPlayer } from "../indexed-sound/players";
import { Media } from "../media/api";
import { pauseElement } from "../seeking";

/**
 * A second player for a film, which plays only the sound. Devices such as wireless headphones make sound late, so this
 * player is ahead of the one that shows the pictures.
 */
interface Voice {
  rt: LayerRuntime & { audio: HTMLAudioElement };
  url: string;
  timer?: ReturnType<typeof setTimeout>;
}

/**
 * Players that only play the sound of a film, in addition to the film's own player. The key is the runtime data of the
 * film's layer.
 */
const voices = new Map<LayerRuntime, Voice>();

/** A sound player that wasn't needed for this many milliseconds is freed. */
const IDLE_MS = 5000;

function free(film: LayerRuntime): void {
  const voice = voices.get(film);
  if (!voice) return;
  clearTimeout(voice.timer);
  voices.delete(film);
  freePlayer(voice.rt);
}

function newVoice(film: LayerRuntime, url: string): Voice {
  free(film);
  const audio = new Audio(url);
  audio.preload = "auto";
  addPlayer(audio);
  const voice: Voice = { rt: { audio, _ok: true }, url };
  voices.set(film, voice);
  return voice;
}

/** Returns a copy of a film's layer that only plays the film's sound; null if the film's file is missing. */
export function voiceOf(film: Layer): Layer | null {
  const url = Media.get(film.data.mediaId)?.url;
  if (!url) return null;
  const known = voices.get(film.rt);
  const voice = known?.url === url ? known : newVoice(film.rt, url);
  clearTimeout(voice.timer);
  delete voice.timer;
  return { ...film, type: "audio", rt: voice.rt };
}

export const isVoice = ({ rt }: Layer): boolean => [...voices.values()].some((voice) => voice.rt === rt);

/**
 * Some films have a second player, which only plays the sound. Pauses these players, except those of the layers `used`.
 */
export function restVoices(used: Iterable<Layer> = []): void {
  if (!voices.size) return;
  const needed = new Set(Array.from(used, ({ rt }) => rt));
  for (const [film, voice] of voices) {
    if (needed.has(voice.rt) || voice.timer) continue;
    pauseElement(voice.rt.audio);
    voice.timer = setTimeout(free, IDLE_MS, film);
  }
}

App.on("layer:left", free);
App.on("media:released", () => [...voices.keys()].forEach(free));
