import { App } from "../../core/app";
import type { Pair, Point } from "../../core/geometry";
import type { ViewerApi } from "../../core/ports";
import type { Layer } from "../../core/records";

/** What is kept from take to take. */
export interface MotionRecOptions {
  /** Of the playback during a take. */
  speed: number;
  /** How many pixels the keyframes may lie beside what was drawn; 0 keeps one on every frame. */
  tol: number;
  /** Frames to each side that are averaged. */
  smooth: number;
  /** Old keyframes inside the recorded span go. */
  overwrite: boolean;
  /** The sound stays on. */
  audio: boolean;
  /** The way of the last take stays on show for a while. */
  trail: boolean;
}

/** What the pointer moves: the position of a layer, or one of its pins. */
export type TakeKind = "pos" | "pin";

export interface TakeTarget {
  layer: Layer;
  prop: string;
  pinId?: string;
}

/** Shown in the place of the keyframes while the layer is recorded. */
export interface RecOverride {
  kind: TakeKind;
  /** The pin. */
  id?: string;
  cur: Pair;
  curT: number;
}

/** Motions drawn by hand while the composition plays. */
export interface MotionRecApi {
  options: MotionRecOptions;
  readonly DEFAULTS: Readonly<MotionRecOptions>;
  /** Armed: a press on what can be recorded begins a take. */
  isOn(): boolean;
  isRecording(): boolean;
  set(on: boolean): void;
  setOption<K extends keyof MotionRecOptions>(key: K, value: MotionRecOptions[K]): void;
  /** `event`: where the pointer is, in the edited composition. */
  begin(kind: TakeKind, targets: readonly TakeTarget[], event: Point): void;
  move(x: number, y: number): void;
  /** Writes the keyframes; null when nothing was recorded or nothing is wanted. */
  finish(commit: boolean): { keys: number; samples: number } | null;
  /** False without a take. */
  cancel(): boolean;
  algo: {
    resample(times: readonly number[], values: readonly Pair[], fps: number): { ts: number[]; vs: Pair[] };
    smooth(values: readonly Pair[], radius: number): Pair[];
    /** The places that are kept, in their order. */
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
    /** Motion recording is armed. Never saved. */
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
