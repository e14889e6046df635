import { fileAt } from "../../engine/decode/input";
import { endOf, type SoundPart } from "../../engine/decode/sound-parts";
import { SoundReader } from "../../engine/decode/sound-reader";
import { MediaSound } from "../../engine/sound/api";
import { forTwoLoudspeakers } from "../../engine/stereo";
import type { Stereo } from "./api";
import { convertRate } from "./rate";

/**
 * Sounds are decoded in blocks of this many seconds. It is a whole number, so that each block starts at a whole sample
 * at any sample rate.
 */
export const BLOCK_SECONDS = 4;
/**
 * Seconds of sound before and after a block that are needed to convert its sample rate. At all usual sample rates, this
 * is a whole number of samples.
 */
const MARGIN_SECONDS = 0.04;
/** Maximum number of readers for one file. Clips that play simultaneously may need different places of the file. */
const MAX_BLOCK_READERS = 4;

function toStereo(channels: SoundPart["channels"]): Stereo {
  const [left, right = left] = forTwoLoudspeakers(channels);
  return [left, right];
}

/** Reads a sound in blocks of `BLOCK_SECONDS`, one after the other. */
class BlockReader {
  readonly #parts: AsyncGenerator<SoundPart, void>;
  /** Decoded parts of the sound that belong to the next block. */
  #kept: SoundPart[] = [];
  #hasEnded = false;

  constructor(
    reader: SoundReader,
    /** Number of the block that `next` returns. */
    public block: number,
  ) {
    this.#parts = reader.parts(block * BLOCK_SECONDS - MARGIN_SECONDS);
  }

  /** Decodes the next block with a margin at both ends. Resolves to null if the file has no sound there. */
  async next(): Promise<{ rate: number; sound: Stereo } | null> {
    const from = this.block * BLOCK_SECONDS - MARGIN_SECONDS;
    const until = from + BLOCK_SECONDS + 2 * MARGIN_SECONDS;
    while (!this.#hasEnded && !(this.#kept.length && endOf(this.#kept.at(-1)!) >= until)) {
      const part = await this.#parts.next();
      if (part.done) this.#hasEnded = true;
      else this.#kept.push(part.value);
    }
    this.block++;
    const parts = this.#kept.filter((part) => part.t < until);
    this.#kept = this.#kept.filter((part) => endOf(part) > until - 2 * MARGIN_SECONDS);
    return parts.length ? { rate: parts[0].rate, sound: joined(parts, from, until) } : null;
  }

  close(): void {
    // A decoder that doesn't respond any more must not keep the export waiting.
    this.#parts.return().catch(() => {});
  }
}

/**
 * Puts the decoded parts of a sound together, from second `from` to second `until`. Between the parts, the result is
 * silent.
 */
function joined(parts: readonly SoundPart[], from: number, until: number): Stereo {
  const { rate } = parts[0];
  const first = Math.round(from * rate);
  const length = Math.round(until * rate) - first;
  const isMono = parts.every(({ channels }) => channels.length === 1);
  const left = new Float32Array(length);
  const right = isMono ? left : new Float32Array(length);
  for (const { t, channels } of parts) {
    const stereo = toStereo(channels);
    const at = Math.round(t * rate) - first;
    for (const [i, target] of (isMono ? [left] : [left, right]).entries()) {
      const samples = stereo[i].subarray(Math.max(0, -at), Math.max(0, length - at));
      if (samples.length) target.set(samples, Math.max(0, at));
    }
  }
  return [left, right];
}

/** The sound of a media file, decoded in blocks. */
export interface SoundFile {
  /**
   * Returns the sound from second `i * BLOCK_SECONDS` on, at the sample rate of the film. Null stands for silence. Only
   * one block may be requested at a time.
   */
  block(i: number): Promise<Stereo | null>;
  close(): void;
}

class SoundTrackFile implements SoundFile {
  readonly #blockReaders: BlockReader[] = [];

  constructor(
    private readonly reader: SoundReader,
    private readonly rate: number,
  ) {}

  async block(i: number): Promise<Stereo | null> {
    const block = await this.#blockReaderAt(i).next();
    if (!block) return null;
    const { rate } = this;
    const sound = block.rate === rate ? block.sound : await convertRate(block.sound, block.rate, rate);
    const margin = Math.round(MARGIN_SECONDS * rate);
    const cut = (samples: Stereo[0]) => samples.subarray(margin, margin + BLOCK_SECONDS * rate);
    return [cut(sound[0]), cut(sound[1])];
  }

  /** Returns a reader whose next block is `i`. Continues an earlier one if possible, because starting takes time. */
  #blockReaderAt(i: number): BlockReader {
    const known = this.#blockReaders.findIndex(({ block }) => block === i);
    const blockReader = known < 0 ? new BlockReader(this.reader, i) : this.#blockReaders.splice(known, 1)[0];
    this.#blockReaders.push(blockReader);
    if (this.#blockReaders.length > MAX_BLOCK_READERS) this.#blockReaders.shift()!.close();
    return blockReader;
  }

  close(): void {
    for (const blockReader of this.#blockReaders.splice(0)) blockReader.close();
    this.reader.close();
  }
}

/** Opens a sound by decoding all of it at once. Some formats can't be decoded in parts. */
export async function openWhole(url: string, rate: number): Promise<SoundFile> {
  const sound = await MediaSound.decodeFile(new OfflineAudioContext(1, 1, rate), url);
  const channels = Array.from({ length: sound.numberOfChannels }, (_, i) => sound.getChannelData(i));
  const samples = BLOCK_SECONDS * rate;
  return {
    async block(i) {
      const part = channels.map((channel) => channel.slice(i * samples, (i + 1) * samples));
      return part[0].length ? toStereo(part) : null;
    },
    close() {},
  };
}

/**
 * Opens the sound of a file until the signal fires. Resolves to "silent" if the file has no sound, and to null if the
 * sound can't be decoded in blocks.
 */
export async function openSoundFile(
  url: string,
  rate: number,
  signal: AbortSignal,
): Promise<SoundFile | "silent" | null> {
  if (!("AudioDecoder" in globalThis)) return null;
  const reader = await SoundReader.open(await fileAt(url), signal);
  if (reader.state === "decodable") return new SoundTrackFile(reader, rate);
  reader.close();
  return reader.state === "none" ? "silent" : null;
}
