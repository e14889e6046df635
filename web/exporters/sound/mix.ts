import { App } from "../../core/app";
import { util } from "../../core/util";
import { FrameStep } from "../../engine/frame-step/api";
import { hasSteadyGain } from "../../engine/playback/layer-gain";
import type { LimitError } from "../../engine/time-limit";
import { UI } from "../../ui/api";
import { breather } from "../video/keep-alive";
import type { AudioSource, MixProgress, MixResult, SoundStepApi } from "./api";
import { labelOf, SoundFiles, seconds } from "./files";
import { MIN_SECONDS } from "./sources";
import { stretchSound } from "./stretch";

/** Seconds between two computed values of a sound's volume. The volume is interpolated between them. */
const GAIN_STEP_SECONDS = 0.01;
const MAX_GAIN_ERROR = 0.00001;
const END_MARGIN_SECONDS = 0.000001;

/**
 * Returns the volume of a sound between two times of the film, with one value per step. If the volume never changes,
 * returns a single value.
 */
function gainCurve(source: AudioSource, startSeconds: number, endSeconds: number): Float32Array<ArrayBuffer> {
  const at = (t: number) => FrameStep.gainAt(source, Math.min(t, endSeconds - END_MARGIN_SECONDS));
  if (hasSteadyGain(source.l) && source.chain.every(({ l }) => hasSteadyGain(l)))
    return Float32Array.of(at(startSeconds));
  const steps = Math.ceil((endSeconds - startSeconds) / GAIN_STEP_SECONDS);
  const curve = Float32Array.from({ length: steps + 1 }, (_, i) => at(startSeconds + i * GAIN_STEP_SECONDS));
  return curve.every((gain) => Math.abs(gain - curve[0]) <= MAX_GAIN_ERROR) ? curve.subarray(0, 1) : curve;
}

/**
 * Position of a sound in the film and in its media file. Positions in the film are whole samples, so that all sounds
 * are aligned.
 */
interface Place {
  /** Start and end of the sound in the film, in samples. */
  from: number;
  to: number;
  /** Time in seconds at which the sound starts in its media file. */
  fileStartSeconds: number;
}

function placeOf({ l: layer, off: compOffset, a: start, b: end }: AudioSource, rate: number): Place {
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
  return { from, to: Math.round(end * rate), fileStartSeconds };
}

/** Copies the needed part of a sound, so that the rest of a long file can be freed before everything is mixed. */
function copyPart(
  context: BaseAudioContext,
  sound: AudioBuffer,
  fileStartSeconds: number,
  seconds: number,
): AudioBuffer {
  const { numberOfChannels, sampleRate } = sound;
  const from = Math.min(sound.length - 1, Math.round(fileStartSeconds * sampleRate));
  // One additional sample is needed to convert sounds with another sample rate.
  const samples = Math.min(sound.length - from, Math.ceil(seconds * sampleRate) + 1);
  const piece = context.createBuffer(numberOfChannels, samples, sampleRate);
  for (let i = 0; i < numberOfChannels; i++) {
    piece.copyToChannel(sound.getChannelData(i).subarray(from, from + samples), i);
  }
  return piece;
}

class Mixer {
  readonly files: SoundFiles;

  constructor(
    readonly context: OfflineAudioContext,
    signal: AbortSignal | null,
  ) {
    this.files = new SoundFiles(context, signal);
  }

  async add(source: AudioSource, report: (text: string) => void): Promise<void> {
    const sound = await this.files.of(source.l, report);
    const rate = this.context.sampleRate;
    const place = placeOf(source, rate);
    const length = place.to - place.from;
    if (!sound || length < MIN_SECONDS * rate || place.fileStartSeconds >= sound.duration) return;
    const speed = App.clipSpeed(source.l);
    if (Math.abs(speed - 1) < 0.000001) {
      this.#play(source, place, copyPart(this.context, sound, place.fileStartSeconds, length / rate));
      return;
    }
    report(`đổi tốc độ tiếng lớp ${labelOf(source.l)}...`);
    const samples = Math.round((length / rate) * sound.sampleRate);
    this.#play(
      source,
      place,
      await FrameStep.stretch(this.context, sound, place.fileStartSeconds, speed, samples),
    );
  }

  #play(source: AudioSource, { from, to }: Place, buffer: AudioBuffer): void {
    const rate = this.context.sampleRate;
    const [a, b] = [from / rate, to / rate];
    const volume = new GainNode(this.context);
    const curve = gainCurve(source, a, b);
    if (curve.length === 1) volume.gain.value = curve[0];
    else volume.gain.setValueCurveAtTime(curve, a, (curve.length - 1) * GAIN_STEP_SECONDS);
    const player = new AudioBufferSourceNode(this.context, { buffer });
    player.connect(volume).connect(this.context.destination);
    player.start(a, 0, b - a);
  }
}

