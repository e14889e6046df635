import { App } from "../../core/app";
import type { Layer } from "../../core/records";
import type { IncomingMedium } from "../../engine/media/api";
import type { SavedComp } from "../../model/project/api";
import type { TakenPicture } from "../../projects/file/pictures";

/** What layers show, as it was when they were copied. */
export interface ShownByLayers {
  media: IncomingMedium[];
  comps: SavedComp[];
  /** Those of the drawings in these compositions. */
  pictures: TakenPicture[];
}

/** Layers on their way to another place. */
export interface LayerClipboard {
  /** The composition that they were copied from, and the document that it belongs to. */
  compId: string;
  mark: symbol;
  /** Copies with bitmaps of their own, the top one first. They keep the ids and the references of their sources. */
  layers: Layer[];
  srcIds: string[];
  /** For each of them: leaves a copy of it where it was seen, if that has lost what carried it. */
  stay: ((copy: Layer) => void)[];
  shown: ShownByLayers;
}

export interface PasteOptions {
  /** At the times of the sources. */
  original?: boolean;
  /** Where the earliest one begins, in seconds; the playhead when absent. */
  time?: number;
}

export interface LayerClipApi {
  get(): LayerClipboard | null;
  has(): boolean;
  clear(): void;
  /** Answers how many layers were copied: the selected ones unless others are given. */
  copy(layers?: readonly Layer[]): number;
  /** Copies the unlocked ones and removes them, as one step. */
  cut(layers?: readonly Layer[]): number;
  /**
   * Brings the media that the layers show into a project that lacks them, and makes compositions ready to come with the
   * paste. To be awaited before it; null when nothing is lacking.
   */
  bring(): Promise<void> | null;
  /** New layers in the open composition. Runs inside an edit. */
  paste(options?: PasteOptions): Layer[];
}

declare module "../../core/app" {
  interface Namespaces {
    LayerClip: LayerClipApi;
  }
}

/** Copies whole layers from one composition to another. */
export const LayerClip = {} as LayerClipApi;
App.LayerClip = LayerClip;
