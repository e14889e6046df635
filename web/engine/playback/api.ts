import { App } from "../../core/app";
import { type Ordered, OrderedList } from "../../core/ordered";
import type { Layer } from "../../core/records";
import type { NestingStep, Place } from "../../model/project/within";
import type { FrameChange } from "../renderer/api";

/** Where `walkMedia` stands when it visits a layer. */
export interface MediaWalkContext {
  /** Time in the layer's own composition. */
  t: number;
  /** The layer and every composition layer above it play now. */
  active: boolean;
  /** A composition layer above is muted; the layer's own flag is not included. */
  muted: boolean;
  /** Product of the gains of the composition layers above; 1 at the top. */
  vol: number;
}

export type MediaVisitor = (layer: Layer, context: MediaWalkContext, above: NestingStep | null) => void;

export interface EngineApi {
  /** Holds the last picture at `_scale`. */
  canvas: HTMLCanvasElement;
  ctx: CanvasRenderingContext2D;
  playing: boolean;
  loop: boolean;
  /** An export runs: full scale, no loop. Prefer `holdExport`, which cannot leave it on. */
  exporting: boolean;
  /** Playback speed against real time. */
  rate: number;
  /** The preview's render scale; without it, or when it gives 0, full scale. */
  proxyScale?: () => number;
  _scale: number;
  /** The next animation frame redraws: all, or what one change has touched. */
  _dirty: FrameChange;
  /** Nothing that the last picture shows is still on its way. */
  isWhole: boolean;
  /** Clock and composition time at which this run of playback began. */
  _wall0: number;
  _t0: number;
  _started: boolean;
  actx?: AudioContext;
  master?: GainNode;
  /** Recordable output of the audio graph. */
  dest?: MediaStreamAudioDestinationNode;
  _unlocked: boolean;
  start(): void;
  syncSize(): void;
  maxTime(): number;
  render(): void;
  seek(t: number): void;
  play(): void;
  pause(): void;
  toggle(): void;
  /** Exporting mode until the returned function is called; several may hold it at once. */
  holdExport(): () => void;
  /** Visits the composition on show at the playhead, or another one at a time of its own. */
  walkMedia(visit: MediaVisitor, place?: Pick<Place, "layers" | "t">): void;
  syncMedia(playing: boolean): void;
  getAudioCtx(): AudioContext;
  resumeAudio(gesture?: boolean): void;
  ensureAudio(layer: Layer): void;
  ensureAllAudio(): void;
  /** Speakers on or off; the recordable output stays. */
  setMonitor(on: boolean): void;
  /** Something in the composition on show, or nested in it, can be heard. */
  hasAudioLayers(): boolean;
  applyGain(node: GainNode | null | undefined, gain: number, playing: boolean): void;
  scheduleGains(): void;
}

/** What has to happen before playback begins. */
export interface PlayStep extends Ordered {
  run(): void;
}
export const playSteps = new OrderedList<PlayStep>("Phát");

/** Animated volumes and fades. Without it, the static volume of each layer counts. */
export interface VolumeApi {
  /** Linear gain of the layer alone, fades included; mute and reverse are not. */
  gainOf(layer: Layer, t: number): number;
}

declare module "../../core/app" {
  interface Namespaces {
    Volume?: VolumeApi;
    Engine: EngineApi;
    clipSpeed(layer: Layer | null | undefined): number;
    /** The time in the clip's file at a composition time. */
    mediaTimeAt(layer: Layer, t: number): number;
  }
}

declare module "../../core/events" {
  interface Events {
    "time:changed": { t: number; playing: boolean };
    /** The playhead was put somewhere, by a click or in a drag. */
    "time:seek": undefined;
    "play:state": { playing: boolean };
    "play:end": Record<string, never>;
    "frame:rendered": { t: number };
    "video:reverse": { mediaId: string; ready: boolean };
  }
}

declare module "../../core/records" {
  interface LayerRuntime {
    /** The clip is reversed and its prepared frames cover it. */
    revReady?(): boolean;
  }
}

/** Playback; implemented by the files of `engine/playback/`. */
export const Engine = {} as EngineApi;
App.Engine = Engine;
