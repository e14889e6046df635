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
  /** The undo label. */
  label: string;
  /** Draws the shape between two pixels of the bitmap; line width, caps and joins are set. */
  draw(ctx: Pen, x0: number, y0: number, x1: number, y1: number, style: ShapeStyle): void;
  /** The second point while Shift is held. */
  constrain?(x0: number, y0: number, x1: number, y1: number): [number, number];
  /** Alt draws from the middle. */
  centered?: boolean;
  /** The drag is a radius: the shape reaches as far to all sides of its first point. */
  radial?: boolean;
}

export interface FreehandConfig {
  /** Tool options that hold the width in composition pixels and the opacity in percent. */
  sizeKey: string;
  alphaKey?: string;
  erase?: boolean;
}

/** What the two kinds of drawing tools bring along. */
export type Handlers = Pick<
  ToolDef,
  "cursor" | "onPointerDown" | "onPointerMove" | "onPointerUp" | "onCancel" | "onDeactivate" | "drawOverlay"
>;

export interface ToolHandlers {
  shape(config: ShapeConfig): Handlers;
  freehand(config: FreehandConfig): Handlers;
}
