import { App } from "../core/app";
import type { Layer } from "../core/records";

/** Where `walkMedia` stands: the layer's composition time and whether it plays now. */
export interface MediaWalkContext {
  /** Time in the layer's composition. */
  t: number;
  active: boolean;
  /** Product of the enclosing layers' volumes, mutes and fades. */
  gain: number;
  muted: boolean;
  depth: number;
}

export interface EngineApi {
  canvas: HTMLCanvasElement;
  ctx: CanvasRenderingContext2D;
  /** Render scale of the preview now; 1 while exporting. */
  _scale: number;
  _dirty: boolean;
  _started: boolean;
  loop: boolean;
  rate: number;
  /** An export runs: full scale, no loop. */
  exporting: boolean;
  /** Recordable output of the audio graph. */
  dest?: MediaStreamAudioDestinationNode;
  proxyScale?: () => number;
  start(): void;
  syncSize(): void;
  maxTime(): number;
  render(): void;
  seek(t: number): void;
  play(): void;
  pause(): void;
  toggle(): void;
  walkMedia(visit: (layer: Layer, context: MediaWalkContext) => void): void;
  syncMedia(playing: boolean): void;
  getAudioCtx(): AudioContext;
  resumeAudio(gesture?: boolean): void;
  ensureAudio(layer: Layer): void;
  ensureAllAudio(): void;
  setMonitor(on: boolean): void;
  hasAudioLayers(): boolean;
  applyGain(node: GainNode, gain: number, playing: boolean): void;
  scheduleGains(): void;
}

declare module "../core/app" {
  interface Namespaces {
    Engine: EngineApi;
    clipSpeed(layer: Layer | null | undefined): number;
    /** The time in the clip's file at a composition time. */
    mediaTimeAt(layer: Layer, t: number): number;
  }
}

declare module "../core/events" {
  interface Events {
    "time:changed": { t: number; playing: boolean };
    "play:state": { playing: boolean };
    "play:end": Record<string, never>;
    "frame:rendered": { t: number };
    "video:reverse": { mediaId: string; ready: boolean };
    "media:changed": undefined;
  }
}

/** Playback; implemented by the files of `engine/playback/`. */
export const Engine = {} as EngineApi;
App.Engine = Engine;
