import { App } from "../../core/app";
import type { Pair, Point } from "../../core/geometry";
import type { ViewerApi } from "../../core/ports";
import type { Layer } from "../../core/records";

/** Options for recording movements, which apply to all recordings. */
export interface MotionRecOptions {
  /** Speed of the playback during a recording. */
  speed: number;
  /** Maximum deviation in pixels between keyframes and the drawn movement. 0 creates a keyframe for every frame. */
  tol: number;
  /**
   * Strength of the smoothing. Each recorded position becomes the average of itself and this number of frames before
   * and after it. 0 switches smoothing off.
   */
  smooth: number;
  /** Whether existing keyframes in the recorded time are removed. */
  overwrite: boolean;
  /** Whether the sound plays during a recording. */
  audio: boolean;
  /** Whether the line that the pointer drew in the last recording stays visible for a while. */
  trail: boolean;
}

/**
 * What the user moves with the pointer during a recording: whole layers ("pos", their position), or a puppet pin
 * ("pin"). A puppet pin is a point that bends a layer's picture when it moves.
 */
export type RecordedKind = "pos" | "pin";

export interface RecordedProperty {
  layer: Layer;
  prop: string;
  pinId?: string;
}

/** While a layer or puppet pin is being recorded, this value replaces the one from its keyframes. */
export interface RecOverride {
  kind: RecordedKind;
  /** Id of the recorded puppet pin. Undefined if the layer's position is recorded. */
  id?: string;
  /** The latest recorded position: x and y. */
  cur: Pair;
  /** When this position was recorded, in seconds of the composition. */
  curT: number;
}

/** Records movements that the user draws while the composition plays. */
export interface MotionRecApi {
  options: MotionRecOptions;
  readonly DEFAULTS: Readonly<MotionRecOptions>;
  /** Whether recording is switched on. A press on a selected layer or pin then starts a recording. */
  isOn(): boolean;
  isRecording(): boolean;
  set(on: boolean): void;
  setOption<K extends keyof MotionRecOptions>(key: K, value: MotionRecOptions[K]): void;
  /**
   * Starts recording how the user moves layers or a puppet pin with the pointer. `event` contains the pointer's
   * position in the composition that is being edited.
   */
  begin(kind: RecordedKind, targets: readonly RecordedProperty[], event: Point): void;
  move(x: number, y: number): void;
  /** Ends the recording and creates the keyframes. Returns null if nothing was recorded or `commit` is false. */
  finish(commit: boolean): { keys: number; samples: number } | null;
  /** Returns false if no recording was running. */
  cancel(): boolean;
  algo: {
    resample(times: readonly number[], values: readonly Pair[], fps: number): { ts: number[]; vs: Pair[] };
    smooth(values: readonly Pair[], radius: number): Pair[];
    /**
     * Simplifies a recorded movement. Returns the indexes of the samples that are needed as keyframes, in ascending
     * order. The other samples deviate from the simplified movement by at most `tolerance`.
     */
    rdp(times: readonly number[], values: readonly Pair[], tolerance: number): number[];
  };
  drawOverlay(ctx: CanvasRenderingContext2D, viewer: ViewerApi): void;
}

declare module "../../core/records" {
  interface LayerRuntime {
    rec?: RecOverride;
  }
}

declare module "../../core/state" {
  interface AppState {
    /** Whether recording movements is switched on. Never saved. */
    recordMotion?: boolean;
  }
}

declare module "../../core/events" {
  interface Events {
    "motionrec:changed": { on: boolean };
    "motionrec:state": { recording: boolean };
  }
}

declare module "../../core/app" {
  interface Namespaces {
    MotionRec?: MotionRecApi;
  }
}

export const MotionRec = {} as MotionRecApi;
App.MotionRec = MotionRec;
