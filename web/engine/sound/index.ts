import { App } from "../../core/app";
import type { MediaItem } from "../../core/records";
import { Media, type MediaPeaks } from "../media/api";
import { MediaSound, type MediaSoundApi, type NoSound } from "./api";
import { PeakGatherer } from "./peaks";
import { reading } from "./read";
import { whole } from "./whole";

/** A file whose sound is or was read, by the id of its medium. Another file is told of by `media:replaced`. */
interface Reading {
  url?: string;
  done: Promise<MediaPeaks | NoSound>;
  result?: MediaPeaks | NoSound;
  /** Ends it when the file is no longer of interest: the next ones wait. */
  end: AbortController;
}

const readings = new Map<string, Reading>();
/** Files are read one after the other: the page has other things to do. */
let queue: Promise<unknown> = Promise.resolve();
let reads = 0;

async function gather(item: MediaItem, signal: AbortSignal): Promise<MediaPeaks | NoSound> {
  if (signal.aborted || Media.get(item.id) !== item) return { none: true };
  const gatherer = new PeakGatherer();
  reads++;
  const found = await MediaSound.read(item, gatherer.add, signal).catch((error) => {
    console.warn(`[Sóng âm] ${item.name}:`, error);
    return false;
  });
  const peaks = gatherer.result();
  return found && peaks.n ? peaks : { none: true };
}

function begin(item: MediaItem): Reading {
  const end = new AbortController();
  const done = queue.then(() => gather(item, end.signal));
  const reading: Reading = { url: item.url, done, end };
  readings.set(item.id, reading);
  queue = done.then((result) => {
    if (readings.get(item.id) !== reading) return;
    reading.result = result;
    if ("peaks" in result) item.peaks = result;
    App.emit("wavex:peaks", { media: item.id });
  });
  return reading;
}

function readingOf(item: MediaItem): Reading {
  const known = readings.get(item.id);
  // The same file may have become readable at another address.
  const helped = known?.result && "none" in known.result && known.url !== item.url;
  return known && !helped ? known : begin(item);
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

  get reads() {
    return reads;
  },
};
Object.defineProperties(MediaSound, Object.getOwnPropertyDescriptors(members));

App.on("media:replaced", ({ id }) => {
  for (const known of id ? [id] : [...readings.keys()]) {
    readings.get(known)?.end.abort();
    readings.delete(known);
  }
});
