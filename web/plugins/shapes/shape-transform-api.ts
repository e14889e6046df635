import { App } from "../../core/app";
import type { ToolEvent } from "../../core/defs";
import type { Point } from "../../core/geometry";
import type { ViewerApi } from "../../core/ports";
import type { Layer, Matrix } from "../../core/records";
import type { PathBox } from "../../model/path/polyline";
import type { ShapeGroupEntry } from "./shape-layer-api";

/**
 * The selected group of a shape layer, and its position in the viewer at the playhead. Points are in pixels of the
 * viewer, unless their comment says otherwise.
 */
export interface GroupBox {
  layer: Layer;
  group: ShapeGroupEntry;
  t: number;
  /** Transform from the group's paths to the composition. */
  E: Matrix;
  /** Bounding box of the group's paths in their own coordinates. */
  b: PathBox;
  /** Corners: top left, top right, bottom right, bottom left. */
  c: readonly Point[];
  /** Middles of the sides: top, right, bottom, left. `cen` is the centre of the box. */
  mids: readonly Point[];
  cen: Point;
  /** The handle for rotating the group. */
  knob: Point;
  /**
   * The point around which the group is rotated and scaled: in coordinates of the path, of the composition and of the
   * viewer.
   */
  anchor: Point;
  anchorComp: Point;
  anchorStage: Point;
}

export interface GroupHandle {
  kind: "anchor" | "rot" | "scale" | "scale1";
  /** Axis along which the handle scales the group. Only set for the kind `scale1`. */
  axis?: "x" | "y";
}

export type GroupDragKind = GroupHandle["kind"] | "move";

/** Moves, rotates and scales a single group of a shape layer in the viewer. */
export interface ShapeXfApi {
  /**
   * Ids of the selected group (`gid`) and of its layer (`lid`). `vtx` is true while the vertices of the group's first
   * path are edited.
   */
  state: { lid: string | null; gid: string | null; vtx: boolean };
  select(layerId: string, groupId: string): void;
  /** Deselects the selected group of a shape layer. Returns false if no group was selected. */
  clear(): boolean;
  /** Lets the user edit the vertices of the selected group. Returns false if no group is selected. */
  enterVertex(): boolean;
  /**
   * Returns the frame and the handles that the viewer shows around the selected group. Returns null if no group can
   * be edited now.
   */
  geo(viewer: ViewerApi): GroupBox | null;
  hitHandle(box: GroupBox, event: Pick<ToolEvent, "sx" | "sy">): GroupHandle | null;
  /**
   * Returns the matrix that converts a group's position (`posX`, `posY`) to a point of the composition. The position
   * is measured in coordinates of the shape layer, or of the bone that moves the group.
   */
  parentMat(layer: Layer, group: ShapeGroupEntry, t: number): Matrix;
  /** Returns the matrix that converts points of the group's paths to points of the composition. */
  pathMat(layer: Layer, group: ShapeGroupEntry, t: number): Matrix;
}

declare module "../../core/app" {
  interface Namespaces {
    ShapeXf?: ShapeXfApi;
  }
}

declare module "../../core/events" {
  interface Events {
    "shapexf:changed": { lid?: string | null; gid?: string | null; vtx?: boolean };
  }
}

export const ShapeXf = {} as ShapeXfApi;
App.ShapeXf = ShapeXf;
