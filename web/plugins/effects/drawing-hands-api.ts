import { App } from "../../core/app";

/** In hand units: the pen tip is the origin, a whole hand about 300 units high. */
export interface HandGradient {
  /** Between two points. */
  lin?: [x0: number, y0: number, x1: number, y1: number];
  /** Around a centre. */
  rad?: [cx: number, cy: number, r: number];
  stops: [offset: number, color: string][];
}

/** One painted piece of a hand. */
export interface HandPart {
  /** SVG path data. */
  d: string;
  fill: string | HandGradient | null;
  stroke: string | null;
  lw: number;
  /** Opacity of the whole piece, 0 to 1. */
  op: number;
}

/** The hands that come with the program. They are painted as paths, so that the canvas stays readable. */
export interface WBHandsApi {
  /** What the user chooses from; the last one is "khong", no hand. */
  list: readonly { id: string; label: string }[];
  has(id: string): boolean;
  /** In paint order. */
  get(id: string): readonly HandPart[] | undefined;
  /** A picture of the hand as markup, empty for what is no hand. */
  svg(id: string, px?: number): string;
  /** Paints the hand with the pen tip at the origin. */
  draw(ctx: CanvasRenderingContext2D, id: string): void;
}

declare module "../../core/app" {
  interface Namespaces {
    WBHands?: WBHandsApi;
  }
}

export const WBHands = {} as WBHandsApi;
App.WBHands = WBHands;
