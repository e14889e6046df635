import { App } from "../../core/app";
import type { Box as PixelBox } from "../../core/box";
import type { LayerState } from "../../core/defs";
import type { Point } from "../../core/geometry";
import type { Lack } from "../../core/memory";
import { type Ordered, OrderedList } from "../../core/ordered";
import type { CompData, Composition, Layer, LayerSize, Matrix } from "../../core/records";
import type { Box } from "../mesh/mesh";

export interface RenderOptions {
  scale?: number;
  /** Clears instead of filling with the composition's background. */
  transparent?: boolean;
  /** The canvas holds only a part of the picture, which begins at this pixel. */
  at?: Point;
}

/** A layer's picture changes in one place, and nothing else does: only what shows that place is drawn anew. */
export interface PictureChange {
  readonly layer: Layer;
  /** More will follow soon: the whole picture is drawn anew only after that. */
  goesOn: boolean;
  /** What has changed since it was last asked, in pixels of the layer's picture. */
  take(): PixelBox | null;
}

/** Layers stand elsewhere, are turned or scaled, and nothing else of the picture has changed. */
export const MOVED = "moved";

/** What a frame has to show anew: nothing, all, or what is told. */
export type FrameChange = boolean | PictureChange | typeof MOVED;

/** A composition layer whose child composition is being drawn. */
export interface NestEntry {
  layer: Layer;
  compId: string;
}

/**
 * What a frame is drawn for.
 * - `show`: the viewer. It may be completed in the next frames.
 * - `light`: the same as a light preview. What moves may be drawn more roughly than its size allows.
 * - `whole`: thumbnails, files and whatever else is drawn once, from the pictures that are there.
 * - `film`: frame by frame, from exactly the pictures that were prepared.
 */
export type Purpose = "show" | "light" | "whole" | "film";

/** Where drawing stands. `within` changes it for the length of one call. */
export interface DrawScope {
  /** The composition being drawn or evaluated when it is not the open one. */
  cur: CompData | null;
  /** Nested compositions being drawn. */
  _depth: number;
  /** The layers through which the composition being drawn was reached, outermost first. */
  compStack: readonly NestEntry[];
  /** Matted draws in progress. */
  _mdepth: number;
  purpose: Purpose;
  /** Only a piece of the picture is drawn, the next time another one: what is kept from frame to frame stays as it is. */
  isPiece: boolean;
  /** Since the last frame layers have only been moved, turned or scaled. What stands still around them is kept. */
  isMoving: boolean;
  /** How the composition being drawn is put together; null outside of one. */
  plan: CompPlan | null;
}

/** Draws a layer, or what takes its place, onto all that lies below it. `draw` draws the layer with its matte. */
export type LayerPass = (
  ctx: CanvasRenderingContext2D,
  draw: (ctx: CanvasRenderingContext2D) => void,
) => void;

/** How one composition at one time is put together; made anew each time it is drawn. */
export interface CompPlan {
  readonly comp: Composition;
  /** The top layer first. */
  readonly layers: Layer[];
  readonly t: number;
  /** Layers that are not drawn at all. */
  readonly hidden: Set<Layer>;
  /** Puts a pass around the drawing of a layer and around the passes that it has already. */
  around(layer: Layer, pass: LayerPass): void;
  /** Something changes all that lies beneath it: that must be nothing but this composition. */
  isApart: boolean;
  /** What is seen of the compositions in it, which many ask for; by composition and time. */
  readonly seen: Map<string, SeenPart>;
}

/** What of a composition is seen where it stands in another one. */
export interface SeenPart {
  /** In its own units; null: nothing. */
  box: PixelBox | null;
  /** Its frame cuts something off. */
  isCut: boolean;
}

/** Tells of compositions that are not cut at their frame where they stand in another one. */
export interface OpenFrame extends Ordered {
  isOpen(child: CompData): boolean;
}

/** Takes part in the plan of every composition that is drawn. */
export interface Planner extends Ordered {
  plan(plan: CompPlan): void;
}

export interface CanvasOptions {
  /** Its pixels will be read: it lies in main memory. */
  read?: boolean;
  /** It may be larger than asked for. For sizes that change from frame to frame. */
  larger?: boolean;
}

/** One layer on its way through the stages. What it answers is computed when it is first asked for. */
export interface LayerDraw {
  readonly layer: Layer;
  readonly t: number;
  readonly state: LayerState;
  readonly size: LayerSize;
  /** The part of the size beyond which the layer's own picture is empty. */
  readonly filled: LayerSize;
  readonly world: Matrix;
}

