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

/** The left and the right channel of a sound. For a mono sound, both are the same array. */
export type Stereo = readonly [left: Float32Array<ArrayBuffer>, right: Float32Array<ArrayBuffer>];

/** Tells which media files were read in which way, and which sounds are missing in the film. */
export interface MixNotes {
  /** Names of media whose sound could not be read. */
  fails: string[];
  /** Names of media whose sound was decoded in parts with WebCodecs. The others had to be decoded as a whole. */
  viaWebCodecs: string[];
  /** Labels of clips that were omitted because reading their sound took too long. */
  skipped: string[];
}

/** The sound of a film in pieces, so that a long film needs no more memory than a short one. */
export interface SoundPieces {
  /** Samples per second. */
  readonly rate: number;
  /** Number of samples of the whole sound. */
  readonly length: number;
  /** Returns the pieces from front to back. Each call starts anew. */
  pieces(): AsyncIterable<Stereo>;
}

/** The mixed sound of a film. It is made while its pieces are read. */
export interface FilmMix extends SoundPieces {
  /** Number of sounds that can be heard in the film. */
  readonly sources: number;
  /**
   * Tells, for example, which sounds are missing in the film. Complete only after all pieces of the mixed sound were
   * read.
   */
  readonly notes: MixNotes;
  /** Returns the peak level of the first `seconds` of the film, or of the whole film, as far as it was mixed. */
  peak(seconds?: number): number;
  /** Closes the media files. */
  close(): void;
}

export type MixProgress = (fraction: number, text: string) => void;

/**
 * Functions that find and mix the sound of an exported film. They are added to the object `FrameStep`, which
 * prepares the frames of exports.
 */
export interface SoundStepApi {
  /** Finds out which videos have sound, so that silent videos can be left out of the mix. Never rejects. */
  probeAudioTracks(signal?: AbortSignal | null): Promise<void>;
  /** Returns all sounds that can be heard in the open composition, in the order of the layers. */
  audioSources(duration: number): AudioSource[];
  /** Returns the volume of a clip at the film time `t` (in seconds), as a factor. */
  gainAt(source: AudioSource, t: number): number;
  /**
   * Mixes the sound of the whole film from the media files, piece by piece. If a piece can't be mixed or the signal
   * fires, reading the next piece of the result throws an error.
   */
  mixAudio(
    rate: number,
    duration: number,
    onProgress: MixProgress,
    options?: Pick<Partial<ExportContext>, "signal">,
  ): FilmMix;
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
   * Returns the film as a QuickTime file with uncompressed sound. With `replace`, the sound tracks that the film
   * already has are removed. If `sound` is null, no sound is added.
   */
  build(film: Blob, sound: SoundPieces | null, options?: { replace?: boolean }): Promise<Blob>;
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
