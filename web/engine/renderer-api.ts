import { App } from "../core/app";
import type { LayerState } from "../core/defs";
import type { CompData, Composition, Layer, LayerSize, Matrix } from "../core/records";

export interface Point {
  x: number;
  y: number;
}

export interface RenderOptions {
  scale?: number;
  /** Clears instead of filling with the composition's background. */
  transparent?: boolean;
}

export interface RendererApi {
  /** The composition being drawn or evaluated when it is not the open one. */
  cur: CompData | null;
  _depth: number;
  compStack: { layer: Layer; compId: string }[];
  _mdepth: number;
  /** Asks for a redraw on the next animation frame. */
  request(): void;
  isActive(layer: Layer, t: number): boolean;
  layerState(layer: Layer, t: number): LayerState;
  layerSize(layer: Layer, t?: number): LayerSize;
  layerOff(layer: Layer): [number, number];
  drawLayer(ctx: CanvasRenderingContext2D, layer: Layer, t: number): void;
  /** Draws the displayed composition. */
  render(ctx: CanvasRenderingContext2D, t: number, options?: RenderOptions): void;
  /** Draws any composition at its local time: the one function behind preview, thumbnails and exports. */
  renderComp(
    ctx: CanvasRenderingContext2D,
    comp: Composition,
    layers: Layer[],
    t: number,
    options?: RenderOptions,
  ): void;
  _renderComp(
    ctx: CanvasRenderingContext2D,
    comp: Composition,
    layers: Layer[],
    t: number,
    options: RenderOptions,
  ): void;
  curLayers(): Layer[];
  curComp(): Composition;
  _mcanvas(k: number, w: number, h: number): CanvasRenderingContext2D;
  drawMatted(
    ctx: CanvasRenderingContext2D,
    comp: Composition,
    layers: Layer[],
    layer: Layer,
    t: number,
  ): void;
  parentOf(layer: Layer, t?: number): Layer | null;
  /** Layer coordinates to parent coordinates. */
  localMatrix(layer: Layer, t: number, state?: LayerState): Matrix;
  /** m · n: n applies first. */
  mulMat(m: Matrix, n: Matrix): Matrix;
  invMat(m: Matrix): Matrix;
  worldMatrix(layer: Layer, t: number, state?: LayerState): Matrix;
  parentMatrix(layer: Layer, t: number): Matrix;
  anchorWorld(layer: Layer, t: number): Point;
  toLocal(layer: Layer, t: number, x: number, y: number): Point;
  toComp(layer: Layer, t: number, lx: number, ly: number): Point;
  /** Top-left, top-right, bottom-right, bottom-left in composition coordinates. */
  corners(layer: Layer, t: number): Point[];
  hitTest(x: number, y: number, t: number): Layer | null;
  /** Bytes held by pooled canvases, and their release. */
  memory(): number;
  release(): void;
}

declare module "../core/app" {
  interface Namespaces {
    Renderer: RendererApi;
  }
}

/** The compositor; implemented by the files of `engine/renderer/`. */
export const Renderer = {} as RendererApi;
App.Renderer = Renderer;
