import { App } from "../../core/app";
import type { ExportContext } from "../../core/defs";
import type { Layer } from "../../core/records";

/** A clip that can be heard in the exported film. `l` is its layer. */
export interface AudioSource {
  l: Layer;
  /**
   * Offset in seconds between the time in the layer's composition and the time in the film: film time = composition
   * time + `off`.
   */
  off: number;
  /** Time in which the clip can be heard: `a` is its start and `b` its end, in seconds of the film. */
  a: number;
  b: number;
  /**
   * The layers that show the nested compositions around the clip, the outermost layer first. Empty if the clip isn't
   * in a nested composition. For each layer `l`: film time = time in the composition that contains `l`, plus `off`
   * seconds.
   */
  chain: { l: Layer; off: number }[];
}

export interface MixResult {
  /** The mixed sound. Null if mixing took too long, was cancelled or isn't possible in this browser. */
  buffer: AudioBuffer | null;
  sources: number;
  /** Names of media whose sound could not be read. */
  fails: string[];
  /** Names of media that the browser's `decodeAudioData` couldn't read, but WebCodecs could. */
  viaWebCodecs: string[];
  /** Labels of clips that were omitted because reading their sound took too long. */
  skipped: string[];
  renderTimeout: boolean;
  peak: number;
  cancelled?: true;
}

export type MixProgress = (fraction: number, text?: string) => void;

/**
 * Functions that find, decode and mix the sound of an exported film. They are added to the object `FrameStep`, which
 * prepares the frames of exports.
 */
export interface SoundStepApi {
  /** Finds out which videos have sound, so that silent videos can be left out of the mix. Never rejects. */
  probeAudioTracks(signal?: AbortSignal | null): Promise<void>;
  /** Returns all sounds that can be heard in the open composition, in the order of the layers. */
  audioSources(duration: number): AudioSource[];
  /** Returns the volume of a clip at the film time `t` (in seconds), as a factor. */
  gainAt(source: AudioSource, t: number): number;
  /** Decodes the sound of a file. Rejects if this takes more than `limit` milliseconds. */
  decode(
    context: BaseAudioContext,
    url: string,
    limit: number,
    signal?: AbortSignal | null,
  ): Promise<AudioBuffer>;
  /**
   * Returns `n` samples of the buffer, played at another speed but the same pitch. `m0` is the time in the buffer, in
   * seconds, at which the samples start.
   */
  stretch(
    context: BaseAudioContext,
    buffer: AudioBuffer,
    m0: number,
    speed: number,
    n: number,
  ): Promise<AudioBuffer>;
  /** Returns the largest sample value. Reads only every `step`th sample. */
  peak(buffer: AudioBuffer | null | undefined, step?: number): number;
  peakRange(buffer: AudioBuffer | null | undefined, from: number, to: number): number;
  /** Mixes the sound of the whole film from the media files. */
  mixAudio(
    rate: number,
    duration: number,
    onProgress: MixProgress,
    options?: Pick<Partial<ExportContext>, "signal">,
  ): Promise<MixResult>;
  /**
   * Returns a valid AudioSpecificConfig, which players need to decode AAC, whatever the encoder provides as
   * description.
   */
  normalizeAsc(
    description: Uint8Array | null | undefined,
    rate: number,
    channels: number,
  ): Uint8Array<ArrayBuffer>;
}

export interface MovPcmApi {
  /**
   * Returns the film as a QuickTime file with uncompressed sound. With `replace`, its own sound tracks are removed.
   * Without a buffer, no sound is added.
   */
  build(film: Blob, sound: AudioBuffer | null, options?: { replace?: boolean }): Promise<Blob>;
}

declare module "../../engine/frame-step/api" {
  interface FrameStepApi extends SoundStepApi {}
}

declare module "../../core/app" {
  interface Namespaces {
    MovPcm: MovPcmApi;
  }
}

export const MovPcm = {} as MovPcmApi;
App.MovPcm = MovPcm;
