import { App } from "../../core/app";
import { type Ordered, OrderedList } from "../../core/ordered";
import type { Layer } from "../../core/records";
import type { Place } from "../../model/project/within";
import type { FilmPicture, FrameSource } from "../decode/api";
import type { RenderOptions } from "../renderer/api";

/** A decoder of a media file. It is lent to one clip at a time. */
export interface PooledDecoder {
  /** Whether a clip uses the decoder for the frame that is being prepared. */
  busy: boolean;
  /** The opened decoder. Null while the decoder is opening, and after a failure. */
  src: FrameSource | null;
  /** Whether the decoder was removed from the pool and is never lent again. */
  dropped: boolean;
  /** Resolves to the decoder as soon as it is open, or to null if it can't be opened. */
  p: Promise<FrameSource | null>;
}

export interface DecoderPool {
  /**
   * Open decoders by media file. The key is the id of the media item, or "layer:" and the layer's id if there is no
   * item. All clips of a file share its decoders.
   */
  pool: Map<string, PooledDecoder[]>;
  /**
   * Ids of layers whose decoder has failed. For the rest of the export, their pictures come from media elements. The
   * name means "no WebCodecs", which is the decoding interface of browsers.
   */
  noWc: Set<string>;
  /**
   * Media files for which no decoder could be opened, so their pictures come from media elements. A file is
   * identified by the id of its media item, or by "layer:" and the layer's id if there is no item.
   */
  refused: Set<string>;
  /** How many seeks in a row have hung, by layer id. */
  hung: Map<string, number>;
}

export interface DecodeStats {
  /** Number of pictures that came from decoders. */
  dec: number;
  /** Number of pictures for which a media element had to seek. */
  seek: number;
  /** Whether the first decoder was opened with hardware acceleration; null before that. */
  hw: boolean | null;
  /** Number of decoders that were opened. */
  opens?: number;
  /** How often an open decoder was used again instead of opening another one. */
  reuse?: number;
  /** How often decoders had to jump to another place in their file. */
  resets?: number;
}

/** The layers of a composition and the time at which they are shown. */
export type FramePlace = Pick<Place, "layers" | "t">;

export interface PrepareOptions {
  /** The layers and the time of the frame to prepare. If omitted, the frame at the playhead is prepared. */
  place?: FramePlace;
  signal?: AbortSignal | null;
  onStep?(text: string): void;
  /** Called for each video clip that may show a wrong picture. */
  onLate?(layer: Layer): void;
  /** If true, each picture is fetched by seeking in the clip's media element. Decoders aren't used. */
  forceSeek?: boolean;
}

export interface FrameOptions extends RenderOptions {
  signal?: AbortSignal | null;
  /** Also draws what lies outside the frame but is visible when the composition is nested in others. */
  whole?: boolean;
}

export type StepTimeouts = Record<
  "decode" | "probe" | "frame" | "frameAt" | "decodeOpen" | "img" | "encode",
  number
>;

/**
 * Prepares a layer whose first drawing is slow. Runs before an export starts, so that the first frames aren't
 * delayed.
 */
export interface WarmUp extends Ordered {
  run(layer: Layer): void;
}
export const warmUps = new OrderedList<WarmUp>("Chuẩn bị");

/**
 * Something that must load before a layer can be drawn, in addition to the layer's own content. Example: the picture
 * of a hand that seems to draw the layer.
 *
 * `ready` is called when the layer's own content has loaded. It returns a promise, or nothing if the layer needs
 * nothing else.
 */
export interface Readiness extends Ordered {
  ready(layer: Layer): Promise<unknown> | null | undefined;
}
export const readiness = new OrderedList<Readiness>("Chờ hình");

/** Waits for pictures, and makes every media source show exactly the frame at the playhead. */
export interface PictureStepApi {
  /** Time limits in milliseconds. Only the time in which the program makes no progress counts. */
  TIMEOUT: StepTimeouts;
  dec: DecoderPool | null;
  decStats: DecodeStats;
  /**
   * Describes what is being done to prepare the current frame, such as seeking a video. Shown as progress and in
   * error messages.
   */
  stepText: string;
  /**
   * Settles like `work`, but rejects if the signal fires first, or if the program makes no progress for `limit`
   * milliseconds (see `noteStep`). `work` itself continues then.
   */
  guard<T>(work: Promise<T>, limit?: number, what?: string, signal?: AbortSignal | null): Promise<T>;
  /**
   * Seeks a media element to `fileTime` seconds after the start of its file. Resolves to true when the element shows
   * the picture of this time.
   */
  seekEl(element: HTMLMediaElement | null | undefined, fileTime: number, limit?: number): Promise<boolean>;
  /** Waits for the pictures of these layers, even if the layers were never shown. Never rejects. */
  whenReady(layers: readonly Layer[], signal?: AbortSignal | null): Promise<void>;
  /**
   * Waits until all pictures, drawings and fonts of the project have loaded, however long that takes. Never rejects.
   * `onProgress` tells how many of the layers are ready.
   */
  prepareAll(signal?: AbortSignal | null, onProgress?: (ready: number, total: number) => void): Promise<void>;
  /**
   * Makes every clip show its picture for the frame that `options.place` describes, by default the frame at the
   * playhead. Resolves to the number of clips that may show a wrong picture.
   */
  prepareFrame(options?: PrepareOptions): Promise<number>;
  /**
   * Waits until all visible layers can be drawn. These are the layers at the playhead, or the layers and time given
   * in `place`. Resolves to the number of video clips that may show a wrong picture. `onLate` is called for each of
   * them.
   */
  settle(signal?: AbortSignal | null, place?: FramePlace, onLate?: PrepareOptions["onLate"]): Promise<number>;
  /**
   * Draws a finished picture of any composition at time `t`, even if the composition isn't displayed. Playback is
   * paused. Resolves to null if the composition no longer exists.
   */
  frameOf(compId: string, t: number, options?: FrameOptions): Promise<HTMLCanvasElement | null>;
  openDecoders(): void;
  closeDecoders(): void;
  dropDecoder(layerId: string, source: FrameSource): void;
  _decMediaKey(layer: Layer): string;
  _borrowDecoder(
    layer: Layer,
    mediaTime: number,
    who: string,
    signal?: AbortSignal | null,
  ): Promise<FrameSource | null>;
  _releaseDecoders(): void;
  _tallyResets(): number;
}

/** Prepares video frames and sounds for exports. The exporters add the functions for sound to this interface. */
export interface FrameStepApi extends PictureStepApi {}

declare module "../../core/records" {
  interface LayerRuntime {
    /** The picture that an export has decoded for the frame being drawn. */
    exportFrame?: FilmPicture | null;
    /**
     * Makes a paused video show exactly the picture of its current time. After a seek, browsers sometimes show a
     * neighbouring picture.
     */
    showRightPicture?(): Promise<void>;
  }
}

declare module "../../core/app" {
  interface Namespaces {
    FrameStep: FrameStepApi;
    /** Resolves when the picture has loaded or failed, or if the program makes no progress for `limit` milliseconds. */
    imgReady(picture: HTMLImageElement | null | undefined, limit?: number): Promise<void>;
  }
}

export const FrameStep = {} as FrameStepApi;
App.FrameStep = FrameStep;
