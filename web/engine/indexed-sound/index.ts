import { App } from "../../core/app";
import type { MediaItem } from "../../core/records";
import { Media } from "../media/api";
import "../sound/api";
import { filledCopy, type IndexedCopy, indexedCopy, readyCopy } from "./copies";
import { giveUpExcerpts, playExcerpt, playedExcerpt } from "./excerpts";
import { corrected } from "./length";
import { hurry, MAX_SONG_BYTES } from "./orders";
import { addPlayer, soundPlayers } from "./players";

/** Lets clips be pulled to the true end of a medium whose length was guessed when it was imported. */
function correctLength(item: MediaItem, copy: IndexedCopy): void {
  const duration = corrected(item.duration, copy);
  if (duration === item.duration) return;
  item.duration = duration;
  App.emit("media:changed");
}

/** Makes the element play the copy of its file as soon as nobody notices the change: when it rests or jumps. */
function changeOver(element: HTMLMediaElement, url: string, { url: copy }: IndexedCopy): void {
  const listening = new AbortController();
  const { signal } = listening;
  const change = () => {
    listening.abort();
    if (element.src !== url) return;
    const { currentTime } = element;
    element.src = copy;
    // Without this, the element would first open the sound's beginning, and then start to play late.
    element.currentTime = currentTime;
  };
  if (element.paused) change();
  else for (const event of ["pause", "seeking"]) element.addEventListener(event, change, { signal });
}

/** Elements that may still get an indexed copy of their file, with the medium that they play until then. */
const awaiting = new WeakMap<HTMLMediaElement, { item: MediaItem; file: Blob; src: string }>();

/** If an element is off by less than this many seconds, browsers find the right place also without an index. */
const MAX_GUESSED_SECONDS = 0.25;

/**
 * Whether an element must stay silent until there is an indexed copy of its file, because it would be heard at a wrong
 * place otherwise. `target`: the wanted time in the file. An element that plays from the beginning needn't wait.
 */
export function mustAwaitCopy(element: HTMLMediaElement, target: number): boolean {
  const original = awaiting.get(element);
  const excerpt = playedExcerpt(element);
  if (!original || (original.src !== element.src && !excerpt)) return false;
  // Players of MP4 files are off by less than a tenth of a second, which is better than silence.
  if (/\/(mp4|quicktime)$/.test(original.file.type)) return false;
  const reached = element.paused ? 0 : element.currentTime;
  const isExact = excerpt
    ? excerpt.begin <= target && target < excerpt.end
    : Math.abs(target - reached) < MAX_GUESSED_SECONDS;
  if (isExact) return false;
  hurry(original.file);
  // The whole copy of a song is ready just as soon.
  if (original.file.size > MAX_SONG_BYTES) void playExcerpt(element, original.item, target);
  return true;
}

const changes = new Set<Promise<void>>();

/** Resolves when all sounds that the project uses can be heard at the right place. */
export async function soundsReady(): Promise<void> {
  const gapped = Media.list().filter(({ id, hasSoundGaps }) => hasSoundGaps && Media.inUse(id));
  await Promise.all([...changes, ...gapped.map(({ file }) => file && filledCopy(file, true))]);
}

async function followCopy(element: HTMLMediaElement, item: MediaItem, file: Blob): Promise<void> {
  const { src } = element;
  const original = { item, file, src };
  awaiting.set(element, original);
  const copy = await indexedCopy(item, file);
  // Meanwhile, the element may have been closed, or opened anew.
  if (awaiting.get(element) !== original || !(element.src === src || playedExcerpt(element))) return;
  awaiting.delete(element);
  if (!copy) return;
  correctLength(item, copy);
  changeOver(element, element.src, copy);
}

/**
 * If the sound is known to have gaps, which media elements leave out, the element plays a copy in which they are filled.
 */
async function fillKnownGaps(element: HTMLMediaElement, { file, hasSoundGaps }: MediaItem): Promise<void> {
  if (!(file && hasSoundGaps)) return;
  const { src } = element;
  const copy = await filledCopy(file, true);
  if (copy && element.src === src) changeOver(element, src, copy);
}

/**
 * Opens a sound file for playback. If browsers can't jump exactly in this kind of file, the element plays an indexed
 * copy of it, as soon as there is one.
 */
export function openSound(element: HTMLMediaElement, url: string): void {
  const item = Media.list().find((one) => one.url === url);
  const copy = item?.file && readyCopy(item.file);
  element.src = copy?.url ?? url;
  addPlayer(element);
  element.addEventListener("error", () => {
    // The browser can't play the copy, so the original must do.
    giveUpExcerpts(element);
    if (element.hasAttribute("src") && element.src !== url) element.src = url;
  });
  if (copy) correctLength(item, copy);
  else if (item?.file) {
    const changing = followCopy(element, item, item.file).finally(() => changes.delete(changing));
    changes.add(changing);
  }
  if (item && !copy) void fillKnownGaps(element, item);
}

// Gaps are found when the sound is read for its waveform.
App.on("wavex:peaks", ({ media }) => {
  const item = Media.get(media);
  if (!item) return;
  for (const element of soundPlayers()) if (element.src === item.url) void fillKnownGaps(element, item);
});
