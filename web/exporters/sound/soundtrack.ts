import { reasonOf } from "../../core/reasons";
import { FrameStep } from "../../engine/frame-step/api";
import type { AudioFinish, ExportSoundApi, SoundReport, Soundtrack, SoundtrackOptions } from "../video/api";
import { type SoundCodec, soundCodecOf } from "../video/sound-codecs";
import { type FilmMix, MovPcm, type Stereo } from "./api";
import { checkSound } from "./check";
import { encoderFor, type SoundEncoder } from "./encoders";
import { SoundPackets } from "./packets";
import { reportOf } from "./report";

const DEFAULT_RATE = 48_000;
/** Number of samples that are passed to the encoder at once. */
const PIECE_SAMPLES = 4096;
/**
 * The sound is encoded at most this many seconds ahead of the pictures, so that sound and pictures of the same time are
 * close to each other in the file.
 */
const MAX_LEAD_SECONDS = 30;
/** Number of pieces that are mixed in advance, so that the encoder needn't wait while a media file is opened. */
const PIECES_IN_ADVANCE = 4;

/**
 * Returns the pieces of the mix one after another. While the caller uses a piece, the next ones are already being
 * mixed.
 */
async function* mixedInAdvance(mix: FilmMix): AsyncGenerator<Stereo, void> {
  const pieces = mix.pieces()[Symbol.asyncIterator]();
  const mixNext = () => {
    const piece = pieces.next();
    // If a piece fails, nobody reads the pieces after it. Without this line, the browser would report their errors as
    // unhandled.
    piece.catch(() => {});
    return piece;
  };
  const waiting = Array.from({ length: PIECES_IN_ADVANCE }, mixNext);
  try {
    for (let piece = await waiting.shift()!; !piece.done; piece = await waiting.shift()!) {
      waiting.push(mixNext());
      yield piece.value;
    }
  } finally {
    void pieces.return?.().catch(() => {});
  }
}

/** Creates the sound of one film: mixes and encodes it piece by piece, and checks the finished file. */
class FilmSound implements Soundtrack {
  readonly #rate: number;
  readonly #codec: SoundCodec | null;
  readonly #packets: SoundPackets | null;
  readonly #mix: FilmMix | null = null;
  #encoder: SoundEncoder | null = null;
  /**
   * Seconds of sound that were passed to the encoder so far. Infinite while no sound is being encoded, so that the
   * video frames don't wait for sound.
   */
  #fedSeconds = Number.POSITIVE_INFINITY;
  /** Seconds of the film whose pictures were already encoded. */
  #reachedSeconds = 0;
  #closed = false;
  /** Called when more sound or pictures were encoded, or when the sound was closed. */
  #listeners: (() => void)[] = [];
  /** Describes what is being done to mix the sound. */
  #step = "";
  /** Tells the user what is being done to mix the sound (`#step`). Set while the export waits for the sound. */
  #showStep: ((text: string) => void) | undefined;

  constructor(private readonly options: SoundtrackOptions) {
    const { config, track, duration, signal } = options;
    this.#rate = config.audio?.sampleRate ?? config.sampleRate ?? DEFAULT_RATE;
    this.#codec = config.audio && soundCodecOf(config.audio);
    this.#packets = this.#codec && track && new SoundPackets(this.#codec, this.#rate, track);
    if (!config.audio && !config.pcm) return;
    const onProgress = (_: number, text: string) => {
      this.#step = text;
      this.#showStep?.(text);
    };
    this.#mix = FrameStep.mixAudio(this.#rate, duration, onProgress, { signal });
  }

