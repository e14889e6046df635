import { App } from "../../core/app";
import { FrameStep } from "../../engine/frame-step/api";
import { hasSteadyGain } from "../../engine/playback/layer-gain";
import { breather } from "../video/keep-alive";
import type { AudioSource, Stereo } from "./api";
import type { SoundFiles } from "./files";
import { Stretcher } from "./stretch";

/** The volume of a sound is computed this many times per second, and interpolated in between. */
const GAINS_PER_SECOND = 100;
const END_MARGIN_SECONDS = 0.000001;
/** Speeds that differ from 1 by less than this count as normal. */
const MAX_SPEED_ERROR = 0.000001;
/** Through rounding, the two sides of a cut may be this many samples apart in their media file. */
const MAX_ROUNDED_SAMPLES = 2;

/** The sound of one clip in the mix of a film. Positions are in samples, so that all sounds are aligned. */
export class ClipSound {
  /** Start and end of the sound in the film. */
  readonly from: number;
  readonly to: number;
  readonly #speed: number;
  /** Start of the sound in its media file. */
  readonly #fileStart: number;
  readonly #hasSteadyGain: boolean;
  /** Changes the speed of the sound. Null until it is needed. */
  #stretcher: Stretcher | null = null;
  /** The sound before this one, if both were a single clip until the user cut it. */
  #soundBeforeCut: ClipSound | undefined;

  constructor(
    readonly source: AudioSource,
    private readonly files: SoundFiles,
    private readonly rate: number,
  ) {
    const { l: layer, off: compOffset, a: start, b: end, chain } = source;
    const speed = App.clipSpeed(layer);
    let from = Math.round(start * rate);
    // A sound can only start at a whole sample of the film, so it may start slightly too early or too late. Move its
    // start in the media file by the same time. Otherwise clips that were cut from one clip would have small gaps
    // between them.
    let fileStartSeconds = App.mediaTimeAt(layer, start - compOffset) + (from / rate - start) * speed;
    if (fileStartSeconds < 0) {
      from += Math.round((-fileStartSeconds / speed) * rate);
      fileStartSeconds = 0;
    }
    this.from = from;
    this.to = Math.round(end * rate);
    this.#fileStart = Math.round(fileStartSeconds * rate);
    this.#speed = speed;
    this.#hasSteadyGain = hasSteadyGain(layer) && chain.every(({ l }) => hasSteadyGain(l));
  }

  get isStretched(): boolean {
    return Math.abs(this.#speed - 1) >= MAX_SPEED_ERROR;
  }

  /**
   * Finds out whether this sound and one of the `earlier` ones were a single clip until the user cut it. If the clip's
   * speed is changed, this sound then continues the wave of the earlier one, so that the cut doesn't click.
   */
  follow(earlier: readonly ClipSound[]): void {
    this.#soundBeforeCut = earlier.find((sound) => sound.#leadsTo(this));
  }

  #leadsTo(next: ClipSound): boolean {
    const fileEnd = this.#fileStart + (this.to - this.from) * this.#speed;
    return (
      this.isStretched &&
      this.#speed === next.#speed &&
      this.to === next.from &&
      this.source.l.data.mediaId === next.source.l.data.mediaId &&
      Math.abs(fileEnd - next.#fileStart) <= MAX_ROUNDED_SAMPLES
    );
  }

  /**
   * Returns a copy of this sound's `Stretcher`, which changes its speed. The sound after a cut uses this copy to
   * continue the wave of this sound.
   */
  private continuation(): Stretcher | undefined {
    return this.#stretcher?.copy();
  }

  /**
   * Adds this sound to the part of the film that begins at sample `start`. Films are mixed part by part from front to
   * back. No part that contains this sound may be skipped, because a sound whose speed is changed can only be read from
   * front to back.
   */
  async addTo(film: Stereo, start: number): Promise<void> {
    const from = Math.max(this.from, start);
    const length = Math.min(this.to, start + film[0].length) - from;
    if (length <= 0) return;
    const sound = await this.#read(from - this.from, length);
    const part = film.map((samples) => samples.subarray(from - start, from - start + length));
    for (const [channel, samples] of part.entries()) this.#mixInto(samples, sound[channel], from);
  }

  #read(first: number, length: number): Promise<Stereo> {
    const { files, rate } = this;
    const { l: layer } = this.source;
    if (!this.isStretched) return files.read(layer, this.#fileStart + first, length);
    this.#stretcher ??= this.#soundBeforeCut?.continuation() ?? null;
    // Forget the sound before the cut. After thousands of cuts, each sound would otherwise keep all earlier ones in
    // memory.
    this.#soundBeforeCut = undefined;
    this.#stretcher ??= new Stretcher({
      rate,
      start: this.#fileStart,
      speed: this.#speed,
      read: (at, count) => files.read(layer, at, count),
    });
    return this.#stretcher.next(length, breather());
  }

  /**
   * Adds this sound to the samples of the film, with its volume. `from`: position of the first of these samples in the
   * film.
   */
  #mixInto(film: Float32Array, sound: Float32Array, from: number): void {
    if (this.#hasSteadyGain) {
      const gain = this.#gainAt(0);
      for (let i = 0; i < film.length; i++) film[i] += sound[i] * gain;
      return;
    }
    const step = this.rate / GAINS_PER_SECOND;
    for (let i = 0; i < film.length; ) {
      const n = Math.floor((from + i - this.from) / step);
      const gain = this.#gainAt(n);
      const change = (this.#gainAt(n + 1) - gain) / step;
      const first = this.from + n * step - from;
      const end = Math.min(film.length, Math.ceil(first + step));
      for (; i < end; i++) film[i] += sound[i] * (gain + change * (i - first));
    }
  }

  /** Returns the volume `n` steps after the start of the sound. */
  #gainAt(n: number): number {
    const t = this.from / this.rate + n / GAINS_PER_SECOND;
    return FrameStep.gainAt(this.source, Math.min(t, this.to / this.rate - END_MARGIN_SECONDS));
  }
}
