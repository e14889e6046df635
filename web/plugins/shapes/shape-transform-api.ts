import { App } from "../../core/app";
import type { ToolEvent } from "../../core/defs";
import type { Point } from "../../core/geometry";
import type { ViewerApi } from "../../core/ports";
import type { Layer, Matrix } from "../../core/records";
import type { PathBox } from "../../model/path/polyline";
import type { ShapeGroupEntry } from "./shape-layer-api";

/** Where the chosen group stands at the playhead; worked out anew for each event. Points are stage pixels. */
export interface GroupBox {
  layer: Layer;
  group: ShapeGroupEntry;
  t: number;
  /** From the group's paths to the composition. */
  E: Matrix;
  /** What the paths span, in their own coordinates. */
  b: PathBox;
  /** Top left, top right, bottom right, bottom left. */
  c: readonly Point[];
  /** Top, right, bottom, left. */
  mids: readonly Point[];
  cen: Point;
  /** The handle that turns the group. */
  knob: Point;
  /** What the group turns and grows about: in path coordinates, in the composition, on the stage. */
  anchor: Point;
  anchorComp: Point;
  anchorStage: Point;
}

export interface GroupHandle {
  kind: "anchor" | "rot" | "scale" | "scale1";
  /** Of `scale1`. */
  axis?: "x" | "y";
}

export type GroupDragKind = GroupHandle["kind"] | "move";

/** One group of a shape layer, moved, turned and scaled on the picture. */
export interface ShapeXfApi {
  /** The chosen group; `vtx` while its first path is edited. */
  state: { lid: string | null; gid: string | null; vtx: boolean };
  select(layerId: string, groupId: string): void;
  /** False when no group was chosen. */
  clear(): boolean;
  enterVertex(): boolean;
  /** Null while nothing can be taken. */
  geo(viewer: ViewerApi): GroupBox | null;
  hitHandle(box: GroupBox, event: Pick<ToolEvent, "sx" | "sy">): GroupHandle | null;
  /** From the space in which the group's position counts to the composition. */
  parentMat(layer: Layer, group: ShapeGroupEntry, t: number): Matrix;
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
