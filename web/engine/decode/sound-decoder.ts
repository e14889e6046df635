import type { EncodedPacket, InputAudioTrack } from "mediabunny";
import { noteStep } from "../../core/movement";
import { PacketTimes } from "./packet-times";

/** A part of a sound, as the decoder delivers it. */
export interface SoundPart {
  /**
   * Time in the file at which this part starts, in seconds; always a whole number of samples. Encoders add some
   * silence before time 0, which isn't played.
   */
  t: number;
  rate: number;
  channels: readonly Float32Array<ArrayBuffer>[];
}

/** Returns the time in the file at which a part ends, in seconds. */
export const endOf = ({ t, rate, channels }: SoundPart): number => t + (channels[0]?.length ?? 0) / rate;

/** Maximum number of packets that wait in the decoder. */
const MAX_QUEUED_PACKETS = 64;
/**
 * If the decoder fails, decoding continues after the damaged packet. After each further failure without any sound in
 * between, twice as many packets are skipped. Decoding ends after this many failures.
 */
const MAX_FAILURES = 16;

/** If the last packets of a file are damaged, this many failures don't matter. */
const MAX_FAILURES_AT_END = 3;

/**
 * Byte position in the description of an Opus sound. The two bytes there tell how many samples the decoder leaves out
 * at the start.
 */
const OPUS_LEAD_IN_BYTE = 10;
/** Opus sounds consist of pieces of this many seconds. */
const OPUS_PIECE_SECONDS = 0.0025;
/** Vorbis sounds consist of pieces of very different lengths, which are multiples of this many samples. */
const VORBIS_PIECE_SAMPLES = 64;

/** Returns the number of samples that the decoder leaves out at the start. */
function leadInOf({ codec, description }: AudioDecoderConfig): number {
  if (codec !== "opus" || !description) return 0;
  const view = ArrayBuffer.isView(description)
    ? new DataView(description.buffer, description.byteOffset, description.byteLength)
    : new DataView(description);
  return view.byteLength > OPUS_LEAD_IN_BYTE + 1 ? view.getUint16(OPUS_LEAD_IN_BYTE, true) : 0;
}

/**
 * Returns the grid, in samples, to which the start of each packet is rounded.
 *
 * Files often contain rounded times. Without the grid, the sound of a packet would be in slightly different places,
 * depending on where decoding began. The grid is so fine that the rounding can't be heard.
 */
function gridStep(codec: string, rate: number, packetSamples: number): number {
  if (codec === "vorbis") return VORBIS_PIECE_SAMPLES;
  const minStep = rate * OPUS_PIECE_SECONDS;
  if (codec === "opus" || packetSamples <= minStep) return minStep;
  return packetSamples / 2 ** Math.floor(Math.log2(packetSamples / minStep));
}

function copySound(data: AudioData): Float32Array<ArrayBuffer>[] {
  return Array.from({ length: data.numberOfChannels }, (_, planeIndex) => {
    const plane = new Float32Array(data.numberOfFrames);
    data.copyTo(plane, { planeIndex, format: "f32-planar" });
    return plane;
  });
}

/**
 * Decodes the packets of a sound track. Browsers ignore the packets' times and join all sound that they decode. This
 * class puts each part at its own time, so a gap in the file remains a gap.
 */
export class SoundDecoder {
  #decoder: AudioDecoder | null = null;
  #hasFailed = false;
  #error: unknown = null;
  /** How often the decoder has failed since it last delivered sound. */
  #failures = 0;
  #packetsToSkip = 0;
  /** Packets that were passed to the decoder, but whose sound hasn't arrived yet. */
  readonly #packets: EncodedPacket[] = [];
  #parts: SoundPart[] = [];
  /** Start of the next part, in samples. Null if the current decoder hasn't delivered any sound yet. */
  #nextStart: number | null = null;
  readonly #times = new PacketTimes();
  #wake = () => {};

  private constructor(
    private readonly config: AudioDecoderConfig,
    /** Time of the first packet in the file, in seconds. */
    private readonly begin: number,
  ) {}