/**
 * A stage in the drawing of one layer, outermost first. It draws what lies inside it with `next`, into the
 * same context or into one of its own (`Renderer.canvas`) that it then pastes; not calling `next` leaves the
 * layer out. Up to order 30 the context's transform takes composition units to pixels, after it layer units, and
 * its alpha is then the layer's opacity: what is pasted there gets it.
 */
export interface LayerStage extends Ordered {
  order: number;
  /** False passes the layer by; absent: it is always run. */
  needed?(draw: LayerDraw): boolean;
  run(ctx: CanvasRenderingContext2D, draw: LayerDraw, next: (ctx: CanvasRenderingContext2D) => void): void;
  /** All values of the layer that its result depends on, beside place and size. Absent: it may differ in each frame. */
  look?(draw: LayerDraw): unknown;
  /** The pixels of a canvas beyond which it leaves nothing of the layer. The matrix takes layer units to them. */
  reach?(draw: LayerDraw, canvas: HTMLCanvasElement, matrix: Matrix): Box;
}

/** Paints in layer units what stands in for a layer's own content. */
export type ContentPainter = (ctx: CanvasRenderingContext2D, size: LayerSize) => void;

/** Answers a hit test before the layers are asked: a layer, null for "nothing there", undefined for no opinion. */
export interface HitSource extends Ordered {
  hit(x: number, y: number, t: number): Layer | null | undefined;
}

