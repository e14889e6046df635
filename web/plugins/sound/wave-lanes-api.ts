import { App } from "../../core/app";
import type { Ordered, OrderedList } from "../../core/ordered";
import type { Layer, MediaItem } from "../../core/records";
import type { MediaPeaks } from "../../engine/media/api";
import type { NoSound } from "../../engine/sound/api";
import type { Row } from "../../model/tracks/api";

/** What the lane of a clip shows: the first kind that fits. */
export interface WaveKind extends Ordered {
  fits(layer: Layer): boolean;
  label(layer: Layer): string;
  /** Goes on where the head's tooltip ends. */
  hint?: string;
  /** The medium whose sound is seen. */
  media(layer: Layer): MediaItem | null | undefined;
  /** The second of the file at a time of the layer's composition; null where the sound is not heard. */
  timeAt(layer: Layer, t: number): number | null;
  /** How loud it is there. Without it the sound is shown as it is in its file. */
  gainAt?(layer: Layer, t: number): number;
  /** A line over the wave, between 0 and 1. */
  curve?: { color: string; at(layer: Layer, t: number): number | null };
  /** Everything that changes the picture, apart from the layer's own times, speed and volume. */
  looks?(layer: Layer): string;
}

export interface WaveXApi {
  /** Height of a lane's picture in pixels. */
  ROWH: number;
  readonly kinds: OrderedList<WaveKind>;
  /** Files read, and pictures drawn. */
  readonly stats: { readonly decodes: number; draws: number };
  kindOf(layer: Layer): string | undefined;
  canRow(row: Row): boolean;
  rowOpen(row: Row): boolean;
  /** Opens or closes the lane of a row. */
  toggle(row: Row): void;
  peaks(item: MediaItem | null | undefined): MediaPeaks | NoSound | null;
  whenPeaks(item: MediaItem): Promise<MediaPeaks | NoSound>;
  /** The picture of a clip, or of so much as one picture can hold of it around `x` pixels from its start. */
  canvasOf(layer: Layer, pps: number, x?: number): HTMLCanvasElement;
  row(row: Row, trackWidth: number, pps: number): HTMLElement;
  /** Opens and closes the lane; null for rows without sound. */
  button(row: Row): HTMLElement | null;
}

declare module "../../core/app" {
  interface Namespaces {
    WaveX?: WaveXApi;
  }
}

declare module "../../core/records" {
  interface Layer {
    /** The clip's waveform lane is open. */
    wavex?: boolean;
  }

  interface LayerRuntime {
    /** The picture in the waveform lane, and what it was drawn from. */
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
