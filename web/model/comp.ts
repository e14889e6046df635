import { App } from "../core/app";
import type { Composition, Layer } from "../core/records";
import { util } from "../core/util";
import { mend } from "./mend";

/** The record of a composition: its fields, their defaults and how older files are read stand here. */
export interface RowMatte {
  /** The row whose clips are the matte. */
  row: string;
  /** Absent means "alpha". */
  mode?: string;
}

/** What a row carries besides its clips. */
export interface RowMeta {
  name?: string;
  parent?: string;
  matte?: RowMatte;
}

/**
 * A layer of a type that this program does not know, as its file holds it: a plugin is missing, or the file comes
 * from a later version. It is not shown, and returns to its place whenever the composition is saved.
 */
export interface LayerAside {
  layer: Omit<Layer, "rt">;
  /** The layer on top of it; null at the top. */
  below: string | null;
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
    /** The user has chosen the size, so that the first clip does not. */
    ownSize?: boolean;
    rows?: Record<string, RowMeta>;
    nextRow?: number;
    /** The timeline hides rows whose clips are all shy. */
    shyHide?: boolean;
    /** The switch layer whose pictures this composition holds. */
    swOf?: string;
    aside?: LayerAside[];
  }
}

/** The composition's layers that were set aside: their ids count as taken, and their references as in use. */
export const asideIn = ({ aside }: Composition): Layer[] => (aside ?? []).map(({ layer }) => layer as Layer);

/** The same for the whole document. */
export const layersAside = (): Layer[] =>
  [...App.project.comps.values()].flatMap(({ comp }) => asideIn(comp));

/** A new record; its creator sets the id. */
export function defaultComp(): Composition {
  return {
    id: "",
    name: "Bố cục 1",
    width: 1920,
    height: 1080,
    fps: 30,
    duration: 10,
    bg: "#000000",
    autoFit: true,
  };
}

/** A composition read from a file. Files without `autoFit` are older than it and keep their duration. */
export function adoptComp(raw?: Partial<Composition> | null): Composition {
  const { id: _, ...defaults } = defaultComp();
  const comp = mend({ ...defaultComp(), ...raw, autoFit: Boolean(raw?.autoFit) }, defaults);
  for (const field of ["width", "height", "fps", "duration"] as const) {
    if (comp[field] <= 0) comp[field] = defaults[field];
  }
  if (comp.rows) {
    const rows = Object.entries(comp.rows).filter(([, row]) => util.isRecord(row));
    comp.rows = Object.fromEntries(rows);
  }
  return comp;
}
