import { App } from "../../core/app";
import type { MediaItem } from "../../core/records";
import { Media, type MediaPeaks } from "../media/api";
import { MediaSound, type MediaSoundApi, type NoSound, type SoundLevels, type SoundPart } from "./api";
import { withReturns } from "./gaps";
import { LevelGatherer } from "./levels";
import { PeakGatherer } from "./peaks";
import { reading } from "./read";
import { whole } from "./whole";

/** The running or finished reading of a medium's sound. A reading is deleted when the medium gets another file. */
interface Reading {
  url?: string;
  done: Promise<MediaPeaks | NoSound>;
  result?: MediaPeaks | NoSound;
  levels: Map<number, SoundLevels | NoSound>;
  /** Stops the reading when its file is no longer needed, so that other files needn't wait for it. */
  end: AbortController;
}

const readings = new Map<string, Reading>();
/** Files are read one after another, so that the page stays responsive. */
let queue: Promise<unknown> = Promise.resolve();
let reads = 0;

async function readAll(
  item: MediaItem,
  use: (part: SoundPart) => void,
  signal: AbortSignal,
): Promise<boolean> {
  if (signal.aborted || Media.get(item.id) !== item) return false;
  reads++;
  return MediaSound.read(item, use, signal).catch((error) => {
    console.warn(`[Sóng âm] ${item.name}:`, error);
    return false;
  });
}

async function gather(
  item: MediaItem,
  { end, levels }: Omit<Reading, "done">,
): Promise<MediaPeaks | NoSound> {
  const peaks = new PeakGatherer();
  const level = new LevelGatherer(App.util.fpsOf());
  const add = (part: SoundPart) => {
    peaks.add(part);
    level.add(part);
  };
  const found = await readAll(item, add, end.signal);
  const result = peaks.result();
  if (!found || !result.n) return { none: true };
  levels.set(level.fps, level.result());
  return { ...result, gaps: await withReturns(item, result.gaps).catch(() => result.gaps) };
}

function startReading(item: MediaItem): Reading {
  const file = { url: item.url, end: new AbortController(), levels: new Map() };
  const reading: Reading = { ...file, done: queue.then(() => gather(item, file)) };
  readings.set(item.id, reading);
  queue = reading.done.then((result) => {
    if (readings.get(item.id) !== reading) return;
    reading.result = result;
    if ("peaks" in result) Object.assign(item, { peaks: result, hasSoundGaps: result.gaps.length > 0 });
    App.emit("wavex:peaks", { media: item.id });
  });
  return reading;
}

function readingOf(item: MediaItem): Reading {
  const known = readings.get(item.id);
  // If the sound couldn't be read before, but the medium has got a new URL since then, try to read it again.
  const canRetry = known?.result && "none" in known.result && known.url !== item.url;
  return known && !canRetry ? known : startReading(item);
}

const members: MediaSoundApi = {
  ...reading,
  ...whole,

  peaks(item) {
    if (!item?.url) return null;
    if (item.audioTrack === false) return { none: true };
    return readingOf(item).result ?? null;
  },

  whenPeaks: (item) => readingOf(item).done,

  async levels(item, fps) {
    const { done, end, levels } = readingOf(item);
    const peaks = await done;
    const known = "none" in peaks ? peaks : levels.get(fps);
    if (known) return known;
    const level = new LevelGatherer(fps);
    const found = (await readAll(item, level.add, end.signal)) ? level.result() : { none: true as const };
    levels.set(fps, found);
    return found;
  },

  get reads() {
    return reads;
  },
};
Object.defineProperties(MediaSound, Object.getOwnPropertyDescriptors(members));

App.on("media:replaced", ({ id }) => {
  if (id) delete Media.get(id)?.hasSoundGaps;
  for (const known of id ? [id] : [...readings.keys()]) {
    readings.get(known)?.end.abort();
    readings.delete(known);
  }
});
