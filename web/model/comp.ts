import { App } from "../core/app";
import type { CompData, Composition, Layer } from "../core/records";
import { util } from "../core/util";
import { mend } from "./mend";

/** The matte of a timeline row, which cuts out the row's clips. */
export interface RowMatte {
  /** Id of the row whose clips are the matte. */
  row: string;
  /**
   * Which parts of the clips stay visible. "alpha" (default): where the matte is opaque; "luma": where the matte is
   * bright. "alphaInv" and "lumaInv" mean the opposite.
   */
  mode?: string;
}

/** Settings of a timeline row. */
export interface RowMeta {
  name?: string;
  parent?: string;
  matte?: RowMatte;
}

/**
 * A layer whose type this program doesn't know, because a plugin is missing or the file comes from a later version.
 * The layer isn't shown, but is saved again at its old place.
 */
export interface LayerAside {
  layer: Omit<Layer, "rt">;
  /**
   * When the project is saved, `layer` is put directly below the layer with this id, where it was in the opened file.
   * Null if it was the top layer.
   */
  below: string | null;
}

declare module "../core/records" {
  interface Composition {
    width: number;
    height: number;
    fps: number;
    duration: number;
    bg: string;
    /** Whether the composition's duration follows its content. */
    autoFit: boolean;
    /** Whether the user has chosen the frame size, so that the first clip doesn't change it. */
    ownSize?: boolean;
    rows?: Record<string, RowMeta>;
    nextRow?: number;
    /**
     * Whether the timeline hides rows whose clips are all "shy", which means that the user has marked them to be
     * hidden there.
     */
    shyHide?: boolean;
    /**
     * Set if this composition contains the pictures of a switch layer (a layer that shows one of several pictures,
     * such as mouth shapes): the id of that layer.
     */
    swOf?: string;
    /**
     * Set for hidden copies of compositions. They keep layers that a cut has removed, so that these can be restored
     * later. Users neither see nor edit hidden copies. Code that changes their layers must call `willChangeHidden`
     * first.
     */
    hidden?: boolean;
    /** Layers whose types this program doesn't know. They aren't shown, but are saved again with the composition. */
    aside?: LayerAside[];
  }
}

/**
 * Returns the layers of a composition whose types this program doesn't know. New layers must not get the ids of these
 * layers, and the media that they use must not be deleted.
 */
export const unknownLayersIn = ({ aside }: Composition): Layer[] =>
  (aside ?? []).map(({ layer }) => layer as Layer);

/**
 * Call this before changing the layers of a composition that may be hidden. Hidden compositions keep what a cut has
 * removed. Comparing their layers at each edit would be slow, so undo treats the layers as unchanged as long as the
 * list of layers is the same object. This function replaces the list, so that undo notices the change.
 */
export function willChangeHidden(data: CompData): void {
  if (data.comp.hidden) data.layers = [...data.layers];
}

/** Returns all layers of the document whose types this program doesn't know. */
export const layersAside = (): Layer[] =>
  [...App.project.comps.values()].flatMap(({ comp }) => unknownLayersIn(comp));

/** Returns the settings of a new composition. The caller sets the id. */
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

/**
 * Reads the settings of a composition from a file and repairs invalid values. If the file has no `autoFit`, the
 * option is off: the composition keeps its duration, even if its content gets shorter or longer.
 */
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
