import { reasonOf } from "../../core/reasons";
import { FrameStep } from "../../engine/frame-step/api";
import type { AudioFinish, ExportSoundApi, SoundReport, Soundtrack, SoundtrackOptions } from "../video/api";
import { type SoundCodec, soundCodecOf } from "../video/sound-codecs";
import { type MixResult, MovPcm } from "./api";
import { checkSound } from "./check";
import { encoderFor, type SoundEncoder } from "./encoders";
import { SoundPackets } from "./packets";
import { reportOf } from "./report";

const DEFAULT_RATE = 48_000;
/** Number of samples that are passed to the encoder at once. */
const PIECE_SAMPLES = 4096;

/** Creates the sound of one film: mixes and encodes it, and checks the finished file. */
class FilmSound implements Soundtrack {
  readonly #rate: number;
  readonly #codec: SoundCodec | null;
  readonly #packets: SoundPackets | null;
  #mix: MixResult | null = null;
  #encoder: SoundEncoder | null = null;
  #feeding: Promise<void> = Promise.resolve();
  /**
   * Seconds of sound that were passed to the encoder so far. Infinite while no sound is being encoded, so that the
   * video frames don't wait for sound. `#latestPiece` resolves when the encoder has accepted the latest piece of
   * sound.
   */
  #fedSeconds = Number.POSITIVE_INFINITY;
  #latestPiece: Promise<void> = Promise.resolve();
  #reportEncoded: ((fraction: number) => void) | undefined;
  #closed = false;

  constructor(private readonly options: SoundtrackOptions) {
    const { config, track } = options;
    this.#rate = config.audio?.sampleRate ?? config.sampleRate ?? DEFAULT_RATE;
    this.#codec = config.audio && soundCodecOf(config.audio);
    this.#packets = this.#codec && track && new SoundPackets(this.#codec, this.#rate, track);
  }

  async mix(onProgress: (fraction: number, text?: string) => void): Promise<boolean> {
    const { duration, signal } = this.options;
    const mix = await FrameStep.mixAudio(this.#rate, duration, onProgress, { signal });
    if (mix.cancelled) return false;
    this.#mix = mix;
    return true;
  }

  async encode(): Promise<void> {
    const { audio } = this.options.config;
    if (!audio || !this.#packets) return;
    const { fail } = this.options;
    this.#encoder = await encoderFor(audio, { output: this.#packets.add, fail });
    if (this.#closed) {
      this.#encoder.close();
      return;
    }
    this.#fedSeconds = 0;
    this.#feeding = this.#feed(this.#encoder)
      .catch(fail)
      .finally(() => {
        this.#fedSeconds = Number.POSITIVE_INFINITY;
      });
  }

  async reach(time: number): Promise<void> {
    // Wait until the encoder has accepted the sound up to `time`. If the encoder fails, `#fedSeconds` becomes
    // infinite before `#feeding` resolves, and this loop ends.
    while (this.#fedSeconds < time) await this.#latestPiece.catch(() => this.#feeding);
  }

  async flush(onProgress?: (fraction: number) => void): Promise<void> {
    this.#reportEncoded = onProgress;
    await this.#feeding;
    await this.#encoder?.flush();
  }

  async finish(film: Blob): Promise<AudioFinish> {
    const { config, hasAudio, duration } = this.options;
    const mix = this.#mix;
    const reason = config.reason ?? null;
    const asMade: AudioFinish = {
      mode: this.#codec ?? "none",
      reason,
      verify: null,
      blob: film,
      fallback: false,
    };
    if (config.pcm) return mix?.buffer ? this.#uncompressed(asMade, mix.buffer, reason) : asMade;
    if (!this.#codec || !this.#packets || !hasAudio || !mix?.buffer) return asMade;
    const { stats } = this.#packets;
    const encoded = { film, codec: this.#codec, stats, mix, rate: this.#rate, duration };
    const { fault, ...found } = await checkSound(encoded);
    const checked = { ...asMade, ...found };
    return fault ? this.#uncompressed({ ...checked, fallback: true }, mix.buffer, fault) : checked;
  }

  report(finished: AudioFinish): SoundReport {
    const { config, hasAudio } = this.options;
    return reportOf({ config, hasAudio, mix: this.#mix, stats: this.#packets?.stats ?? null, finished });
  }

  close(): void {
    this.#closed = true;
    this.#encoder?.close();
  }

  /** Returns the film with uncompressed sound. If adding this sound fails, returns the film unchanged. */
  async #uncompressed(made: AudioFinish, sound: AudioBuffer, reason: string | null): Promise<AudioFinish> {
    try {
      const blob = await MovPcm.build(made.blob, sound, { replace: true });
      return { ...made, mode: "pcm", reason, blob };
    } catch (error) {
      console.warn("[Xuất] ghép PCM lỗi:", error);
      return { ...made, reason: `ghép PCM lỗi: ${reasonOf(error)}`, fallback: false };
    }
  }

  /** Passes sound for the whole duration of the film to the encoder. Passes silence where the film has no sound. */
  async #feed(encoder: SoundEncoder): Promise<void> {
    const buffer = this.#mix?.buffer;
    const total = Math.round(this.options.duration * this.#rate);
    const last = (buffer?.numberOfChannels ?? 1) - 1;
    for (let first = 0; first < total && !this.#closed; first += PIECE_SAMPLES) {
      const planes = [0, 1].map((channel) => {
        const plane = new Float32Array(Math.min(PIECE_SAMPLES, total - first));
        if (buffer && first < buffer.length) buffer.copyFromChannel(plane, Math.min(channel, last), first);
        return plane;
      });
      this.#latestPiece = encoder.add(planes, first);
      await this.#latestPiece;
      this.#fedSeconds = (first + PIECE_SAMPLES) / this.#rate;
      this.#reportEncoded?.(first / total);
    }
  }
}

export const soundtracks = {
  open: (options) => new FilmSound(options),
} satisfies Partial<ExportSoundApi>;