  static async open(track: InputAudioTrack): Promise<SoundDecoder> {
    const config = await track.getDecoderConfig();
    if (!config) throw new Error("Không có cấu hình giải mã tiếng");
    return new SoundDecoder(config, await track.getFirstTimestamp());
  }

  /** Decodes a packet. Resolves when the decoder accepts the next one. */
  async add(packet: EncodedPacket): Promise<void> {
    if (this.#hasFailed) this.#continueAfterFailure();
    if (this.#packetsToSkip > 0) {
      this.#packetsToSkip--;
      return;
    }
    this.#decode(packet);
    while (this.#decoder && this.#decoder.decodeQueueSize > MAX_QUEUED_PACKETS) {
      await new Promise<void>((resolve) => {
        this.#wake = resolve;
      });
    }
  }

  /** Returns the sound that was decoded since the last call. */
  take(): SoundPart[] {
    const parts = this.#parts;
    this.#parts = [];
    return parts;
  }

  /** Resolves when all packets are decoded. Rejects if much sound is missing at the end because of failures. */
  async flush(): Promise<void> {
    do {
      if (this.#hasFailed) this.#continueAfterFailure();
      // If the decoder fails now, this is also reported to its `error` callback.
      await this.#decoder?.flush().catch(() => {});
    } while (this.#hasFailed);
    if (this.#failures >= MAX_FAILURES_AT_END) throw this.#error;
  }

  close(): void {
    if (this.#decoder && this.#decoder.state !== "closed") this.#decoder.close();
    this.#decoder = null;
    this.#wake();
  }

  #decode(packet: EncodedPacket): void {
    this.#decoder ??= this.#newDecoder();
    this.#packets.push(packet);
    this.#decoder.decode(packet.toEncodedAudioChunk());
  }

  #newDecoder(): AudioDecoder {
    const decoder = new AudioDecoder({
      output: (data) => {
        if (this.#decoder === decoder) this.#receive(data);
        data.close();
      },
      error: (error) => this.#fail(error, decoder),
    });
    decoder.addEventListener("dequeue", () => this.#wake());
    decoder.configure(this.config);
    return decoder;
  }

  #fail(error: unknown, decoder = this.#decoder): void {
    if (!decoder || this.#decoder !== decoder) return;
    this.#error = error;
    this.#hasFailed = true;
    this.close();
  }

  #continueAfterFailure(): void {
    if (++this.#failures > MAX_FAILURES) throw this.#error;
    this.#hasFailed = false;
    this.#nextStart = null;
    const damaged = 2 ** (this.#failures - 1);
    const packets = this.#packets.splice(0);
    this.#packetsToSkip = Math.max(0, damaged - packets.length);
    for (const packet of packets.slice(damaged)) this.#decode(packet);
  }

  #receive(data: AudioData): void {
    // The first packet of a Vorbis sound only prepares the decoder for the next one.
    if (this.#nextStart === null && this.config.codec === "vorbis") this.#packets.shift();
    const packet = this.#packets.shift();
    if (!data.numberOfFrames) return;
    try {
      const { sampleRate: rate } = data;
      const channels = copySound(data);
      const start = this.#startOf(packet, data);
      this.#nextStart = start + data.numberOfFrames;
      this.#parts.push({ t: start / rate, rate, channels });
      this.#failures = 0;
      noteStep();
    } catch (error) {
      this.#fail(error);
    }
  }

  /** Returns where the sound of a decoded packet begins, in samples from the start of the file. */
  #startOf(packet: EncodedPacket | undefined, { sampleRate: rate, numberOfFrames }: AudioData): number {
    const next = this.#nextStart;
    if (!packet) return next ?? 0;
    const { timestamp: t } = packet;
    if (next !== null && this.#times.follows(t - next / rate)) return next;
    // At the beginning and after a gap, the packet's time in the file counts. Files round these times, so the start is
    // moved to a grid.
    const step = gridStep(this.config.codec, rate, numberOfFrames);
    const start = Math.round(this.begin * rate) + Math.round(((t - this.begin) * rate) / step) * step;
    return Math.round(start) + (next === null ? leadInOf(this.config) : 0);
  }
}
