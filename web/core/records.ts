/**
 * The records of the document are open: every module adds its own fields with
 * `declare module "…/core/records" { interface Layer { … } }` beside the code that
 * gives them their defaults. Copying, snapshots and saving carry all fields as plain values.
 */

/** A value of an animated property at a time. The fields are added by `model/layer.ts`. */
export interface Keyframe {
  id: string;
}

/** A clip on a row of a composition. The common fields are added by `model/layer.ts`. */
export interface Layer {
  id: string;
  type: string;
  name: string;
  data: LayerData;
  rt: LayerRuntime;
}

/** The layer type's own data. */
export interface LayerData {
  [field: string]: unknown;
}

/** What exists only while the editor runs: never saved, kept by reference in undo snapshots. */
export interface LayerRuntime {
  /** The layer type's `init` has run for this runtime part. */
  _ok?: boolean;
  /** The addresses of the media that it was made for. */
  _source?: string;
}

/** The settings of a composition. The common fields are added by `model/comp.ts`. */
export interface Composition {
  id: string;
  name: string;
}

export interface CompData {
  comp: Composition;
  layers: Layer[];
}

/** A media file of the project. The fields are added by `model/media-item.ts`. */
export interface MediaItem {
  id: string;
  name: string;
}

/** The value of an animated property: a number, or one number for each component. */
export type PropValue = number | number[];

/** a, b, c, d, e, f with x' = a·x + c·y + e and y' = b·x + d·y + f. */
export type Matrix = [number, number, number, number, number, number];

export interface LayerSize {
  w: number;
  h: number;
  /** Centre of the content box in layer coordinates; 0 when absent. */
  cx?: number;
  cy?: number;
  /** So far beyond the box the content may reach. */
  bleed?: number;
}
