import { App } from "../../core/app";

/**
 * A gradient in the picture of a hand with a pen. The pen's tip is the origin, and a whole hand is about 300 units
 * high.
 */
export interface HandGradient {
  /** Start and end point of a linear gradient. */
  lin?: [x0: number, y0: number, x1: number, y1: number];
  /** Centre and radius of a radial gradient. */
  rad?: [cx: number, cy: number, r: number];
  stops: [offset: number, color: string][];
}

/** One painted shape in the picture of a hand with a pen. `lw` is the line width of the shape's outline. */
export interface HandPart {
  /** Outline as SVG path data. */
  d: string;
  fill: string | HandGradient | null;
  stroke: string | null;
  lw: number;
  /** Opacity of the whole shape, from 0 to 1. */
  op: number;
}

/**
 * The built-in pictures of hands with a pen, which seem to draw a layer. They are vector paths and not image files,
 * because a canvas can't be read any more after some image files were drawn on it.
 */
export interface WBHandsApi {
  /**
   * A layer can appear as if a hand with a pen drew it. Lists the built-in pictures of this hand for the user's
   * choice. The last entry is "khong", which means no hand.
   */
  list: readonly { id: string; label: string }[];
  has(id: string): boolean;
  /** Returns the shapes of a built-in picture of a hand with a pen, in the order in which they are painted. */
  get(id: string): readonly HandPart[] | undefined;
  /**
   * Returns the picture of a hand with a pen as SVG markup, or an empty string if the id is unknown. `px`: width and
   * height in pixels.
   */
  svg(id: string, px?: number): string;
  /** Draws the picture of a hand with a pen. The pen's tip is at the origin. */
  draw(ctx: CanvasRenderingContext2D, id: string): void;
}

declare module "../../core/app" {
  interface Namespaces {
    WBHands?: WBHandsApi;
  }
}

export const WBHands = {} as WBHandsApi;
App.WBHands = WBHands;
