import { App } from "../../core/app";
import type { Layer, MediaItem } from "../../core/records";
import type { MediaPeaks } from "../../engine/media/api";
import type { VolumeApi } from "../../engine/playback/api";
import type { AudioSource } from "../../exporters/sound/api";
import type { BarPart } from "../../panels/timeline/api";

/**
 * `l` is one of the layers through which a nested layer is reached. `off` is the number of seconds to add to a time
 * of the layer's composition to get a time of the open composition.
 */
export interface PathEntry {
  l: Layer;
  off: number;
}

export type Rgb = [number, number, number];

export interface WaveColors {
  wave: string;
  /** Colour of parts that exceed full scale. */
  clip: string;
  darkBar: boolean;
}

declare module "../../engine/playback/api" {
  interface VolumeApi {
    hasAudio(layer: Layer): boolean;
    /** Returns the volume in percent, from 0 to 400. */
    at(layer: Layer | null | undefined, t: number): number;
    toDb(gain: number): number;
    /** Returns the chain of nested layers that leads to the given layer, the outermost one first. */
    findPath(layer: Layer, layers?: readonly Layer[], offset?: number, depth?: number): PathEntry[] | null;
    /**
     * Returns the gain with which a layer is heard, including the volume of all surrounding composition layers. `t`
     * is a time of the open composition.
     */
    gainAtLayer(layer: Layer, t: number): number;
    gainAtSource(source: AudioSource, t: number): number;
    /**
     * Converts a volume into a vertical position on a line of the given height in pixels. `volFromY` does the
     * reverse.
     */
    yFromVol(volume: number, height: number): number;
    volFromY(y: number, height: number): number;
    peaksOf(item: MediaItem | null | undefined): MediaPeaks | undefined;
    /**
     * Returns the waveform data of a media item. The first call starts reading them. Returns null until they are
     * ready, and if there is no sound.
     */
    ensurePeaks(item: MediaItem | null | undefined): MediaPeaks | null;
    parseCssColor(text: string | readonly number[] | null | undefined): Rgb | null;
    luma(color: Rgb | null): number;
    waveColors(background: string | null | undefined): WaveColors;
    /** Returns the background colour on which the user sees the waveform. */
    barColorOf(layer: Layer, bar?: HTMLElement | null): string;
    sizeWaveCanvas(canvas: HTMLCanvasElement, width: number, height: number): void;
    decorateBar(bar: HTMLElement, layer: Layer, pps: number, part?: BarPart): void;
    /** Draws the waveform of a clip, or a part of it, with `pps` pixels per second. */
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
    /** The level that counts as full scale. */
    CLIP_THRESHOLD: number;
  }
}

export const Volume = {} as VolumeApi;
App.Volume = Volume;
