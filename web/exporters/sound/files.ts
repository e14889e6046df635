import type { Layer, MediaItem } from "../../core/records";
import { FrameStep } from "../../engine/frame-step/api";
import { Media } from "../../engine/media/api";
import type { LimitError } from "../../engine/time-limit";
import { isFilm } from "../../model/layer";
import type { MixNotes, Stereo } from "./api";
import { BLOCK_SECONDS, openSoundFile, openWhole, type SoundFile } from "./sound-file";

/** Maximum number of media files that are kept open. Each one needs some megabytes of memory. */
const MAX_OPEN_FILES = 12;
/**
 * Seconds of decoded sound that are kept, because many clips may use the same sound, at the same time or one after the
 * other.
 */
const MAX_KEPT_SECONDS = 300;

export function labelOf(layer: Layer): string {
  const file = Media.get(layer.data.mediaId)?.name;
  return `"${layer.name}"${file && file !== layer.name ? ` (tệp ${file})` : ""}`;
}

const isLimitError = (error: unknown, how: "timeout" | "aborted"): boolean =>
  (error as LimitError | null)?.[how] === true;

/** Removes the least recently used entries, so that at most `count` remain. */
function shrink<T>(map: Map<string, T>, count: number, remove?: (value: T) => void): void {
  for (const [key, value] of map) {
    if (map.size <= count) return;
    map.delete(key);
    remove?.(value);
  }
}

/** Returns the value of a key and marks it as the most recently used one. */
function used<T>(map: Map<string, T>, key: string): T | undefined {
  const value = map.get(key);
  if (value === undefined) return undefined;
  map.delete(key);
  map.set(key, value);
  return value;
}

/** Reads the sound of media, at the sample rate of the film. Each problem is reported only once. */
export class SoundFiles {
  readonly notes: MixNotes = { fails: [], viaWebCodecs: [], skipped: [] };
  readonly #open = new Map<string, SoundFile>();
  readonly #blocks = new Map<string, Stereo | "silent">();
  /** Ids of media whose sound can't be read in blocks. */
  readonly #onlyWhole = new Set<string>();
  /** Ids of media that have no readable sound. */
  readonly #silent = new Set<string>();
  readonly #closing = new AbortController();
  /** Fires when nobody needs the sound any more, because the export was cancelled, has failed or is complete. */
  readonly ended: AbortSignal;

  constructor(
    private readonly rate: number,
    signal: AbortSignal | null,
  ) {
    const closed = this.#closing.signal;
    this.ended = signal ? AbortSignal.any([signal, closed]) : closed;
  }

  /**
   * Returns `length` samples of a layer's file, from the sample `first` on. Outside the sound, they are silent. Rejects
   * only if the export ends. The samples must not be changed.
   */
  async read(layer: Layer, first: number, length: number): Promise<Stereo> {
    const blockSamples = BLOCK_SECONDS * this.rate;
    const sound: Stereo = [new Float32Array(length), new Float32Array(length)];
    for (let i = Math.max(0, Math.floor(first / blockSamples)); i * blockSamples < first + length; i++) {
      const block = await this.#block(layer, i);
      const at = i * blockSamples - first;
      for (const [channel, samples] of block?.entries() ?? []) {
        const part = samples.subarray(Math.max(0, -at), Math.max(0, length - at));
        if (part.length) sound[channel].set(part, Math.max(0, at));
      }
    }
    return sound;
  }

  close(): void {
    this.#closing.abort();
  }

  async #block(layer: Layer, i: number): Promise<Stereo | null> {
    const item = Media.get(layer.data.mediaId);
    if (!item?.url || this.#silent.has(item.id)) return null;
    const key = `${item.id} ${i}`;
    const known = used(this.#blocks, key);
    if (known) return known === "silent" ? null : known;
    const block = await this.#decode(layer, item, i);
    this.#blocks.set(key, block ?? "silent");
    shrink(this.#blocks, MAX_KEPT_SECONDS / BLOCK_SECONDS);
    return block;
  }

  /** Decodes a block. If that fails, tries to decode the whole file, which browsers support for more formats. */
  async #decode(layer: Layer, item: MediaItem, i: number): Promise<Stereo | null> {
    let late = false;
    while (!this.#silent.has(item.id)) {
      this.ended.throwIfAborted();
      try {
        const file = await this.#guard(this.#file(layer, item));
        return file && (await this.#guard(file.block(i)));
      } catch (error) {
        // When the export ends, its files are closed, so reading them fails. After other errors, the file is decoded as
        // a whole.
        if (isLimitError(error, "aborted") || this.ended.aborted) throw error;
        console.warn(`[Trộn tiếng] ${item.name}:`, error);
        late ||= isLimitError(error, "timeout");
        this.#open.get(item.id)?.close();
        this.#open.delete(item.id);
        if (this.#onlyWhole.has(item.id)) this.#fail(layer, item, late);
        this.#onlyWhole.add(item.id);
      }
    }
    return null;
  }

  #guard<T>(work: Promise<T>): Promise<T> {
    return FrameStep.guard(work, FrameStep.TIMEOUT.decode, "giải mã tiếng", this.ended);
  }

  async #file(layer: Layer, item: MediaItem): Promise<SoundFile | null> {
    const known = used(this.#open, item.id);
    if (known) return known;
    const inBlocks = this.#onlyWhole.has(item.id)
      ? null
      : await openSoundFile(item.url!, this.rate, this.ended);
    if (inBlocks === "silent") {
      this.#silent.add(item.id);
      if (isFilm(layer)) item.audioTrack = false;
      else this.notes.fails.push(item.name);
      return null;
    }
    if (inBlocks && !this.notes.viaWebCodecs.includes(item.name)) this.notes.viaWebCodecs.push(item.name);
    if (!inBlocks) this.#onlyWhole.add(item.id);
    const file = inBlocks ?? (await openWhole(item.url!, this.rate));
    this.#open.set(item.id, file);
    shrink(this.#open, MAX_OPEN_FILES, (old) => old.close());
    return file;
  }

  #fail(layer: Layer, item: MediaItem, late: boolean): void {
    this.#silent.add(item.id);
    if (late) this.notes.skipped.push(labelOf(layer));
    else this.notes.fails.push(item.name);
  }
}
