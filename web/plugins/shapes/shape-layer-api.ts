import { App } from "../../core/app";
import type { Layer, LayerSize, Matrix } from "../../core/records";
import type { FlatPath, PathPoint } from "../../model/path/bezier";
import type { EditablePath } from "./masks-api";

export interface ShapeFill {
  on: boolean;
  color: string;
  /** Opacity in percent. */
  opacity: number;
}

export interface ShapeStroke {
  on: boolean;
  color: string;
  width: number;
  /** Opacity in percent. */
  opacity: number;
  cap: CanvasLineCap;
  join: CanvasLineJoin;
  /** Length of the dashes. 0 draws a solid line. */
  dash: number;
  /** Length of the gaps between dashes. If it is 0, the gaps are as long as the dashes. */
  gap: number;
}

/**
 * The part of each path that is stroked. `start` and `end` are in percent of its length. `offset` is in degrees, and
 * 360 means the whole path.
 */
export interface ShapeTrim {
  on: boolean;
  start: number;
  end: number;
  offset: number;
}

/** The transform of a group within its layer. Scales and opacity are in percent, the rotation is in degrees. */
export interface GroupTransform {
  posX: number;
  posY: number;
  anchorX: number;
  anchorY: number;
  scaleX: number;
  scaleY: number;
  rot: number;
  opacity: number;
}

/** A path in the coordinates of its group. */
export interface ShapePath extends EditablePath {
  /** Id of the group. If it is missing or invalid, the path belongs to the root group. */
  g?: string;
}

/**
 * Fields that every group of a shape layer has. The root group stores them in the layer's data, and other groups in
 * their own records.
 */
export interface GroupStore {
  tf?: GroupTransform;
}

export interface ShapeGroup extends GroupStore {
  id: string;
  name: string;
  hidden: boolean;
  fill: ShapeFill;
  stroke: ShapeStroke;
  tf: GroupTransform;
}

/** The data of a shape layer. Layers from older versions have only the root group. */
export interface ShapeData extends GroupStore {
  /** The paths of all groups, the oldest first. */
  paths: ShapePath[];
  fill: ShapeFill;
  stroke: ShapeStroke;
  /** The part of each path that is stroked. It is the same for all groups. */
  trim: ShapeTrim;
  rootName?: string;
  rootHidden?: boolean;
  groups?: ShapeGroup[];
  /** Ids of the groups, from the lowest to the topmost. */
  order?: string[];
}

/** The current data of a group in a shape layer. Request the entry again after each edit. */
export interface ShapeGroupEntry {
  /** Id of the group; "root" for the root group. */
  id: string;
  root: boolean;
  name: string;
  hidden: boolean;
  fill: ShapeFill;
  stroke: ShapeStroke;
  paths: ShapePath[];
  store: GroupStore;
  /** Returns the id of one of the group's animated properties. */
  prop(field: string): string;
}

/** Fill, stroke and trimming of a group of a shape layer at a certain time. Opacities (`op`) are from 0 to 1. */
export interface ShapeStyle {
  fill: { on: boolean; color: string; op: number };
  stroke: {
    on: boolean;
    color: string;
    w: number;
    op: number;
    cap: CanvasLineCap;
    join: CanvasLineJoin;
    dash: number;
    gap: number;
  };
  trim: { on: boolean; s: number; e: number; o: number };
}

/** The look of new shapes. */
export interface ShapeToolStyle {
  fillOn: boolean;
  fill: string;
  strokeOn: boolean;
  stroke: string;
  width: number;
}

/** What the drawing tools create. "auto" decides by the selection. */
export type ShapeMode = "auto" | "shape" | "mask";

/**
 * Returns an additional transform for a group of a shape layer, or nothing if the group isn't moved. Features such as
 * bones use this to move groups. The group's own transform is relative to the additional one.
 */
export type GroupHook = (
  layer: Layer,
  group: ShapeGroupEntry,
  t: number,
) => Matrix | null | undefined | false;

