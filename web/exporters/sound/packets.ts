import { FrameStep } from "../../engine/frame-step/api";
import type { SoundTrackWriter } from "../video/api";
import { SOUND_CODECS, type SoundCodec } from "../video/sound-codecs";
import { adtsHeader } from "./asc";

/** Statistics about the output of an audio encoder. */
export interface AudioEncodeStats {
  chunks: number;
  bytes: number;
  /** Total duration of all encoded packets, in seconds. */
  length: number;
  /** Number of packets from which an ADTS header was removed. */
  adts: number;
  /** Decoder configuration of the sound in hexadecimal, as the encoder provided it. */
  desc: string | null;
  /**
   * Decoder configuration that is written to the film, in hexadecimal. Faults in the encoder's configuration (`desc`)
   * are corrected.
   */
  descFixed: string | null;
  /** Sample rate and number of channels of the encoded sound. */
  outRate: number | null;
  outCh: number | null;
  /** Time of the first packet, in microseconds. */
  firstTs: number | null;
  /** Whether the encoder has changed the sample rate. The sound is then replaced by uncompressed sound. */
  rateMismatch: boolean;
}

const MAX_SHOWN_BYTES = 24;

const hex = (data: Uint8Array): string =>
  Array.from(data, (byte) => byte.toString(16).padStart(2, "0")).join("");

function shown(description: Uint8Array | null): string {
  if (!description?.length) return "không có";
  const more = description.length > MAX_SHOWN_BYTES ? "…" : "";
  return `${hex(description.subarray(0, MAX_SHOWN_BYTES))}${more} (${description.length}B)`;
}

function bytesOf(source: AllowSharedBufferSource | undefined): Uint8Array | null {
  if (!source) return null;
  return ArrayBuffer.isView(source)
    ? new Uint8Array(source.buffer, source.byteOffset, source.byteLength)
    : new Uint8Array(source);
}

/**
 * Converts the packets of an audio encoder into the form that the MP4 file needs, and collects statistics about them.
 */
export class SoundPackets {
  readonly stats: AudioEncodeStats = {
    chunks: 0,
    bytes: 0,
    length: 0,
    adts: 0,
    desc: null,
    descFixed: null,
    outRate: null,
    outCh: null,
    firstTs: null,
    rateMismatch: false,
  };

  constructor(
    private readonly codec: SoundCodec,
    private readonly rate: number,
    private readonly track: SoundTrackWriter,
  ) {}

  readonly add: SoundTrackWriter["add"] = (data, chunk, meta) => {
    const { stats } = this;
    const first = stats.chunks === 0;
    stats.chunks++;
    stats.bytes += data.length;
    stats.firstTs ??= chunk.timestamp;
    const usual = SOUND_CODECS[this.codec].packetSeconds(this.rate);
    stats.length += chunk.duration ? chunk.duration / 1e6 : usual;
    if (this.codec !== "aac") {
      this.track.add(data, chunk, meta);
      return;
    }
    const header = adtsHeader(data);
    if (header) stats.adts++;
    this.track.add(data.subarray(header), chunk, first ? this.#describe(meta?.decoderConfig) : undefined);
  };

  #describe(given?: AudioDecoderConfig): EncodedAudioChunkMetadata {
    const { stats } = this;
    const sampleRate = given?.sampleRate || this.rate;
    const numberOfChannels = given?.numberOfChannels || 2;
    const own = bytesOf(given?.description);
    const description = FrameStep.normalizeAsc(own, sampleRate, numberOfChannels);
    Object.assign(stats, {
      outRate: sampleRate,
      outCh: numberOfChannels,
      rateMismatch: sampleRate !== this.rate,
      desc: shown(own),
      descFixed: hex(description),
    });
    return { decoderConfig: { codec: SOUND_CODECS.aac.id, sampleRate, numberOfChannels, description } };
  }
}
