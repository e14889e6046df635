import { App } from "../../core/app";
import type { ExportContext } from "../../core/defs";
import type { Layer } from "../../core/records";

/** A clip that is heard in the film. */
export interface AudioSource {
  l: Layer;
  /** From the time of the layer's own composition to that of the film. */
  off: number;
  /** When it is heard, in seconds of the film; all compositions around it are taken into account. */
  a: number;
  b: number;
  /** The composition layers around it from the outside in, each with its own offset. */
  chain: { l: Layer; off: number }[];
}

export interface MixResult {
  /** Null when mixing took too long, was cancelled or is impossible here. */
  buffer: AudioBuffer | null;
  sources: number;
  /** Names of media whose sound could not be read. */
  fails: string[];
  /** Names of media that the second way to decode them read. */
  viaWebCodecs: string[];
  /** Labels of clips left out because reading their sound took too long. */
  skipped: string[];
  renderTimeout: boolean;
  peak: number;
  cancelled?: true;
}

export type MixProgress = (fraction: number, text?: string) => void;

/** The sound's share of `FrameStep`. */
export interface SoundStepApi {
  /** Finds out which films have sound, so that silent ones no longer count. Never fails. */
  probeAudioTracks(signal?: AbortSignal | null): Promise<void>;
  /** Everything that can be heard in the open composition, in the order of its layers. */
  audioSources(duration: number): AudioSource[];
  /** The linear gain of a source at a time of the film. */
  gainAt(source: AudioSource, t: number): number;
  decode(
    context: BaseAudioContext,
    url: string,
    limit: number,
    signal?: AbortSignal | null,
  ): Promise<AudioBuffer>;
  /** `n` samples from the file time `m0` on at another pace and the same pitch. */
  stretch(
    context: BaseAudioContext,
    buffer: AudioBuffer,
    m0: number,
    speed: number,
    n: number,
  ): Promise<AudioBuffer>;
  /** The largest sample value; reads every `step`th sample. */
  peak(buffer: AudioBuffer | null | undefined, step?: number): number;
  peakRange(buffer: AudioBuffer | null | undefined, from: number, to: number): number;
  /** The sound of the whole film, made from the files. */
  mixAudio(
    rate: number,
    duration: number,
    onProgress: MixProgress,
    options?: Pick<Partial<ExportContext>, "signal">,
  ): Promise<MixResult>;
  /** A valid AudioSpecificConfig from whatever an encoder describes its sound with. */
  normalizeAsc(
    description: Uint8Array | null | undefined,
    rate: number,
    channels: number,
  ): Uint8Array<ArrayBuffer>;
}

export interface MovPcmApi {
  /**
   * The film as QuickTime file with uncompressed sound. With `replace` its own sound tracks are left out; without
   * a buffer no sound is added.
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
