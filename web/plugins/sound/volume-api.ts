import { App } from "../../core/app";
import type { Layer, MediaItem } from "../../core/records";
import type { MediaPeaks } from "../../engine/media/api";
import type { VolumeApi } from "../../engine/playback/api";
import type { AudioSource } from "../../exporters/sound/api";
import type { BarPart } from "../../panels/timeline/api";

/**
 * One layer of a chain of nested compositions. `off`: seconds to add to a time of the composition that contains the
 * layer `l`, to get the time in the open composition.
 */
export interface PathEntry {
  l: Layer;
  off: number;
}

export type Rgb = [number, number, number];

export interface WaveColors {
  wave: string;
  /** Colour of the parts of a waveform that are too loud and will be distorted. */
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
     * Clips show their volume as a line that the user can drag up and down. Returns the vertical position of this
     * line in a clip that is `height` pixels high. `volFromY` does the reverse.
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
    /** Returns the background colour behind a clip's waveform. */
    barColorOf(layer: Layer, bar?: HTMLElement | null): string;
    sizeWaveCanvas(canvas: HTMLCanvasElement, width: number, height: number): void;
    decorateBar(bar: HTMLElement, layer: Layer, pps: number, part?: BarPart): void;
    /** Draws the waveform of a clip, or a part of it. `pps` is the width of one second in pixels. */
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
    /** Sound level above which waveforms are drawn in the warning colour. */
    CLIP_THRESHOLD: number;
  }
}

export const Volume = {} as VolumeApi;
App.Volume = Volume;