function tooLong(limit: number): void {
  const time = limit >= 60_000 ? `${Math.round(limit / 60_000)} phút` : `${seconds(limit)} giây`;
  const advice = 'thử "Xuất không có tiếng" hoặc kiểm tra tệp tiếng';
  UI.toast(`Trộn âm thanh quá ${time} — video xuất KHÔNG có tiếng (${advice}).`, "warn");
}

/** Renders the mixed sound of the film. Resolves with null if rendering takes too long. */
async function render(
  context: OfflineAudioContext,
  signal: AbortSignal | null,
  onProgress: (text: string) => void,
): Promise<AudioBuffer | null> {
  const limit = FrameStep.TIMEOUT.render;
  const begin = performance.now();
  const clock = setInterval(() => onProgress(`${seconds(performance.now() - begin)} giây...`), 1000);
  try {
    return await FrameStep.guard(context.startRendering(), limit, "trộn âm thanh", signal);
  } catch (error) {
    if (!(error as LimitError).timeout) throw error;
    tooLong(limit);
    return null;
  } finally {
    clearInterval(clock);
  }
}

async function mix(
  rate: number,
  duration: number,
  onProgress: MixProgress,
  signal: AbortSignal | null,
  result: MixResult,
): Promise<void> {
  const report = (fraction: number, text: string) => onProgress(fraction, `Trộn âm thanh: ${text}`);
  const context = new OfflineAudioContext(2, Math.max(1, Math.ceil(duration * rate)), rate);
  const mixer = new Mixer(context, signal);
  Object.assign(result, mixer.files.notes);
  const found = FrameStep.audioSources(duration);
  const n = found.length;
  const lastUse = new Map(found.map(({ l }, i) => [l.data.mediaId, i]));
  result.sources = n;
  for (const [i, source] of found.entries()) {
    report(i / n, `đọc tiếng lớp ${labelOf(source.l)} — nguồn ${i + 1} / ${n}...`);
    await mixer.add(source, (text) => report(i / n, text));
    if (lastUse.get(source.l.data.mediaId) === i) mixer.files.forget(source.l);
    signal?.throwIfAborted();
  }
  report(1, `đang dựng tiếng (${n} nguồn, ${util.fmtShort(duration)})...`);
  const progress = (text: string) => report(1, `đang dựng tiếng (${n} nguồn) — ${text}`);
  result.buffer = await render(context, signal, progress);
  result.renderTimeout = !result.buffer;
  result.peak = FrameStep.peak(result.buffer);
}

export const mixing = {
  async stretch(context, buffer, m0, speed, n) {
    const { numberOfChannels, sampleRate: rate } = buffer;
    const channels = Array.from({ length: numberOfChannels }, (_, i) => buffer.getChannelData(i));
    const length = Math.max(1, n);
    const job = { channels, rate, start: Math.round(m0 * rate), speed, length };
    const stretched = context.createBuffer(numberOfChannels, length, rate);
    const output = await stretchSound(job, breather());
    for (const [channel, samples] of output.entries()) stretched.copyToChannel(samples, channel);
    return stretched;
  },

  async mixAudio(rate, duration, onProgress, { signal = null } = {}) {
    const result: MixResult = {
      buffer: null,
      sources: 0,
      fails: [],
      viaWebCodecs: [],
      skipped: [],
      renderTimeout: false,
      peak: 0,
    };
    if (!("OfflineAudioContext" in globalThis)) return result;
    try {
      await mix(rate, duration, onProgress, signal, result);
      return result;
    } catch (error) {
      if (!signal?.aborted) throw error;
      return { ...result, buffer: null, peak: 0, cancelled: true };
    }
  },
} satisfies Partial<SoundStepApi>;
