import { App } from "../../core/app";
import type { CompData, Keyframe, Layer, MediaItem } from "../../core/records";

/** One picture of a switch layer. Switch layers show one of several pictures at a time, such as mouth shapes. */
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
 * One picture of a switch layer, if this picture is a layer itself, such as a drawing. `layerId` is the id of the
 * drawing.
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
  /**
   * The pictures between which the layer can switch. If `compId` is set, this list is only a copy for code that
   * doesn't read the hidden composition.
   */
  items: (SwitchItem | SwitchCompatItem)[];
  /**
   * Id of a composition that the user doesn't see. Each of its layers is one of the pictures between which the switch
   * layer can switch.
   */
  compId?: string;
}

/**
 * An image that a new switch layer can show. `x`, `y`, `w` and `h` are its position and size in the open composition.
 */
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
  /** True if the caller has already started an undo step. Otherwise creating the layer makes its own undo step. */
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
  /**
   * Whether the pictures between which the layer can switch are layers of a hidden composition. Otherwise they are
   * image files.
   */
  isPre(layer: Layer): boolean;
  /**
   * Returns the hidden composition whose layers are the pictures of the switch layer; null if the pictures are image
   * files.
   */
  inner(layer: Layer): CompData | null;
  /**
   * Returns the pictures of the switch layer if they are layers, from bottom to top. The list is empty if they are
   * image files.
   */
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
   * Returns the picture that the switch layer shows at the time `t`, if this picture is a layer and not an image
   * file. While the user edits one of the pictures, the edited one is shown.
   */
  shownKid(layer: Layer, t: number): Layer | null;
  /**
   * Adds a keyframe at the time `t`, from which on the layer shows the picture with this index. Must be called within
   * an edit.
   */
  setKeyAt(layer: Layer, t: number, index: number): Keyframe;
  /**
   * Updates the list of pictures in the layer's `data.items`, if the pictures are layers of a hidden composition.
   * Returns true if the list has changed.
   */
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
   * Creates a layer that can switch between the pictures of a PSD document. Returns null if the user must first
   * choose a folder of the document.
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
