import { App } from "../../core/app";
import type { Layer } from "../../core/records";
import type { IncomingMedium } from "../../engine/media/api";
import type { SavedComp } from "../../model/project/api";
import type { RowLinker } from "../../model/tracks/linked-rows";
import type { TakenPicture } from "../../projects/file/pictures";

/** The media and compositions that the copied layers show, as they were when copied. */
export interface ShownByLayers {
  media: IncomingMedium[];
  comps: SavedComp[];
  /** Pictures of the hand-drawn layers in `comps`. */
  pictures: TakenPicture[];
}

/** Layers on the clipboard. */
export interface LayerClipboard {
  /**
   * Id of the composition from which the layers were copied. `mark` identifies the project, because ids are unique
   * only within a project.
   */
  compId: string;
  mark: symbol;
  /**
   * Copies of the layers, from top to bottom. They don't share bitmaps with the original layers, but still have the
   * same ids.
   */
  layers: Layer[];
  /** Ids of the original layers, in the same order as `layers`. */
  srcIds: string[];
  /**
   * Ids of those layers that weren't chosen, but without which the others would look different, such as the invisible
   * target of an arm. They are only pasted where the originals don't exist.
   */
  neededIds: ReadonlySet<string>;
  /**
   * One function for each copied layer. After pasting, it moves the copy to the place where the original was visible.
   * This is needed if the layer's parent wasn't copied.
   */
  restorePlace: ((copy: Layer) => void)[];
  /** Gives the timeline rows of pasted copies the same parents and mattes that the originals' rows had. */
  linkRows: RowLinker;
  /** Media and compositions that the layers show. */
  shown: ShownByLayers;
  /**
   * Whether the layers were cut and not copied. The pasted layers then replace the original ones everywhere: what
   * referred to an original layer refers to the pasted one.
   */
  isCut: boolean;
}

export interface PasteOptions {
  /** Whether the pasted layers start at the same times as the original layers. */
  original?: boolean;
  /** Time in seconds at which the earliest pasted layer starts. By default the playhead. */
  time?: number;
}

export interface LayerClipApi {
  get(): LayerClipboard | null;
  has(): boolean;
  clear(): void;
  /** Copies layers, by default the selected ones. Returns their number. */
  copy(layers?: readonly Layer[]): number;
  /** Copies the layers that aren't locked, and removes them as one undo step. */
  cut(layers?: readonly Layer[]): number;
  /**
   * Copied layers may show media and compositions that the open project doesn't contain. Adds these media to the open
   * project, and prepares the compositions. Await this before `paste`. Returns null if nothing is missing.
   */
  bring(): Promise<void> | null;
  /** Adds copies of the layers to the open composition. Call this inside an edit. */
  paste(options?: PasteOptions): Layer[];
}

declare module "../../core/app" {
  interface Namespaces {
    LayerClip: LayerClipApi;
  }
}

/** Copies whole layers between compositions and projects. */
export const LayerClip = {} as LayerClipApi;
App.LayerClip = LayerClip;