/**
 * Shape layers and the groups in them. Call functions that change a layer inside `App.edit`, which makes an undo
 * step.
 */
export interface ShapeApi {
  /** The transform of a new group. */
  TF_DEF: Readonly<GroupTransform>;
  /** The names of all values of a group that can be animated, such as "posX". */
  GFIELDS: readonly string[];
  isShape(layer: Layer | null | undefined): boolean;
  defaults(): ShapeData;
  ensure(layer: Layer): ShapeData;
  /**
   * Returns the groups of a shape layer from the lowest to the topmost. Returns an empty array if the layer isn't a
   * shape layer.
   */
  groupList(layer: Layer): ShapeGroupEntry[];
  groupOfPath(layer: Layer, path: EditablePath): ShapeGroupEntry | null;
  /** Returns the complete transform from coordinates of the group's paths to coordinates of the layer. */
  groupMatrix(layer: Layer, group: ShapeGroupEntry, t: number): Matrix;
  /**
   * Returns the transform that a bone adds to the group, or null if no bone moves the group. `groupMatrix` includes
   * this transform.
   */
  groupPre(layer: Layer, group: ShapeGroupEntry, t: number): Matrix | null;
  /**
   * A function that calculates the transform that a bone adds to a group. The feature for skeletons provides this
   * function. Null if there is no such feature.
   */
  groupHook: GroupHook | null;
  /** Returns the transform from the path to the composition. */
  pathMatrix(layer: Layer, path: EditablePath, t: number): Matrix;
  /** Converts a curved path to points that are connected by straight lines. */
  flatten(path: FlatPath, closed: boolean): readonly PathPoint[];
  /** Returns which parts of a trimmed path are drawn, as fractions of its length from 0 to 1. */
  trimRanges(start: number, end: number, offset: number, closed: boolean): [number, number][];
  /** Returns the look of a group, by default of the root group. */
  styleAt(layer: Layer, t: number, group?: ShapeGroupEntry): ShapeStyle;
  bounds(layer: Layer, t: number): LayerSize;
  /** Returns the id of the topmost group at a point in layer coordinates. */
  hitGroup(layer: Layer, t: number, x: number, y: number): string | null;

  addGroup(layer: Layer, options?: { name?: string }): string;
  renameGroup(layer: Layer, id: string, name: string): void;
  setGroupHidden(layer: Layer, id: string, hidden: boolean): void;
  /** Moves a group up (1) or down (−1) by one place. Returns false if that isn't possible. */
  moveGroup(layer: Layer, id: string, direction: 1 | -1): boolean;
  removeGroup(layer: Layer, id: string): void;
  /** Removes all groups without paths. */
  pruneGroups(layer: Layer): void;
  addPath(layer: Layer, path: FlatPath, options?: { closed?: boolean; group?: string }): ShapePath;

  mode(): ShapeMode;
  setMode(mode: ShapeMode): void;
  /** Returns what the next drawing creates: a mask, a group in the selected shape layer, or a new shape layer. */
  target(): "mask" | "add" | "new";
  /** Creates a shape layer that lasts for the whole composition. */
  create(options?: { pos?: [number, number]; toolStyle?: boolean }): Layer;
  toolStyle(): ShapeToolStyle;
  setToolStyle(patch: Partial<ShapeToolStyle>): void;
  applyToolStyle(layer: Layer): Layer;
}

declare module "../../core/app" {
  interface Namespaces {
    Shape?: ShapeApi;
  }
}

declare module "../../core/state" {
  interface AppState {
    /** Whether drawing tools create masks or shapes. Undefined means "auto". */
    shapeMode?: ShapeMode;
  }
}

declare module "../../core/events" {
  interface Events {
    "shapemode:changed": ShapeMode;
    "shapestyle:changed": ShapeToolStyle;
  }
}

export const Shape = {} as ShapeApi;
App.Shape = Shape;
