import { App } from "../../core/app";
import type { Pair, Point } from "../../core/geometry";
import type { ViewerApi } from "../../core/ports";
import type { Layer, Matrix } from "../../core/records";
import type { FlatPath } from "../../model/path/bezier";
import type { EditablePath } from "../shapes/masks-api";

/** Identifies a path of a shape layer, or a mask. */
export interface PathRef {
  layerId: string;
  pathId: string;
}

/** Makes a layer follow a path of another layer in the same composition. */
export interface MotionPathData {
  on: boolean;
  src: PathRef;
  /** Whether the layer rotates with the direction of the path. */
  orient: boolean;
  /** Degrees added to the direction of the path. */
  rotOffset: number;
  /** Distance of the layer from the path: x and y in pixels, in the coordinates of the layer's parent. */
  offset: Pair;
  /** Whether progress beyond 100 % starts again at the beginning. */
  loop: boolean;
  /** Position on the path in percent. This is the static value of the property "motion:progress". */
  progress: number;
}

/** A path converted to straight segments, in coordinates of the composition. */
export interface PathPolyline {
  pts: Point[];
  /** Distance of each point from the start, measured along the path. */
  cum: number[];
  len: number;
  closed: boolean;
}

/** A point on a path, and the direction there as a vector of any length. */
export interface PathSample extends Point {
  tx: number;
  ty: number;
}

export interface PathEval {
  /** Position of the layer that follows the path, in the coordinates of the layer's parent. */
  pos: Pair;
  /** Direction in degrees, in the coordinates of the layer's parent. */
  ang: number;
  /** The point on the path and the path's direction there, in coordinates of the composition. */
  comp: PathSample;
}

/**
 * A copied path. If the original path still exists, its present shape is pasted. Otherwise, `snap` is pasted: the
 * path's shape when it was copied (`flat`), and its transform to the composition (`wm`).
 */
export interface PathClip extends PathRef {
  closed: boolean;
  name: string;
  snap: { flat: FlatPath; wm: Matrix };
  /**
   * Identifies the document from which the path was copied. In another document the same ids belong to other objects.
   */
  mark: symbol;
}

export interface PasteOptions {
  /** Also create rotation keyframes, so that the layer follows the direction of the path. */
  orient?: boolean;
  rotOffset?: number;
}

/** Lets layers follow paths, and converts paths into position keyframes. */
export interface MotionApi {
  polyline(flat: FlatPath, closed: boolean, matrix: Readonly<Matrix>): PathPolyline | null;
  /** Returns a point of the path. `f` is the fraction of the path's length, from 0 to 1. */
  sampleAt(line: PathPolyline, f: number): PathSample;
  /** Returns the layer's position on its path, or null if it follows none. */
  evalAt(layer: Layer, t: number): PathEval | null;
  /** Returns the paths that the layer could follow. */
  sources(target: Layer): (PathRef & { label: string })[];
  /**
   * Makes layers follow a path and returns their number. Layers that followed no path before get keyframes that move
   * them along the whole path during their clip.
   */
  attach(targets: readonly Layer[], src: PathRef, options?: { keyframes?: boolean }): number;
  detach(layers: readonly Layer[]): number;
  /**
   * Chooses the path for the command that makes the selected layers follow a path. The path belongs to one of the
   * selected layers. Returns null if fewer than two layers are selected, or if none has a path.
   */
  pickSource(): PathRef | null;
  drawOverlay(ctx: CanvasRenderingContext2D, viewer: ViewerApi): void;

  clip: PathClip | null;
  /** Returns the path that is being edited on the first selected layer, or else that layer's first path. */
  activePath(): { layer: Layer; path: EditablePath } | null;
  copyPath(): boolean;
  /** Pastes the copied path as position keyframes and returns their number. */
  pastePath(layer: Layer, options?: PasteOptions): number;
}

declare module "../../core/records" {
  interface Layer {
    /** The path that the layer follows. Fields may be missing in damaged files. */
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
