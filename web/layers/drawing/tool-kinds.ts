import type { Pen } from "../../core/bitmap";
import type { ToolDef } from "../../core/defs";

export interface ShapeStyle {
  /** Line width in bitmap pixels. */
  size: number;
  color: string;
  bg: string;
  fill: boolean;
  stroke: boolean;
}

export interface ShapeConfig {
  /** Name of the undo step. */
  label: string;
  /** Draws the shape between two points of the bitmap. Line width, caps and joins are already set. */
  draw(ctx: Pen, x0: number, y0: number, x1: number, y1: number, style: ShapeStyle): void;
  /** Returns the corrected second point while Shift is held, for example to draw a square. */
  constrain?(x0: number, y0: number, x1: number, y1: number): [number, number];
  /** Whether Alt draws the shape from its centre. */
  centered?: boolean;
  /** Whether the drag defines a radius around the first point. */
  radial?: boolean;
}

export interface FreehandConfig {
  /** Names of the tool options with the width (in composition pixels) and the opacity (in percent). */
  sizeKey: string;
  alphaKey?: string;
  erase?: boolean;
}

/** The event handlers of a drawing tool, which paints either shapes or freehand strokes. */
export type Handlers = Pick<
  ToolDef,
  "cursor" | "onPointerDown" | "onPointerMove" | "onPointerUp" | "onCancel" | "onDeactivate" | "drawOverlay"
>;

export interface ToolHandlers {
  shape(config: ShapeConfig): Handlers;
  freehand(config: FreehandConfig): Handlers;
}
