import { App } from "../../core/app";
import { type Ordered, OrderedList } from "../../core/ordered";
import type { Layer } from "../../core/records";
import type { NestingStep, Place } from "../../model/project/within";
import type { FrameChange } from "../renderer/api";

/** State of a layer at the time when `walkMedia` visits it. */
export interface MediaWalkContext {
  /** Time in the layer's own composition, in seconds. */
  t: number;
  /**
   * Whether the layer is running at time `t`: it has started and not yet ended. If the layer lies in a nested
   * composition, the layers that show this composition must be running, too.
   */
  active: boolean;
  /** Whether a composition that contains this layer is muted. The layer's own `muted` isn't included. */
  muted: boolean;
  /** Product of the volumes of all compositions that contain this layer, as a factor; 1 if there are none. */
  vol: number;
}

export type MediaVisitor = (layer: Layer, context: MediaWalkContext, above: NestingStep | null) => void;

export interface EngineApi {
  /** Contains the last drawn frame, scaled by `_scale`. */
  canvas: HTMLCanvasElement;
  ctx: CanvasRenderingContext2D;
  playing: boolean;
  loop: boolean;
  /**
   * Whether an export runs. Frames are then drawn at full scale, and playback doesn't loop. Prefer `holdExport`,
   * which resets this reliably.
   */
  exporting: boolean;
  /**
   * Whether all frames are drawn with as little detail as frames during playback, even while playback is stopped.
   * Otherwise a film recorded from the screen could be sharper at its start and end.
   */
  isAlwaysBrief: boolean;
  /** Whether the screen is recorded with the sound of the program. */
  isRecorded?: () => boolean;
  /**
   * Whether the playhead moves as soon as playback starts. Otherwise it waits until the user hears the sound, which
   * takes a moment with wireless headphones.
   */
  startsAtOnce?: boolean;
  /** Playback speed; 1 is real time. */
  rate: number;
  /** Returns the render scale of the preview. Full scale is used if this hook is missing or returns 0. */
  proxyScale?: () => number;
  _scale: number;
  /** What the next animation frame must redraw: nothing, everything, or one changed part. */
  _dirty: FrameChange;
  /** Whether the last drawn frame is complete. False while it lacks a picture that is still loading. */
  isWhole: boolean;
  /**
   * Start of the current run of playback: `_wall0` is the clock (`performance.now()`), `_t0` the composition time.
   */
  _wall0: number;
  _t0: number;
  /** Whether `start` was called, so that the viewer is drawn. */
  _started: boolean;
  actx?: AudioContext;
  master?: GainNode;
  /** Output of the audio graph as a stream that can be recorded. */
  dest?: MediaStreamAudioDestinationNode;
  /** Whether the browser lets the page play sound. Browsers allow it after the user's first click or key press. */
  _unlocked: boolean;
  start(): void;
  syncSize(): void;
  maxTime(): number;
  render(): void;
  seek(t: number): void;
  play(): void;
  pause(): void;
  toggle(): void;
  /** Turns on the exporting mode until the returned function is called. Several callers may hold the mode at once. */
  holdExport(): () => void;
  /**
   * Calls `visit` for the layers of the displayed composition at the playhead, or for those of `place`. Layers of
   * nested compositions are visited too.
   */
  walkMedia(visit: MediaVisitor, place?: Pick<Place, "layers" | "t">): void;
  syncMedia(playing: boolean): void;
  getAudioCtx(): AudioContext;
  resumeAudio(gesture?: boolean): void;
  ensureAudio(layer: Layer): void;
  ensureAllAudio(): void;
  /** Switches the speakers on or off. Recordings of the program's sound continue in both cases. */
  setMonitor(on: boolean): void;
  /** Whether anything can be heard in the displayed composition, nested compositions included. */
  hasAudioLayers(): boolean;
  applyGain(node: GainNode | null | undefined, gain: number, playing: boolean): void;
  scheduleGains(): void;
}

/** A task that runs before playback begins. */
export interface PlayStep extends Ordered {
  run(): void;
}
export const playSteps = new OrderedList<PlayStep>("Phát");

/** Computes animated volumes and fades. If this is missing, each layer's static volume applies. */
export interface VolumeApi {
  /** Returns the layer's own linear gain with its fades. Ignores whether the layer is muted or reversed. */
  gainOf(layer: Layer, t: number): number;
}

declare module "../../core/app" {
  interface Namespaces {
    Volume?: VolumeApi;
    Engine: EngineApi;
    clipSpeed(layer: Layer | null | undefined): number;
    /** Converts a composition time to a time in the clip's file, both in seconds. */
    mediaTimeAt(layer: Layer, t: number): number;
  }
}

declare module "../../core/events" {
  interface Events {
    /** `isKept`: the playhead hasn't moved. The event is emitted because the composition has changed. */
    "time:changed": { t: number; playing: boolean; isKept?: boolean };
    /** The playhead was moved by `Engine.seek`, for example by a click or a drag. */
    "time:seek": undefined;
    "play:state": { playing: boolean };
    "play:end": Record<string, never>;
    "frame:rendered": { t: number };
    "video:reverse": { mediaId: string; ready: boolean };
  }
}

declare module "../../core/records" {
  interface LayerRuntime {
    /**
     * Only for reversed video clips. Returns true once all frames of the clip have been captured as pictures. These
     * pictures are shown from then on, because media elements can't play backwards.
     */
    revReady?(): boolean;
  }
}

/** Playback. The files of `engine/playback/` add the functions. */
export const Engine = {} as EngineApi;
App.Engine = Engine;
