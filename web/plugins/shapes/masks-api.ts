import { App } from "../../core/app";
import type { PressOwner, ToolEvent } from "../../core/defs";
import type { Layer, Matrix } from "../../core/records";
import type * as Geometry from "../../model/path/bezier";
import type { FlatPath } from "../../model/path/bezier";

export type MaskMode = "add" | "subtract" | "intersect" | "none";

/** A path whose vertices can be edited in the viewer: a mask, or a path of a shape layer. */
export interface EditablePath {
  id: string;
  name: string;
  /** The path is open only if this is exactly false. */
  closed?: boolean;
  /** The shape if there are no keyframes. Replace the array to change the path, and never modify it. */
  path: FlatPath;
}

/** Shows or hides a part of its layer. Lengths are in pixels of the layer. */
export interface Mask extends EditablePath {
  mode: MaskMode;
  inverted: boolean;
  /** Width of the soft edge. */
  feather: number;
  /** Opacity in percent. */
  opacity: number;
  /** Pixels by which the mask grows. Negative values shrink the mask. */
  expansion: number;
}

declare module "../../core/records" {
  interface Layer {
    /** The layer's masks, in the order in which they are combined. */
    masks?: Mask[];
  }
}

/** The properties of a mask that can have keyframes. "path" is the mask's shape. */
export type MaskField = "path" | "feather" | "opacity" | "expansion";

export interface MaskValues {
  path: FlatPath;
  feather: number;
  /** Opacity from 0 to 1. */
  opacity: number;
  expansion: number;
}

/** The values of a mask at one moment, calculated from its keyframes. */
export type MaskNow = MaskValues & Pick<Mask, "mode" | "inverted">;

export type MaskOptions = Partial<Pick<Mask, "mode" | "inverted" | "closed">>;

/** Masks, and the editing of paths in the viewer. Functions that change a layer must be called inside an edit. */
export interface MasksApi {
  G: typeof Geometry;
  MODES: readonly (readonly [mode: MaskMode, label: string])[];
  FIELDS: readonly (readonly [field: MaskField, label: string])[];
  /** Colours of the outlines, by the path's index among all paths of the layer. */
  COLORS: readonly string[];

  list(layer: Layer | null | undefined): readonly Mask[];
  shapePaths(layer: Layer): readonly EditablePath[];
  /** Returns all paths that can be edited. The paths of a shape layer come before its masks. */
  editables(layer: Layer): readonly EditablePath[];
  isShapePath(layer: Layer, path: EditablePath): boolean;
  find(layer: Layer, id: string | null): EditablePath | null;
  /** Returns the name of the animated property, such as "mask:ID:opacity". */
  prop(path: Pick<EditablePath, "id">, field: MaskField): string;
  /** Whether any mask of the layer can hide a part of it. */
  active(layer: Layer): boolean;
  values(layer: Layer, mask: Pick<Mask, "id">, t: number): MaskValues;
  /** Returns the transform from the path to the composition. */
  matrix(layer: Layer, path: EditablePath, t: number): Matrix;
  add(layer: Layer, path: FlatPath, options?: MaskOptions): Mask;
  addRect(layer: Layer, x0: number, y0: number, x1: number, y1: number, options?: MaskOptions): Mask;
  addEllipse(layer: Layer, cx: number, cy: number, rx: number, ry: number, options?: MaskOptions): Mask;
  /** Removes a path with its keyframes and expressions. */
  remove(layer: Layer, id: string): void;

  /**
   * The path that is being edited, and the indexes of its selected vertices. This is never saved, and the path may
   * have been deleted.
   */
  state: {
    layerId: string | null;
    maskId: string | null;
    sel: number[];
    /** Whether the user has chosen the path. Otherwise it was chosen automatically when its layer was selected. */
    picked: boolean;
  };
  setActive(layerId: string | null, maskId?: string | null, selectedVertices?: number[]): void;
  /** Chooses a path for editing when the user clicks its name in a list. Keys such as Delete then act on the path. */
  choose(layerId: string | null, maskId: string): void;
  getActive(layer: Layer | null | undefined): EditablePath | null;

  edit: {
    /** Handles a press on a vertex, handle or segment of the selected layer's paths. */
    press(event: ToolEvent): PressOwner | null;
    /** Whether the pointer is over a vertex or handle of the edited path. */
    holds(event: ToolEvent): boolean;
    dragging(): boolean;
  };
  /** Deletes the selected vertices. Returns false if none were selected. */
  deleteSelectedVerts(): boolean;
  /** Whether the user is drawing a path with the pen tool. */
  penDrawing(): boolean;
}

declare module "../../core/app" {
  interface Namespaces {
    Masks?: MasksApi;
  }
}

declare module "../../core/events" {
  interface Events {
    "mask:active": { layerId: string | null; maskId: string | null };
  }
}

export const Masks = {} as MasksApi;
App.Masks = Masks;
