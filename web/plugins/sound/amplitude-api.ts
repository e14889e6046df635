import type { Layer, PropValue } from "../../core/records";
import type { Interpolation } from "../../model/layer";

/** An amplitude layer and the composition that holds it. */
export interface AmplitudeEntry {
  layer: Layer;
  id: string;
  name: string;
  compId: string;
  compName: string;
}

/** Copied keyframes of any properties; `t0` is the time of the first. */
export interface CopiedKeys {
  items: readonly { prop: string; t: number; v: PropValue; interp: Interpolation }[];
  t0: number;
}

/** The loudness of sounds, frame by frame, that other layers follow. */
export interface AmplitudeApi {
  /**
   * The level from 0 to 1, 0 outside the clip. The time is that of the reader's composition when there is a reader,
   * a layer or the id of a composition, else that of the amplitude layer's own.
   */
  valueAt(amplitude: Layer | string | null | undefined, t: number, reader?: Layer | string | null): number;
  /** A time of one composition as a time of another, along the layers through which one shows the other. */
  mapTime(from: string | null | undefined, to: string | null | undefined, t: number): number;
  /** The amplitude layers of the open composition. */
  list(): Layer[];
  /** Those of every composition, the open one's first. */
  list(all: true): AmplitudeEntry[];
  /** Pastes copied slider keyframes onto the selected property; false when that is not what is wanted. */
  pasteFromKeyClip(clip: CopiedKeys): boolean;
}

declare module "../../core/app" {
  interface Namespaces {
    Amplitude?: AmplitudeApi;
  }
}
