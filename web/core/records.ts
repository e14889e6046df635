/**
 * The records of the document are open: each module adds its own fields with `declare module "…/core/records" {
 * interface Layer { … } }`, next to the code that sets their default values. Copying, undo snapshots and saving
 * include all fields.
 */

/** A value of an animated property at a certain time. `model/layer.ts` declares the other fields. */
export interface Keyframe {
  id: string;
}

/** A layer, shown as a clip on a row of the timeline. `model/layer.ts` declares the other fields. */
export interface Layer {
  id: string;
  type: string;
  name: string;
  data: LayerData;
  rt: LayerRuntime;
}

/** Data of the layer's type, for example the text of a text layer. */
export interface LayerData {
  [field: string]: unknown;
}

/**
 * Objects that exist only while the editor runs, such as media elements. They are never saved. Undo snapshots share
 * them by reference.
 */
export interface LayerRuntime {
  /** Whether these runtime data are complete: the function `init` of the layer's type has been called for them. */
  _ok?: boolean;
  /**
   * URLs of the media files that the layer has loaded, joined to one text. If the layer gets other files, this text
   * no longer matches, and all runtime data of the layer are created anew.
   */
  _source?: string;
}

/** The settings of a composition, such as its size and duration. `model/comp.ts` declares the other fields. */
export interface Composition {
  id: string;
  name: string;
}

export interface CompData {
  comp: Composition;
  layers: Layer[];
}

/** A media file of the project. `model/media-item.ts` declares the other fields. */
export interface MediaItem {
  id: string;
  name: string;
}

/** The value of an animated property: one number, or one number per component. */
export type PropValue = number | number[];

/** A transform [a, b, c, d, e, f], with x' = a·x + c·y + e and y' = b·x + d·y + f. */
export type Matrix = [number, number, number, number, number, number];

export interface LayerSize {
  w: number;
  h: number;
  /** Centre of the layer's box in layer coordinates. 0 if omitted. */
  cx?: number;
  cy?: number;
  /** Number of pixels by which the layer's picture may extend beyond the box of `w` × `h`, on each side. */
  bleed?: number;
}
