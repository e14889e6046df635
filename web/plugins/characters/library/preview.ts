import { App } from "../../../core/app";
import { CharLib, type LibraryItem } from "../library-api";
import { mediaBlob } from "./media";

/**
 * The sound from the library that the user is listening to, and the id of its library item. Only one sound plays at a
 * time.
 */
let playing: { id: string; audio: HTMLAudioElement } | null = null;

export const isPlaying = (id: string): boolean => playing?.id === id;

function stop(): void {
  if (!playing) return;
  const { audio } = playing;
  playing = null;
  audio.pause();
  URL.revokeObjectURL(audio.src);
  CharLib.repaint();
}

export function togglePreview(item: LibraryItem): void {
  const again = isPlaying(item.id);
  stop();
  const file = mediaBlob(item);
  if (again || !file) return;
  const audio = new Audio(URL.createObjectURL(file));
  playing = { id: item.id, audio };
  const ended = () => {
    if (playing?.audio === audio) stop();
  };
  audio.addEventListener("ended", ended);
  audio.play().catch(ended);
  CharLib.repaint();
}

// If the user deletes a library item while its sound is playing, stops the sound. The stop button disappears together
// with the item.
App.on("charlib:changed", () => {
  if (playing && !CharLib.get(playing.id)) stop();
});
