import { App } from "../../core/app";
import type { Layer, LayerSize, Matrix } from "../../core/records";
import type { FlatPath, PathPoint } from "../../model/path/bezier";
import type { EditablePath } from "./masks-api";

export interface ShapeFill {
  on: boolean;
  color: string;
  /** Percent. */
  opacity: number;
}

export interface ShapeStroke {
  on: boolean;
  color: string;
  width: number;
  /** Percent. */
  opacity: number;
  cap: CanvasLineCap;
  join: CanvasLineJoin;
  /** 0 makes a solid line. */
  dash: number;
  /** 0 makes it as long as the dash. */
  gap: number;
}

/** Which part of each path is stroked, in percent of its length; the offset in degrees, 360 being the whole path. */
export interface ShapeTrim {
  on: boolean;
  start: number;
  end: number;
  offset: number;
}

/** Where a group stands in its layer. Scales and opacity in percent, the rotation in degrees. */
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

/** In the coordinates of its group. */
export interface ShapePath extends EditablePath {
  /** The group; without one that exists, the path belongs to the root group. */
  g?: string;
}

/** What both kinds of group keep: the root group in the layer's data, the others in a record of their own. */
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

/** The data of a shape layer. Layers from before there were groups have the root group alone. */
export interface ShapeData extends GroupStore {
  /** Of all groups, the oldest first. */
  paths: ShapePath[];
  fill: ShapeFill;
  stroke: ShapeStroke;
  /** Of all groups. */
  trim: ShapeTrim;
  rootName?: string;
  rootHidden?: boolean;
  groups?: ShapeGroup[];
  /** Ids of groups, the lowest first. */
  order?: string[];
}

/** A group as it stands in the layer now. Ask again after each edit. */
export interface ShapeGroupEntry {
  /** "root" for the root group. */
  id: string;
  root: boolean;
  name: string;
  hidden: boolean;
  fill: ShapeFill;
  stroke: ShapeStroke;
  paths: ShapePath[];
  store: GroupStore;
  /** The id of one of its animated properties. */
  prop(field: string): string;
}

/** A group's look at a time; opacities are 0 to 1. */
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

/** The look that new shapes get. */
export interface ShapeToolStyle {
  fillOn: boolean;
  fill: string;
  strokeOn: boolean;
  stroke: string;
  width: number;
}

/** What the path tools draw: "auto" follows the selection. */
export type ShapeMode = "auto" | "shape" | "mask";

/** Carries a group: a matrix in layer coordinates that goes before the group's own. */
export type GroupHook = (
  layer: Layer,
  group: ShapeGroupEntry,
  t: number,
) => Matrix | null | undefined | false;

/** Shape layers. What changes a layer runs inside an edit of its caller, who also reports it. */
export interface ShapeApi {
  TF_DEF: Readonly<GroupTransform>;
  /** The animated fields of a group. */
  GFIELDS: readonly string[];
  defaults(): ShapeData;
  ensure(layer: Layer): ShapeData;
  /** The lowest group first. */
  groupList(layer: Layer): ShapeGroupEntry[];
  groupOfPath(layer: Layer, path: EditablePath): ShapeGroupEntry | null;
  /** From the group's paths to the layer. */
  groupMatrix(layer: Layer, group: ShapeGroupEntry, t: number): Matrix;
  groupPre(layer: Layer, group: ShapeGroupEntry, t: number): Matrix | null;
  groupHook: GroupHook | null;
  /** From the path to the composition. */
  pathMatrix(layer: Layer, path: EditablePath, t: number): Matrix;
  flatten(path: FlatPath, closed: boolean): readonly PathPoint[];
  trimRanges(start: number, end: number, offset: number, closed: boolean): [number, number][];
  /** Of the root group when none is given. */
  styleAt(layer: Layer, t: number, group?: ShapeGroupEntry): ShapeStyle;
  bounds(layer: Layer, t: number): LayerSize;
  /** The topmost group under a point in layer coordinates. */
  hitGroup(layer: Layer, t: number, x: number, y: number): string | null;

  addGroup(layer: Layer, options?: { name?: string }): string;
  renameGroup(layer: Layer, id: string, name: string): void;
  setGroupHidden(layer: Layer, id: string, hidden: boolean): void;
  /** One place up (1) or down (-1); false where there is none. */
  moveGroup(layer: Layer, id: string, direction: 1 | -1): boolean;
  removeGroup(layer: Layer, id: string): void;
  /** Removes the groups that have no paths. */
  pruneGroups(layer: Layer): void;
  addPath(layer: Layer, path: FlatPath, options?: { closed?: boolean; group?: string }): ShapePath;

  mode(): ShapeMode;
  setMode(mode: ShapeMode): void;
  /** What the next drawing makes: a mask, a group in the selected shape layer, or a new shape layer. */
  target(): "mask" | "add" | "new";
  /** A new shape layer for the whole composition. */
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
    /** Absent: "auto". */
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
