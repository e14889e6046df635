/*
 * Mixes the clips of the open composition into stereo pieces of one second, each made when the
 * consumer asks for it. A clip joins the mix in the piece where it begins, adds its samples to
 * each piece it touches and is dropped afterwards. All clips read through one SoundFiles object,
 * which also collects the notes and carries the signal that ends the work.
 */
import { util } from "../../core/util";
import { FrameStep } from "../../engine/frame-step/api";
import type { FilmMix, MixProgress, SoundStepApi, Stereo } from "./api";
import { ClipSound } from "./clip";
import { labelOf, SoundFiles } from "./files";
import { peakOf } from "./levels";

/** The sound is mixed in pieces of this many seconds, so that an hour needs no more memory than a minute. */
const PIECE_SECONDS = 1;

/** Mixes the sound of the open composition. */
class Mix implements FilmMix {
  readonly length: number;
  readonly sources: number;
  readonly #files: SoundFiles;
  readonly #clips: ReturnType<typeof FrameStep.audioSources>;
  /** Peak level of each piece that was mixed so far. */
  readonly #peaks: number[] = [];

  constructor(
    readonly rate: number,
    private readonly duration: number,
    private readonly onProgress: MixProgress,
    signal: AbortSignal | null,
  ) {
    // At least one sample, so a duration of 0 still yields a piece and the progress never divides
    // by zero.
    this.length = Math.max(1, Math.round(duration * rate));
    this.#clips = FrameStep.audioSources(duration);
    this.sources = this.#clips.length;
    this.#files = new SoundFiles(rate, signal);
  }

  get notes() {
    return this.#files.notes;
  }

  peak(seconds = this.duration): number {
    // Whole pieces are counted: 2.5 seconds cover the first three. Before any piece is mixed, the
    // result is 0.
    return Math.max(0, ...this.#peaks.slice(0, Math.ceil(seconds / PIECE_SECONDS)));
  }

  async *pieces(): AsyncGenerator<Stereo, void> {
    const waiting = this.#clips
      .map((source) => new ClipSound(source, this.#files, this.rate))
      .sort((a, b) => a.from - b.from);
    let playing: ClipSound[] = [];
    const samples = PIECE_SECONDS * this.rate;
    for (let start = 0; start < this.length; start += samples) {
      const length = Math.min(samples, this.length - start);
      const piece: Stereo = [new Float32Array(length), new Float32Array(length)];
      while (waiting.length && waiting[0].from < start + length) {
        const next = waiting.shift()!;
        next.follow(playing);
        playing.push(next);
      }
      // Must come after follow(), so that a clip beginning exactly with this piece still meets the
      // one that ended there.
      playing = playing.filter(({ to }) => to > start);
      for (const clip of playing) {
        this.#report(clip, start, this.sources - waiting.length);
        await clip.addTo(piece, start);
        // Ends the mix even if the clip needed no file and therefore didn't notice the end.
        this.#files.ended.throwIfAborted();
      }
      this.#peaks[start / samples] = peakOf(piece);
      yield piece;
    }
  }

  close(): void {
    this.#files.close();
  }

  #report(clip: ClipSound, start: number, number: number): void {
    const work = clip.isStretched ? "đổi tốc độ tiếng lớp" : "đọc tiếng lớp";
    const time = `${util.fmtShort(start / this.rate)} / ${util.fmtShort(this.duration)}`;
    const text = `${work} ${labelOf(clip.source.l)} — nguồn ${number} / ${this.sources}, ${time}...`;
    this.onProgress(start / this.length, `Trộn âm thanh: ${text}`);
  }
}

export const mixing = {
  mixAudio: (rate, duration, onProgress, { signal = null } = {}) =>
    new Mix(rate, duration, onProgress, signal),
} satisfies Partial<SoundStepApi>;
