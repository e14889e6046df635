import { App } from "../../core/app";
import type { CompData, Keyframe, Layer, MediaItem } from "../../core/records";

/** One picture of a switch layer whose pictures are media. */
export interface SwitchItem {
  mediaId?: string;
  name: string;
  /** Offset in pixels from the centre of the layer's frame to the centre of the picture. */
  dx?: number;
  dy?: number;
  /** Scale factor of the picture. If absent or 0, the factor is 1. */
  k?: number;
}

/**
 * An entry of `items` for a picture that is a layer. It has the fields of an entry for a medium too, so that code
 * which only knows media can read it.
 */
export interface SwitchCompatItem extends SwitchItem {
  layerId: string;
}

/** The `data` of a switch layer: a layer that shows one of several pictures at a time. */
export interface SwitchData {
  /** Width and height of the layer's frame in pixels. */
  w: number;
  h: number;
  /** Index of the picture that is shown as long as the layer has no keyframes. */
  index: number;
  /** The pictures. If `compId` is set, this list is only a copy of that composition's layers, and is never drawn. */
  items: (SwitchItem | SwitchCompatItem)[];
  /** The hidden composition whose layers are the pictures. */
  compId?: string;
}

/** A medium that becomes a picture of a switch layer, with its position and size in the open composition. */
export interface SwitchFrame {
  media: MediaItem;
  name?: string;
  x: number;
  y: number;
  w: number;
  h: number;
}

export interface SwitchOptions {
  name?: string;
  start?: number;
  dur?: number;
  /** Index of the new layer in the composition's list of layers. */
  index?: number;
  /** True if the caller's edit is already running, so no undo step must be made. */
  noEdit?: boolean;
}

export interface SwitchMediaOptions extends SwitchOptions {
  /** True places the pictures as in the PSD document that they come from. */
  psd?: boolean;
}

/** Switch layers show one of several pictures. A keyframe selects the picture until the next keyframe. */
export interface SwitchApi {
  readonly PROP: "switch:index";
  isSwitch(layer: Layer | null | undefined): layer is Layer;
  /** Whether the pictures are layers of a hidden composition, not media. */
  isPre(layer: Layer): boolean;
  /** Returns the hidden composition; null if the pictures are media. */
  inner(layer: Layer): CompData | null;
  /** Returns the layers of the hidden composition that are pictures, from bottom to top. */
  kids(layer: Layer): Layer[];
  count(layer: Layer): number;
  /** Returns the picture's name; empty if it has none. */
  nameOf(layer: Layer, index: number): string;
  /**
   * Returns the index of the picture shown at a time of the layer's composition. All code that needs the shown
   * picture must use this method.
   */
  indexAt(layer: Layer, t: number): number;
  /**
   * Returns the layer of the hidden composition that is shown. While the user edits one of the pictures, this is the
   * edited one.
   */
  shownKid(layer: Layer, t: number): Layer | null;
  /** Sets a keyframe from which on the picture `index` is shown. Must be called within an edit. */
  setKeyAt(layer: Layer, t: number, index: number): Keyframe;
  /** Updates `items`, a copy of the pictures in the hidden composition. Returns true if the copy has changed. */
  syncItems(layer: Layer): boolean;
  /** Returns all layers that show pictures of the same hidden composition, including the given layer. */
  sharing(layer: Layer): Layer[];
  build(frames: readonly SwitchFrame[], options?: SwitchOptions): Layer | null;
  /** Moves the selected layers into a hidden composition and creates a switch layer that shows them. */
  fromSelection(): Promise<Layer | null>;
  fromMediaItems(items: readonly MediaItem[], options?: SwitchMediaOptions): Layer | null;
  fromFiles(files: readonly File[], options?: SwitchMediaOptions): Promise<Layer | null>;
  /** Returns the media of a PSD document by the folders of the document. */
  psdFolders(group: string): Map<string, MediaItem[]>;
  /**
   * Creates a switch layer from the pictures of a PSD document. Returns null if the user must first choose a folder
   * of the document.
   */
  fromPsdGroup(group: string, folder?: string): Layer | null;
}

declare module "../../core/app" {
  interface Namespaces {
    Switch?: SwitchApi;
  }
}

export const isSwitch = (layer: Layer | null | undefined): layer is Layer => layer?.type === "switch";

export const Switch = { PROP: "switch:index", isSwitch } as SwitchApi;
App.Switch = Switch;

export const switchData = (layer: Layer): SwitchData => layer.data as unknown as SwitchData;
