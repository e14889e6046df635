import { App } from "../../core/app";
import type { Pair, Point } from "../../core/geometry";
import type { ViewerApi } from "../../core/ports";
import type { Layer, Matrix } from "../../core/records";
import type { FlatPath } from "../../model/path/bezier";
import type { EditablePath } from "../shapes/masks-api";

/** A path of a shape layer, or a mask. */
export interface PathRef {
  layerId: string;
  pathId: string;
}

/** How a layer follows a path of another layer of its composition. */
export interface MotionPathData {
  on: boolean;
  src: PathRef;
  /** Turns with the path's direction. */
  orient: boolean;
  /** Degrees that are added to the direction. */
  rotOffset: number;
  /** In the space of the layer's parent. */
  offset: Pair;
  /** Progress beyond 100 % begins anew. */
  loop: boolean;
  /** Percent; the static value of the property "motion:progress". */
  progress: number;
}

/** A path as points of the composition. */
export interface PathPolyline {
  pts: Point[];
  /** How far along the path each point lies. */
  cum: number[];
  len: number;
  closed: boolean;
}

/** A place on a path and the direction there, of any length. */
export interface PathSample extends Point {
  tx: number;
  ty: number;
}

export interface PathEval {
  /** In the space of the layer's parent, with the offset. */
  pos: Pair;
  /** Degrees, in the same space. */
  ang: number;
  /** In the composition. */
  comp: PathSample;
}

/** A copied path. It is taken as it is now while it still exists, else as it was. */
export interface PathClip extends PathRef {
  closed: boolean;
  name: string;
  snap: { flat: FlatPath; wm: Matrix };
  /** The document that it was copied from: in another one, the same ids name strangers. */
  mark: symbol;
}

export interface PasteOptions {
  /** Also keys the rotation, along the path. */
  orient?: boolean;
  rotOffset?: number;
}

/** Layers that follow paths, and paths that become keyframes of a position. */
export interface MotionApi {
  polyline(flat: FlatPath, closed: boolean, matrix: Readonly<Matrix>): PathPolyline | null;
  /** `f` is a part of the path's length, 0 to 1. */
  sampleAt(line: PathPolyline, f: number): PathSample;
  /** Where the path puts the layer; null when it follows none that exists. */
  evalAt(layer: Layer, t: number): PathEval | null;
  /** The paths that the layer could follow. */
  sources(target: Layer): (PathRef & { label: string })[];
  /** Answers how many layers follow the path now. New ones run along it from their start to their end. */
  attach(targets: readonly Layer[], src: PathRef, options?: { keyframes?: boolean }): number;
  detach(layers: readonly Layer[]): number;
  /** The path that the other selected layers could follow. */
  pickSource(): PathRef | null;
  drawOverlay(ctx: CanvasRenderingContext2D, viewer: ViewerApi): void;

  clip: PathClip | null;
  /** On the first selected layer: the path under editing, else its first one. */
  activePath(): { layer: Layer; path: EditablePath } | null;
  copyPath(): boolean;
  /** Answers how many keys it wrote for the position. */
  pastePath(layer: Layer, options?: PasteOptions): number;
}

declare module "../../core/records" {
  interface Layer {
    /** Files of strangers may lack any of it. */
    motion?: Partial<Omit<MotionPathData, "src">> & { src?: Partial<PathRef> & { layerId: string } };
  }
}

declare module "../../core/app" {
  interface Namespaces {
    Motion?: MotionApi;
  }
}

export const PROGRESS = "motion:progress";
export const Motion = { clip: null } as Partial<MotionApi> as MotionApi;
App.Motion = Motion;
