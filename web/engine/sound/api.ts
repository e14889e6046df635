import { App } from "../../core/app";
import type { MediaItem } from "../../core/records";
import type { SoundPart } from "../decode/sound-parts";
import type { MediaPeaks } from "../media/api";

export type { SoundPart };

/** Decodes the sound of media files. */
export interface MediaSoundApi {
  /**
   * Decodes the sound of a medium part by part, so that an hour of sound needs no more memory than a minute. If sound
   * is missing in the file, such as after a pause of the recorder, the next part starts later. Resolves to false if the
   * medium has no readable sound.
   *
   * `use` gets each part of the sound once, even if one decoder fails halfway and another one continues. The first part
   * contains the time `from`, in seconds of the file.
   */
  read(
    item: MediaItem,
    use: (part: SoundPart) => void,
    signal?: AbortSignal,
    from?: number,
  ): Promise<boolean>;
  /**
   * Decodes the whole sound of a file. A sound that starts late gets silence before it, so all times are those of the
   * file. Rejects if the file is large.
   */
  decodeFile(context: BaseAudioContext, url: string): Promise<AudioBuffer>;
  /**
   * Returns the data for drawing a medium's waveform; null if the sound hasn't been read yet. The first call starts
   * reading the sound.
   */
  peaks(item: MediaItem | null | undefined): MediaPeaks | NoSound | null;
  whenPeaks(item: MediaItem): Promise<MediaPeaks | NoSound>;
  /**
   * Returns how loud a medium's sound is during each frame of a film with `fps` frames per second.
   *
   * For the frame rate of the open composition, this is computed when the file is read for its waveform. For another
   * frame rate, the file is read again.
   */
  levels(item: MediaItem, fps: number): Promise<SoundLevels | NoSound>;
  /** Counts how often the sound of any medium was read from its file. */
  readonly reads: number;
}

/** Mean square of the samples in each frame. There are one or two channels; surround sound is mixed down to two. */
export interface SoundLevels {
  fps: number;
  duration: number;
  channels: readonly Float32Array[];
}

/** Result for a medium without sound, or with sound that can't be read. */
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
    /** The peaks of a medium are ready, or the medium has turned out to have no sound. */
    "wavex:peaks": { media: string };
  }
}

/** Reads the sound of media files. The files of `engine/sound/` add the functions. */
export const MediaSound = {} as MediaSoundApi;
App.MediaSound = MediaSound;
