import { App } from "../../core/app";

/** A gradient in units of the hand. The pen's tip is the origin, and a whole hand is about 300 units high. */
export interface HandGradient {
  /** Start and end point of a linear gradient. */
  lin?: [x0: number, y0: number, x1: number, y1: number];
  /** Centre and radius of a radial gradient. */
  rad?: [cx: number, cy: number, r: number];
  stops: [offset: number, color: string][];
}

/** A painted part of a hand. */
export interface HandPart {
  /** Outline as SVG path data. */
  d: string;
  fill: string | HandGradient | null;
  stroke: string | null;
  lw: number;
  /** Opacity of the whole part, from 0 to 1. */
  op: number;
}

/**
 * The built-in hands. They are drawn as vector paths and not as pictures, because some pictures would prevent reading
 * the canvas.
 */
export interface WBHandsApi {
  /** The hands that the user can choose from. The last one is "khong", which means no hand. */
  list: readonly { id: string; label: string }[];
  has(id: string): boolean;
  /** Returns the parts of a hand in the order in which they are painted. */
  get(id: string): readonly HandPart[] | undefined;
  /** Returns the hand as SVG markup, or an empty string if the id is unknown. */
  svg(id: string, px?: number): string;
  /** Draws the hand with the pen's tip at the origin. */
  draw(ctx: CanvasRenderingContext2D, id: string): void;
}

declare module "../../core/app" {
  interface Namespaces {
    WBHands?: WBHandsApi;
  }
}

export const WBHands = {} as WBHandsApi;
App.WBHands = WBHands;
