import { CLUSTER, CUES, decimal, element, headOf, joined, number, SEGMENT, text } from "../matroska";
import type { SoundFormat } from "./frames";

/** The frames in a piece of a sound file: where each one begins and ends in `bytes`. */
export interface Frames {
  bytes: Uint8Array<ArrayBuffer>;
  starts: readonly number[];
  ends: readonly number[];
}

/**
 * Sound frames are stored in groups of this many seconds, called clusters. Players jump to the beginning of a cluster
 * and decode from there. An MP3 frame may need the ten frames before it, and is silent without them. So after a jump to
 * the beginning of a cluster, the sound is missing for a moment. With longer clusters this happens less often, but
 * jumps take longer.
 */
const CLUSTER_SECONDS = 4;
/**
 * Bytes at the beginning of each cluster, which is a group of sound frames, and of each block, which holds one frame.
 */
const CLUSTER_HEAD_BYTES = 14;
const BLOCK_HEAD_BYTES = 7;

/**
 * Writes sound frames into a Matroska file, whose index tells where each cluster of frames begins. Unlike a general
 * muxer, this class handles thousands of frames at once, so hours of sound take only a moment.
 */
export class Clusters {
  #bytes = 0;
  /**
   * The time of each cluster in milliseconds, and its position in the file, counted from the end of the file's index.
   */
  readonly #clusters: { time: number; at: number }[] = [];

  constructor(
    private readonly format: SoundFormat,
    /** Silent samples before the sound, which players leave out. */
    private readonly leadIn: number,
    /**
     * Number of the frame that is written next. A file that contains only a later part of a sound doesn't begin with 0.
     */
    private nextFrame = 0,
  ) {}

  #timeOf(frame: number): number {
    return Math.round((frame * this.format.samplesPerFrame * 1000) / this.format.rate);
  }

  /** Adds these frames of the sound. Returns the part of the file that contains them. */
  write({ bytes, starts, ends }: Frames): Uint8Array<ArrayBuffer> {
    const perCluster = Math.ceil((CLUSTER_SECONDS * this.format.rate) / this.format.samplesPerFrame);
    const clusters = Math.ceil(starts.length / perCluster);
    const size = starts.reduce((sum, start, i) => sum + ends[i]! - start, 0);
    const part = new Uint8Array(size + starts.length * BLOCK_HEAD_BYTES + clusters * CLUSTER_HEAD_BYTES);
    const view = new DataView(part.buffer);
    let at = 0;
    for (let first = 0; first < starts.length; first += perCluster) {
      const begin = at;
      const time = this.#timeOf(this.nextFrame);
      this.#clusters.push({ time, at: this.#bytes + begin });
      at += CLUSTER_HEAD_BYTES;
      for (let i = first; i < Math.min(first + perCluster, starts.length); i++) {
        const [start, end] = [starts[i]!, ends[i]!];
        // A block of track 1 with its size and its time in the cluster. Players may jump only to the first block of a
        // cluster.
        view.setUint8(at, 0xa3);
        view.setUint16(at + 1, 0x4000 | (end - start + 4));
        view.setUint8(at + 3, 0x81);
        view.setInt16(at + 4, this.#timeOf(this.nextFrame++) - time);
        view.setUint8(at + 6, i === first ? 0x80 : 0);
        part.set(bytes.subarray(start, end), at + BLOCK_HEAD_BYTES);
        at += BLOCK_HEAD_BYTES + end - start;
      }
      view.setUint32(begin, CLUSTER);
      view.setUint32(begin + 4, 0x10000000 | (at - begin - 8));
      view.setUint16(begin + 8, 0xe784);
      view.setUint32(begin + 10, time);
    }
    this.#bytes += part.length;
    return part;
  }

  /** Returns the beginning of the file, which belongs in front of all parts. */
  head(): Uint8Array<ArrayBuffer> {
    const about = joined([this.#info(), this.#track()]);
    // `#cues(0)` has wrong positions and only serves to measure the length of the index. All numbers have a fixed
    // length, so the final index is equally long.
    const cues = this.#cues(about.length + this.#cues(0).length);
    const file = element(0x1a45dfa3, [
      element(0x4282, text("matroska")),
      element(0x4287, number(4, 1)),
      element(0x4285, number(2, 1)),
    ]);
    return joined([file, headOf(SEGMENT, about.length + cues.length + this.#bytes), about, cues]);
  }

  #info(): Uint8Array<ArrayBuffer> {
    const duration = (this.nextFrame * this.format.samplesPerFrame * 1000) / this.format.rate;
    return element(0x1549a966, [element(0x2ad7b1, number(1_000_000, 3)), element(0x4489, decimal(duration))]);
  }

  #track(): Uint8Array<ArrayBuffer> {
    const { codec, setup, rate, channels } = this.format;
    const delay = Math.round((this.leadIn * 1e9) / rate);
    return element(0x1654ae6b, [
      element(0xae, [
        element(0xd7, number(1, 1)),
        element(0x73c5, number(1, 1)),
        element(0x83, number(2, 1)),
        element(0x9c, number(0, 1)),
        element(0x86, text(codec)),
        ...(setup ? [element(0x63a2, setup)] : []),
        ...(delay ? [element(0x56aa, number(delay, 4))] : []),
        element(0xe1, [element(0xb5, decimal(rate)), element(0x9f, number(channels, 1))]),
      ]),
    ]);
  }

  #cues(clustersAt: number): Uint8Array<ArrayBuffer> {
    const place = element(0xb7, [element(0xf7, number(1, 1)), element(0xf1, number(0, 8))]);
    const cue = element(0xbb, [element(0xb3, number(0, 4)), place]);
    const timeAt = cue.length - place.length - 4;
    // An hour of sound has about a thousand index entries. For speed, each entry is a copy of the same bytes in which
    // only the numbers are changed.
    const cues = new Uint8Array(cue.length * this.#clusters.length);
    const view = new DataView(cues.buffer);
    for (const [i, { time, at }] of this.#clusters.entries()) {
      const begin = i * cue.length;
      cues.set(cue, begin);
      view.setUint32(begin + timeAt, time);
      view.setBigUint64(begin + cue.length - 8, BigInt(clustersAt + at));
    }
    return element(CUES, cues);
  }
}
