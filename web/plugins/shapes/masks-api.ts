import { App } from "../../core/app";
import type { PressOwner, ToolEvent } from "../../core/defs";
import type { Layer, Matrix } from "../../core/records";
import type * as Geometry from "../../model/path/bezier";
import type { FlatPath } from "../../model/path/bezier";

export type MaskMode = "add" | "subtract" | "intersect" | "none";

/** A path whose vertices are edited on the picture: a mask, or a path of a shape layer. */
export interface EditablePath {
  id: string;
  name: string;
  /** Only false makes a path open. */
  closed?: boolean;
  /** The shape where it has no keyframes. Exchange it, never change it in place. */
  path: FlatPath;
}

/** Keeps or cuts away a part of its layer; in layer coordinates. */
export interface Mask extends EditablePath {
  mode: MaskMode;
  inverted: boolean;
  /** Softness of the edge, in layer pixels. */
  feather: number;
  /** Percent. */
  opacity: number;
  /** How far the shape grows, in layer pixels. */
  expansion: number;
}

declare module "../../core/records" {
  interface Layer {
    /** They combine in this order. */
    masks?: Mask[];
  }
}

/** What can be animated of a path: keyframes and expressions stand under `prop(path, field)`. */
export type MaskField = "path" | "feather" | "opacity" | "expansion";

export interface MaskValues {
  path: FlatPath;
  feather: number;
  /** 0 to 1. */
  opacity: number;
  expansion: number;
}

/** A mask at the time that is drawn. */
export type MaskNow = MaskValues & Pick<Mask, "mode" | "inverted">;

export type MaskOptions = Partial<Pick<Mask, "mode" | "inverted" | "closed">>;

/**
 * Masks, and the paths that are edited on the picture. What changes a layer runs inside an edit of its caller, who
 * also reports it.
 */
export interface MasksApi {
  G: typeof Geometry;
  MODES: readonly (readonly [mode: MaskMode, label: string])[];
  FIELDS: readonly (readonly [field: MaskField, label: string])[];
  /** Of outlines, by the place among all paths of the layer. */
  COLORS: readonly string[];

  list(layer: Layer | null | undefined): readonly Mask[];
  shapePaths(layer: Layer): readonly EditablePath[];
  /** Every path that can be edited: those of a shape layer first, then the masks. */
  editables(layer: Layer): readonly EditablePath[];
  isShapePath(layer: Layer, path: EditablePath): boolean;
  find(layer: Layer, id: string | null): EditablePath | null;
  prop(path: Pick<EditablePath, "id">, field: MaskField): string;
  /** A mask of the layer cuts it. The stored path decides, not the animated one. */
  active(layer: Layer): boolean;
  values(layer: Layer, mask: Pick<Mask, "id">, t: number): MaskValues;
  /** From the path's coordinates to the composition's. */
  matrix(layer: Layer, path: EditablePath, t: number): Matrix;
  add(layer: Layer, path: FlatPath, options?: MaskOptions): Mask;
  addRect(layer: Layer, x0: number, y0: number, x1: number, y1: number, options?: MaskOptions): Mask;
  addEllipse(layer: Layer, cx: number, cy: number, rx: number, ry: number, options?: MaskOptions): Mask;
  /** Also takes the path's keyframes and expressions away. */
  remove(layer: Layer, id: string): void;

  /** The path under editing and its selected vertices. Never saved; the id may name a path that is gone. */
  state: {
    layerId: string | null;
    maskId: string | null;
    sel: number[];
    /** The user has chosen this path; of a layer that is merely selected, one is on offer. */
    picked: boolean;
  };
  setActive(layerId: string | null, maskId?: string | null, sel?: number[]): void;
  getActive(layer: Layer | null | undefined): EditablePath | null;

  edit: {
    /** Takes a press on a vertex, handle or segment of the selected layer's paths. */
    press(event: ToolEvent): PressOwner | null;
    /** A vertex or handle of the path under editing lies under the pointer. */
    holds(event: ToolEvent): boolean;
    dragging(): boolean;
  };
  /** False when there was nothing to delete. */
  deleteSelectedVerts(): boolean;
  /** The pen has a path in progress. */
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
