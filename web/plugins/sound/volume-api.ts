import { App } from "../../core/app";
import type { Layer, MediaItem } from "../../core/records";
import type { MediaPeaks } from "../../engine/media/api";
import type { VolumeApi } from "../../engine/playback/api";
import type { AudioSource } from "../../exporters/sound/api";
import type { BarPart } from "../../panels/timeline/api";

/** A layer, and what to add to a time of its composition for one of the open composition. */
export interface PathEntry {
  l: Layer;
  off: number;
}

export type Rgb = [number, number, number];

export interface WaveColors {
  wave: string;
  /** Beyond full scale. */
  clip: string;
  darkBar: boolean;
}

declare module "../../engine/playback/api" {
  interface VolumeApi {
    hasAudio(layer: Layer): boolean;
    /** Percent, from 0 to 400. */
    at(layer: Layer | null | undefined, t: number): number;
    toDb(gain: number): number;
    /** From the outermost composition layer down to the layer itself. */
    findPath(layer: Layer, layers?: readonly Layer[], offset?: number, depth?: number): PathEntry[] | null;
    /** The gain with which a layer is heard, all compositions around it included; `t` of the open composition. */
    gainAtLayer(layer: Layer, t: number): number;
    gainAtSource(source: AudioSource, t: number): number;
    /** Where a volume stands on a line so many pixels high, and back. */
    yFromVol(volume: number, height: number): number;
    volFromY(y: number, height: number): number;
    peaksOf(item: MediaItem | null | undefined): MediaPeaks | undefined;
    /** Null while the sound is being read, which the first call begins, and where there is none. */
    ensurePeaks(item: MediaItem | null | undefined): MediaPeaks | null;
    parseCssColor(text: string | readonly number[] | null | undefined): Rgb | null;
    luma(color: Rgb | null): number;
    waveColors(background: string | null | undefined): WaveColors;
    /** The colour that the user sees behind the wave. */
    barColorOf(layer: Layer, bar?: HTMLElement | null): string;
    sizeWaveCanvas(canvas: HTMLCanvasElement, width: number, height: number): void;
    decorateBar(bar: HTMLElement, layer: Layer, pps: number, part?: BarPart): void;
    /** Draws the wave of a clip, or of a part of it, `pps` pixels a second. */
    drawWave(
      canvas: HTMLCanvasElement,
      peaks: MediaPeaks | null,
      layer: Layer,
      from?: number,
      pps?: number,
    ): void;
    WAVE_COLOR: string;
    WAVE_CLIP_COLOR: string;
    WAVE_BAR_COLOR: string;
    /** Full scale. */
    CLIP_THRESHOLD: number;
  }
}

export const Volume = {} as VolumeApi;
App.Volume = Volume;