export interface RendererApi extends DrawScope {
  /** Runs `work` with a changed scope and puts the previous one back, also after a failure. */
  within<T>(change: Partial<DrawScope>, work: () => T): T;
  /** Runs `work` as the drawing of the layer's child composition; null where nesting is too deep. */
  nest<T>(layer: Layer, compId: string, work: () => T): T | null;
  /** Asks for a redraw on the next animation frame, of all or of what one change has touched. */
  request(change?: PictureChange | typeof MOVED): void;
  isActive(layer: Layer, t: number): boolean;
  layerState(layer: Layer, t: number): LayerState;
  layerSize(layer: Layer, t?: number): LayerSize;
  /** The layer origin seen from the top left corner of the layer's box. */
  layerOff(layer: Layer): [number, number];
  drawLayer(ctx: CanvasRenderingContext2D, layer: Layer, t: number): void;
  /** No stage between these and the content has to do with the layer: by default neither masks nor distortion. */
  isPlain(layer: Layer, t: number, after?: number): boolean;
  /** What the stages between these and the content tell of their looks; null when one of them tells nothing. */
  looksOf(layer: Layer, t: number, after?: number): unknown[] | null;
  /** Told by whoever draws less than there is to draw. */
  lacks(what: Lack): void;
  /** Whoever keeps a drawn picture for later draws it through this: it answers what the picture lacks. */
  lackOf(draw: () => void): Lack;
  /** A kept picture that lacks this may be shown now, which is asked each time; otherwise it is drawn anew. */
  suffices(lack: Lack): boolean;
  /** Something else may be drawn in the place of what the layer's type draws. */
  isHooked(layer: Layer): boolean;
  /** The layer's picture alone, in layer coordinates: no transform, opacity, masks or deformation. */
  drawContent(ctx: CanvasRenderingContext2D, layer: Layer, t: number, size?: LayerSize): void;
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
  /** Draws a composition onto what is there, in units of the context and with its alpha. */
  drawNested(ctx: CanvasRenderingContext2D, child: CompData, t: number): void;
  seenOf(child: CompData, t: number): SeenPart;
  /** Also what lies beyond its frame is seen where the composition stands in another one. */
  isOpenFrame(child: CompData): boolean;
  curLayers(): Layer[];
  curComp(): Composition;
  /**
   * The layer's frame in white, with its place, opacity, masks and deformation: how much of each pixel it covers. `content`
   * paints something else in place of the frame.
   */
  drawCoverage(ctx: CanvasRenderingContext2D, layer: Layer, t: number, content?: ContentPainter): void;
  /**
   * Lends an empty canvas from the pool that all drawing shares. It goes back when the drawing of the layer or
   * composition ends in which it was taken, also after a failure, and outside of drawing when the running code ends.
   */
  canvas(width: number, height: number, options?: CanvasOptions): CanvasRenderingContext2D;
  /** Lends a canvas of the target's size and transform: what is drawn there lies in the same place. */
  canvasLike(target: CanvasRenderingContext2D, options?: CanvasOptions): CanvasRenderingContext2D;
  /** Runs `work`, which may draw to the target, and takes back the canvases lent to it. */
  borrowing<T>(work: () => T, target?: CanvasRenderingContext2D): T;
  /**
   * Gives all that `draw` paints the target's alpha once, also where it paints over itself. `reach` is the place in the
   * target's units beyond which it paints nothing. `isApart`: it gets a canvas of its own, by default only for that.
   */
  asOne(
    target: CanvasRenderingContext2D,
    draw: (ctx: CanvasRenderingContext2D) => void,
    reach?: LayerSize,
    isApart?: boolean,
  ): void;
  /** Draws a lent canvas pixel on pixel, with the target's alpha. */
  paste(target: CanvasRenderingContext2D, source: CanvasRenderingContext2D, x?: number, y?: number): void;
  /**
   * The layers that the film shows in their own place while they are on: their eye is open, and they don't serve
   * another one instead, as a hand that draws. Whoever writes single layers down asks here.
   */
  shownIn(comp: Composition, layers: Layer[], t: number): ReadonlySet<Layer>;
  /** The clip that cuts the layer out at a time. */
  matteSource(comp: Composition, layers: Layer[], layer: Layer, t: number): Layer | undefined;
  drawMatted(
    ctx: CanvasRenderingContext2D,
    comp: Composition,
    layers: Layer[],
    layer: Layer,
    t: number,
    /** Draws the layer itself, without its matte. */
    draw?: (ctx: CanvasRenderingContext2D, layer: Layer, t: number) => void,
  ): void;
  parentOf(layer: Layer, t?: number): Layer | null;
  /**
   * All that a layer comes along with: its parents up to the top, the layer on whose frame the top hangs, that one's
   * parents and so on. Ends where it would begin anew.
   */
  carriersOf(layer: Layer, t: number): Layer[];
  /** Layer coordinates to parent coordinates. */
  localMatrix(layer: Layer, t: number, state?: LayerState): Matrix;
  /** m · n: n applies first. */
  mulMat(m: Matrix, n: Matrix): Matrix;
  invMat(m: Matrix): Matrix;
  worldMatrix(layer: Layer, t: number, state?: LayerState): Matrix;
  /** What the layer's own transform stands in. Bones and the like stand as at `carriedAt`, the same time unless given. */
  parentMatrix(layer: Layer, t: number, carriedAt?: number): Matrix;
  /** What the children of a layer stand in: its own coordinates, but for what `childShift` takes back. */
  childMatrix(layer: Layer, t: number): Matrix;
  /** The same for any other matrix that leads out of the layer. */
  forChildren(layer: Layer, own: Matrix): Matrix;
  anchorWorld(layer: Layer, t: number): Point;
  toLocal(layer: Layer, t: number, x: number, y: number): Point;
  toComp(layer: Layer, t: number, lx: number, ly: number): Point;
  /** Top-left, top-right, bottom-right, bottom-left in composition coordinates. */
  corners(layer: Layer, t: number): Point[];
  /** The pixels that a layer may touch or cover; null: it lies beside the canvas. Without an answer it may be anywhere. */
  boxOn(ctx: CanvasRenderingContext2D, layer: Layer, t: number): Box | null | undefined;
  /**
   * What a press at a point of the edited composition is about, of the layers that `takes` accepts: the topmost that
   * is painted there, else the topmost in whose frame it lies.
   */
  hitTest(x: number, y: number, t: number, takes?: (layer: Layer) => boolean): Layer | null;
  /** Whether a press there would find any layer; quick enough for each move of the pointer. */
  isOver(x: number, y: number, t: number): boolean;
  /** Bytes held by pooled canvases, and their release. */
  memory(): number;
  release(): void;
}

declare module "../../core/records" {
  interface LayerRuntime {
    /** The frame to show while the layer's picture is larger for the time of an edit. */
    frame?: LayerSize;
  }
}

/** Lies around the drawing of each layer. */
export const drawStages = new OrderedList<LayerStage>("Renderer");

/** The place of the masks in `drawStages`. Masks only take away; what comes after them may also reach farther. */
export const MASKS = 40;

/** Decides once per composition and frame what is left out or drawn together. */
export const planners = new OrderedList<Planner>("Kế hoạch khung hình");

/** Frames that cut nothing off, such as those of characters, whose hands may rise above them. */
export const openFrames = new OrderedList<OpenFrame>("Khung mở");

export const hitSources = new OrderedList<HitSource>("Chạm");

declare module "../../core/app" {
  interface Namespaces {
    Renderer: RendererApi;
  }
}

/** The compositor; implemented by the files of `engine/renderer/`. */
export const Renderer = {} as RendererApi;
App.Renderer = Renderer;
