import { App } from "../../core/app";
import type { MediaItem } from "../../core/records";
import type { SoundPiece } from "../decode/sound";
import type { MediaPeaks } from "../media/api";

export type { SoundPiece };

/** The sound of media files, decoded in one place. */
export interface MediaSoundApi {
  /**
   * Decodes the sound of a medium piece by piece, so that an hour of it needs no more memory than a minute; false
   * when the medium has none that can be read here. When a first way to decode fails on the road, the second one
   * begins again from the start.
   */
  read(item: MediaItem, use: (piece: SoundPiece) => void, signal?: AbortSignal): Promise<boolean>;
  /** The whole sound of a file, each moment at its time in the file. Fails for large files. */
  decodeFile(context: BaseAudioContext, url: string): Promise<AudioBuffer>;
  /** What drawings of a medium's sound are made from; null while it is being read, which the first call begins. */
  peaks(item: MediaItem | null | undefined): MediaPeaks | NoSound | null;
  whenPeaks(item: MediaItem): Promise<MediaPeaks | NoSound>;
  /**
   * How loud the sound of a medium is in each frame. At the frame rate of the film this costs nothing more than the
   * peaks; at another one the file is read again.
   */
  levels(item: MediaItem, fps: number): Promise<SoundLevels | NoSound>;
  /** How many media have been read for their peaks. */
  readonly reads: number;
}

/** The mean square of the samples, frame by frame, of the first two channels or the only one. */
export interface SoundLevels {
  fps: number;
  duration: number;
  channels: readonly Float32Array[];
}

/** The medium has no sound, or none that can be read. */
export interface NoSound {
  none: true;
}

declare module "../../core/app" {
  interface Namespaces {
    MediaSound: MediaSoundApi;
  }
}

declare module "../../core/events" {
  interface Events {
    /** The peaks of a medium are there, or it turned out to have no sound. */
    "wavex:peaks": { media: string };
  }
}

/** Implemented by the files of `engine/sound/`. */
export const MediaSound = {} as MediaSoundApi;
App.MediaSound = MediaSound;
