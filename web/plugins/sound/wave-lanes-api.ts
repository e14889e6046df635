import { App } from "../../core/app";
import type { Ordered, OrderedList } from "../../core/ordered";
import type { Layer, MediaItem } from "../../core/records";
import type { MediaPeaks } from "../../engine/media/api";
import type { NoSound } from "../../engine/sound/api";
import type { Row } from "../../model/tracks/api";

/**
 * A kind of waveform lane. A lane is a row of the timeline that shows the sound of a row's clips in detail. The first
 * kind that fits a clip is used.
 */
export interface WaveKind extends Ordered {
  fits(layer: Layer): boolean;
  label(layer: Layer): string;
  /** Additional text for the tooltip of the lane's name. */
  hint?: string;
  /** Returns the media item whose sound the lane shows. */
  media(layer: Layer): MediaItem | null | undefined;
  /**
   * Converts a time of the layer's composition into a position in the sound file, in seconds. Returns null where the
   * sound isn't heard.
   */
  timeAt(layer: Layer, t: number): number | null;
  /**
   * Returns the factor for the sound's level at a time. Without this function, the sound is shown at its original
   * level.
   */
  gainAt?(layer: Layer, t: number): number;
  /** A curve that is drawn on top of the waveform. Its values are from 0 to 1. */
  curve?: { color: string; at(layer: Layer, t: number): number | null };
  /**
   * Returns a text that changes whenever the waveform lane must be redrawn. Changes of the layer's times, speed and
   * volume are detected without this text.
   */
  looks?(layer: Layer): string;
}

export interface WaveXApi {
  /** Height in pixels of the waveform lane below a timeline row. */
  ROWH: number;
  readonly kinds: OrderedList<WaveKind>;
  /** Counters for tests: sound files that were read, and waveforms that were drawn. */
  readonly stats: { readonly decodes: number; draws: number };
  kindOf(layer: Layer): string | undefined;
  /** Whether the row can show a waveform lane below it, because it contains clips with sound. */
  canRow(row: Row): boolean;
  rowOpen(row: Row): boolean;
  /** Opens or closes the waveform lane of a row. */
  toggle(row: Row): void;
  peaks(item: MediaItem | null | undefined): MediaPeaks | NoSound | null;
  whenPeaks(item: MediaItem): Promise<MediaPeaks | NoSound>;
  /**
   * Returns the picture of a clip's waveform. If the clip is too long for one picture, returns the part around `x`
   * pixels from its start. `pps` is the timeline's zoom in pixels per second.
   */
  canvasOf(layer: Layer, pps: number, x?: number): HTMLCanvasElement;
  row(row: Row, trackWidth: number, pps: number): HTMLElement;
  /** Returns the button that opens and closes a row's waveform lane, or null for rows without sound. */
  button(row: Row): HTMLElement | null;
}

declare module "../../core/app" {
  interface Namespaces {
    WaveX?: WaveXApi;
  }
}

declare module "../../core/records" {
  interface Layer {
    /** Whether the clip's waveform lane is open. */
    wavex?: boolean;
  }

  interface LayerRuntime {
    /** The drawn waveform of the layer. `key` contains everything on which the picture depends. */
    wave?: { canvas: HTMLCanvasElement; key: string };
  }
}

declare module "../../core/events" {
  interface Events {
    "wavex:toggled": { row: string; open: boolean };
  }
}

export const WaveX = {} as WaveXApi;
App.WaveX = WaveX;
