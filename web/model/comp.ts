import "../core/records";

/** The record of a composition: its fields, their defaults and how older files are read stand here. */
export interface RowMatte {
  src: string;
  mode: string;
}

/** What a row carries besides its clips. */
export interface RowMeta {
  name?: string;
  parent?: string;
  matte?: RowMatte;
}

declare module "../core/records" {
  interface Composition {
    width: number;
    height: number;
    fps: number;
    duration: number;
    bg: string;
    /** The duration follows the content. */
    autoFit: boolean;
    rows?: Record<string, RowMeta>;
    nextRow?: number;
    /** The timeline hides rows whose clips are all shy. */
    shyHide?: boolean;
    /** The switch layer whose pictures this composition holds. */
    swOf?: string;
  }
}
