import { App } from "../../core/app";
import { type Ordered, OrderedList } from "../../core/ordered";
import type { Layer } from "../../core/records";
import type { Place } from "../../model/project/within";
import type { FilmPicture, FrameSource } from "../decode/api";
import type { RenderOptions } from "../renderer/api";

/** A decoder of a medium, lent to one clip at a time. */
export interface PooledDecoder {
  /** Lent out for the frame being prepared. */
  busy: boolean;
  /** Absent while it opens and after a failure. */
  src: FrameSource | null;
  /** Never lent again. */
  dropped: boolean;
  p: Promise<FrameSource | null>;
}

export interface DecoderPool {
  /** By media key: clips cut from one file share its decoders. */
  pool: Map<string, PooledDecoder[]>;
  /** Ids of layers that go on with their media element. */
  noWc: Set<string>;
  /** Media keys of files that only a media element can play. */
  refused: Set<string>;
}

export interface DecodeStats {
  /** Frames from decoders, and frames reached by seeking a media element. */
  dec: number;
  seek: number;
  /** Whether the first decoder asked for hardware. */
  hw: boolean | null;
  opens?: number;
  reuse?: number;
  resets?: number;
}

/** A composition at a time of its own. */
export type FramePlace = Pick<Place, "layers" | "t">;

export interface PrepareOptions {
  /** Another frame than the one at the playhead. */
  place?: FramePlace;
  signal?: AbortSignal | null;
  onStep?(text: string): void;
  /** Brings every clip to its place through its media element. */
  forceSeek?: boolean;
}

export interface FrameOptions extends RenderOptions {
  signal?: AbortSignal | null;
  /** All that is seen of it in other compositions, also beyond its frame. */
  whole?: boolean;
}

export type StepTimeouts = Record<
  "decode" | "render" | "probe" | "frame" | "frameAt" | "decodeOpen" | "img" | "encode",
  number
>;

/** Builds what drawing a layer takes long for, before frames are asked for one by one. */
export interface WarmUp extends Ordered {
  run(layer: Layer): void;
}
export const warmUps = new OrderedList<WarmUp>("Chuẩn bị");

/** What a layer needs beside the picture of its own type before it can be drawn; asked once that is there. */
export interface Readiness extends Ordered {
  ready(layer: Layer): Promise<unknown> | null | undefined;
}
export const readiness = new OrderedList<Readiness>("Chờ hình");

/** Waits for pictures, and brings every source to exactly the frame at the playhead. */
export interface PictureStepApi {
  /** Time limits in milliseconds. */
  TIMEOUT: StepTimeouts;
  dec: DecoderPool | null;
  decStats: DecodeStats;
  /** The last step reported, for the texts of progress and failures. */
  stepText: string;
  /** Settles like `work`, or fails when the limit passes or the signal fires first. The work itself goes on. */
  guard<T>(work: Promise<T>, limit?: number, what?: string, signal?: AbortSignal | null): Promise<T>;
  /** True once the element shows the picture of that file time. */
  seekEl(element: HTMLMediaElement | null | undefined, fileTime: number, limit?: number): Promise<boolean>;
  /** Waits for the pictures of these layers, also of those that were never shown. Never fails. */
  whenReady(layers: readonly Layer[]): Promise<void>;
  /** Waits once for pictures, drawings and fonts. Never fails. */
  prepareAll(): Promise<void>;
  /** Completes with the number of clips whose picture is not certain. */
  prepareFrame(options?: PrepareOptions): Promise<number>;
  /**
   * Waits for everything that the frame at the playhead shows and brings it there: then it can be drawn. Completes
   * with the number of clips whose picture is not certain.
   */
  settle(signal?: AbortSignal | null, place?: FramePlace): Promise<number>;
  /**
   * The finished picture of any composition at a time of its own, on show or not: brings what it shows there, and
   * nothing else. Playback is paused. Null when the composition is gone.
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

/** The exporters add what makes the sound of films. */
export interface FrameStepApi extends PictureStepApi {}

declare module "../../core/records" {
  interface LayerRuntime {
    /** What an export decoded for the frame that it draws now. */
    exportFrame?: FilmPicture | null;
    /** Sees to it that a resting element's picture is the one of its time. */
    correct?(): Promise<void>;
  }
}

declare module "../../core/app" {
  interface Namespaces {
    FrameStep: FrameStepApi;
    /** Completes when the picture has loaded or failed, or when the time limit in milliseconds passes. */
    imgReady(picture: HTMLImageElement | null | undefined, limit?: number): Promise<void>;
  }
}

export const FrameStep = {} as FrameStepApi;
App.FrameStep = FrameStep;