  async encode(): Promise<void> {
    const { audio } = this.options.config;
    if (!audio || !this.#packets || !this.#mix) return;
    const { fail, signal } = this.options;
    this.#encoder = await encoderFor(audio, { output: this.#packets.add, fail });
    if (this.#closed) {
      this.#encoder.close();
      return;
    }
    this.#fedSeconds = 0;
    void this.#feed(this.#encoder, this.#mix)
      .catch((error) => {
        if (!signal?.aborted && !this.#closed) fail(error);
      })
      .finally(() => {
        this.#fedSeconds = Number.POSITIVE_INFINITY;
        this.#tell();
      });
  }

  async reach(time: number, onWait?: (text: string) => void): Promise<void> {
    this.#reachedSeconds = time;
    this.#tell();
    if (this.#fedSeconds >= time) return;
    onWait?.(this.#step);
    this.#showStep = onWait;
    while (this.#fedSeconds < time) await this.#change();
    this.#showStep = undefined;
  }

  async flush(onProgress?: (fraction: number) => void): Promise<void> {
    const { duration } = this.options;
    await this.reach(Number.POSITIVE_INFINITY, () => onProgress?.(Math.min(1, this.#fedSeconds / duration)));
    await this.#encoder?.flush();
  }

  async finish(film: Blob, onProgress?: (text: string) => void): Promise<AudioFinish> {
    const { config, hasAudio, duration } = this.options;
    const mix = this.#mix;
    this.#showStep = onProgress;
    const reason = config.reason ?? null;
    const asMade: AudioFinish = {
      mode: this.#codec ?? "none",
      reason,
      verify: null,
      blob: film,
      fallback: false,
    };
    if (config.pcm) return mix ? this.#uncompressed(asMade, mix, reason) : asMade;
    if (!this.#codec || !this.#packets || !hasAudio || !mix) return asMade;
    const { stats } = this.#packets;
    const encoded = { film, codec: this.#codec, stats, mix, rate: this.#rate, duration };
    const { fault, ...found } = await checkSound(encoded);
    const checked = { ...asMade, ...found };
    return fault ? this.#uncompressed({ ...checked, fallback: true }, mix, fault) : checked;
  }

  report(finished: AudioFinish): SoundReport {
    const { config, hasAudio } = this.options;
    return reportOf({ config, hasAudio, mix: this.#mix, stats: this.#packets?.stats ?? null, finished });
  }

  close(): void {
    this.#closed = true;
    this.#tell();
    this.#encoder?.close();
    this.#mix?.close();
  }

  /**
   * Returns the film with uncompressed sound, which is mixed anew. If adding this sound fails, returns the film
   * unchanged.
   */
  async #uncompressed(made: AudioFinish, sound: FilmMix, reason: string | null): Promise<AudioFinish> {
    try {
      const blob = await MovPcm.build(made.blob, sound, { replace: true });
      return { ...made, mode: "pcm", reason, blob };
    } catch (error) {
      console.warn("[Xuất] ghép PCM lỗi:", error);
      return { ...made, reason: `ghép PCM lỗi: ${reasonOf(error)}`, fallback: false };
    }
  }

  async #feed(encoder: SoundEncoder, mix: FilmMix): Promise<void> {
    let first = 0;
    for await (const piece of mixedInAdvance(mix)) {
      await this.#encodePiece(encoder, piece, first);
      first += piece[0].length;
      this.#fedSeconds = first / this.#rate;
      this.#tell();
      while (!this.#closed && this.#fedSeconds > this.#reachedSeconds + MAX_LEAD_SECONDS)
        await this.#change();
      if (this.#closed) return;
    }
  }

  async #encodePiece(encoder: SoundEncoder, piece: Stereo, first: number): Promise<void> {
    for (let at = 0; at < piece[0].length && !this.#closed; at += PIECE_SAMPLES) {
      const planes = piece.map((samples) => samples.subarray(at, at + PIECE_SAMPLES));
      await encoder.add(planes, first + at);
    }
  }

  #tell(): void {
    for (const listener of this.#listeners.splice(0)) listener();
  }

  #change(): Promise<void> {
    return new Promise((resolve) => this.#listeners.push(resolve));
  }
}

export const soundtracks = {
  open: (options) => new FilmSound(options),
} satisfies Partial<ExportSoundApi>;
