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
 * A picture of a switch layer, if the picture is itself a layer, such as a drawing, and not an image file. `layerId`
 * is the id of this layer.
 *
 * Only kept for compatibility with code that reads the list `SwitchData.items`.
 */
export interface SwitchCompatItem extends SwitchItem {
  layerId: string;
}

/** A picture to which a keyframe can refer. The picture itself may have been deleted. */
export interface KnownPicture {
  id: string;
  name: string;
  /** If the picture was deleted: id of the new one that is shown instead. */
  replacedBy?: string;
}

/** The `data` of a switch layer: a layer that shows one of several pictures at a time. */
export interface SwitchData {
  /** Width and height of the layer's frame in pixels. */
  w: number;
  h: number;
  /** Index of the picture that is shown as long as the layer has no keyframes. */
  index: number;
  /**
   * The pictures between which the layer can switch. If `compId` is set, the pictures are the layers of that
   * composition, and this list only repeats their names and positions.
   */
  items: (SwitchItem | SwitchCompatItem)[];
  /**
   * Id of a composition that the user doesn't see. Each of its layers is one of the pictures between which the switch
   * layer can switch.
   */
  compId?: string;
  /**
   * This list helps to adapt keyframes when pictures are added or deleted. It contains pictures from bottom to top. A
   * deleted picture stays in the list while a keyframe still refers to it. A new picture is only added when a keyframe
   * selects it. The field is missing if the list would equal that of the present pictures.
   */
  knownPictures?: KnownPicture[];
  /**
   * Id of a deleted picture that was selected by `index`. Since then, `index` selects the picture that is shown
   * instead. Missing if the selected picture wasn't deleted.
   */
  deletedPicture?: string;
}

/**
 * An image for a new switch layer, which shows one of several images at a time. `x`, `y`, `w` and `h` are the image's
 * position and size in the open composition.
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
  /** If true, the pictures get the positions that they have in the PSD document from which they were imported. */
  psd?: boolean;
}

/** Switch layers show one of several pictures. A keyframe selects the picture until the next keyframe. */
export interface SwitchApi {
  readonly PROP: "switch:index";
  isSwitch(layer: Layer | null | undefined): layer is Layer;
  /**
   * The pictures of a switch layer are either layers of a hidden composition or image files. Returns true if they are
   * layers.
   */
  isPre(layer: Layer): boolean;
  /**
   * Returns the hidden composition that contains the pictures of a switch layer; null if its pictures are image
   * files.
   */
  inner(layer: Layer): CompData | null;
  /**
   * Returns the pictures of a switch layer from bottom to top, if they are layers of a hidden composition. If they
   * are image files, the list is empty.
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
   * The pictures of a switch layer are layers of a hidden composition, or image files. Returns the layer whose picture
   * is shown at the time `t`, or the one that the user is editing. Returns null for image files.
   */
  shownKid(layer: Layer, t: number): Layer | null;
  /**
   * Adds a keyframe at the time `t`, from which on the layer shows the picture with this index. Must be called within
   * an edit.
   */
  setKeyAt(layer: Layer, t: number, index: number): Keyframe;
  /**
   * Updates the list of pictures in `data.items`, and the keyframes, which select pictures by their position in this
   * list. Call this after an edit has changed the hidden composition whose layers are the pictures. Returns true if the
   * list has changed.
   */
  syncItems(layer: Layer): boolean;
  build(frames: readonly SwitchFrame[], options?: SwitchOptions): Layer | null;
  /** Moves the selected layers into a hidden composition and creates a switch layer that shows them. */
  fromSelection(): Promise<Layer | null>;
  fromMediaItems(items: readonly MediaItem[], options?: SwitchMediaOptions): Layer | null;
  fromFiles(files: readonly File[], options?: SwitchMediaOptions): Promise<Layer | null>;
  /**
   * Returns the pictures of an imported PSD document by the names of the document's folders. `group` is the name
   * under which the document was imported.
   */
  psdFolders(group: string): Map<string, MediaItem[]>;
  /**
   * Creates a layer that can switch between the pictures in one folder of an imported PSD document (`group`). If the
   * document has several folders and `folder` is missing, asks the user for the folder and returns null.
   */
  fromPsdGroup(group: string, folder?: string): Layer | null;
}

declare module "../../core/records" {
  interface Keyframe {
    /**
     * For a keyframe of a switch layer whose picture was deleted: the id of the deleted picture. The keyframe's value
     * selects the picture that is shown instead. If the deleted picture returns, or a new one replaces it, the value is
     * adapted.
     */
    deletedPicture?: string;
  }
  interface Layer {
    /**
     * Set if the layer lies among the pictures of a switch layer, but isn't one of them. It is there because a picture
     * needs it, for example a path that the picture follows.
     */
    pictureHelper?: boolean;
  }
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
