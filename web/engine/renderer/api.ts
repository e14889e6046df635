import { App } from "../../core/app";
import type { Box as PixelBox } from "../../core/box";
import type { LayerState } from "../../core/defs";
import type { Point } from "../../core/geometry";
import type { Missing } from "../../core/memory";
import { type Ordered, OrderedList } from "../../core/ordered";
import type { CompData, Composition, Layer, LayerSize, Matrix } from "../../core/records";
import type { Box } from "../mesh/mesh";

export interface RenderOptions {
  scale?: number;
  /** Leaves the background transparent instead of filling it with the composition's background colour. */
  transparent?: boolean;
  /**
   * Position of the canvas's top left corner in the whole picture, in pixels. Needed if the canvas shows only a part.
   */
  at?: Point;
}

/**
 * Reports that only a part of one layer's picture has changed, so that only this part of the frame is drawn again.
 */
export interface PictureChange {
  readonly layer: Layer;
  /**
   * True if more changes will follow soon, as during a brush stroke. False for the last change: when it has been
   * drawn, the complete frame is drawn again.
   */
  goesOn: boolean;
  /** Returns the area that has changed since the last call, in pixels of the layer's picture. */
  take(): PixelBox | null;
}

/** Reports that layers were only moved, rotated or scaled. */
export const MOVED = "moved";

/**
 * What must be drawn again. False: nothing. True: the whole frame. `MOVED`: only layers that were moved, rotated or
 * scaled. `PictureChange`: only a part of one layer's picture.
 */
export type FrameChange = boolean | PictureChange | typeof MOVED;

/** A layer whose nested composition is being drawn. */
export interface NestEntry {
  layer: Layer;
  compId: string;
}

/**
 * The purpose of a drawing:
 *
 * - `show`: the viewer. Missing parts may appear in the next frames.
 *
 * - `light`: the viewer with a light preview. Moving parts may be drawn at a lower quality.
 *
 * - `whole`: complete single pictures, such as thumbnails. They are drawn from the media that are loaded.
 *
 * - `film`: exports, drawn from media pictures that were decoded exactly for each frame.
 */
export type Purpose = "show" | "light" | "whole" | "film";

/**
 * Describes what is being drawn now, and how. `Renderer.within` changes some of these values while a function runs.
 */
export interface DrawScope {
  /** The composition whose layers are being drawn or evaluated; null for the one that is open in the editor. */
  cur: CompData | null;
  /** Nesting depth of the composition being drawn. */
  _depth: number;
  /** The layers that lead to the composition being drawn, the outermost first. */
  compStack: readonly NestEntry[];
  /** Number of nested mattes being drawn. A matte is a layer that limits where another one is visible. */
  _mdepth: number;
  purpose: Purpose;
  /**
   * Whether only a part of the frame is being drawn. Cached pictures must be complete, so they aren't replaced then.
   */
  isPiece: boolean;
  /**
   * Whether the only change since the last frame is that some layers were moved, rotated or scaled. The layers that
   * didn't move can then be drawn from cached pictures.
   */
  isMoving: boolean;
  /**
   * Whether the picture is seen only for a moment, during playback, a drag or a search. It must be drawn fast, so nested
   * compositions that are shown very large may be less sharp.
   */
  isBrief: boolean;
  /** How the layers of the current composition are drawn; null if no composition is being drawn. */
  plan: CompPlan | null;
}

/**
 * A function that is called in place of a layer's normal drawing. `draw` is the normal drawing, including the layer's
 * matte. The function may call `draw` and change the picture, or draw something else.
 */
export type LayerPass = (
  ctx: CanvasRenderingContext2D,
  draw: (ctx: CanvasRenderingContext2D) => void,
) => void;

/**
 * Tells how the layers of a composition are drawn at the time `t`. A new plan is made each time the composition is
 * drawn.
 */
export interface CompPlan {
  readonly comp: Composition;
  /** All layers, the top one first. */
  readonly layers: Layer[];
  readonly t: number;
  /** Layers that are not drawn. */
  readonly hidden: Set<Layer>;
  /**
   * Calls `pass` in place of the layer's normal drawing. `pass` gets a function `draw`, which does the normal drawing.
   * It can call `draw` for another canvas, or draw something in addition.
   *
   * If several modules call `around` for the same layer, only the last `pass` is called in place of the layer. Its
   * `draw` calls the `pass` before it, and so on.
   */
  around(layer: Layer, pass: LayerPass): void;
  /**
   * Whether the composition contains a layer that changes everything below it, such as a colour correction. The
   * composition is then drawn into its own canvas, so that only its own layers are affected.
   */
  isApart: boolean;
  /** Cached visible parts of nested compositions, by composition and time. */
  readonly seen: Map<string, SeenPart>;
}

/** The part of a nested composition that is visible in the outer one. */
export interface SeenPart {
  /** The visible area, in pixels of the nested composition; null if nothing is visible. */
  box: PixelBox | null;
  /** Whether the composition's frame cuts off a part of its content. */
  isCut: boolean;
}

/** Defines nested compositions whose content is also visible outside their frame. */
export interface OpenFrame extends Ordered {
  isOpen(child: CompData): boolean;
}

/** A module that can change how the layers of a composition are drawn, for example hide some of them. */
export interface Planner extends Ordered {
  plan(plan: CompPlan): void;
}

export interface CanvasOptions {
  /** Whether the canvas's pixels will be read. Such a canvas is kept in main memory. */
  read?: boolean;
  /** Whether the canvas may be larger than requested. Use this if the size changes with each frame. */
  larger?: boolean;
}

/** One layer while it is being drawn. The values are computed when they are first needed. */
export interface LayerDraw {
  readonly layer: Layer;
  readonly t: number;
  readonly state: LayerState;
  readonly size: LayerSize;
  /** Size of the part of the layer that contains its picture. The rest of the layer is transparent. */
  readonly filled: LayerSize;
  readonly world: Matrix;
}

/**
 * A step in drawing a layer, such as masks or colour correction. Each step calls `next`, which runs all steps with a
 * higher `order`. A step may let them draw on a separate canvas, change this picture, and then draw it on its own
 * canvas. If a step doesn't call `next`, the layer isn't drawn.
 *
 * Steps with an `order` of up to 30 draw in the coordinates of the composition. Steps with a higher `order` draw in the
 * coordinates of the layer, with the layer's opacity.
 */
export interface LayerStage extends Ordered {
  order: number;
  /** Returns false if this layer must be drawn without `run`. If omitted, `run` is always called. */
  needed?(draw: LayerDraw): boolean;
  run(ctx: CanvasRenderingContext2D, draw: LayerDraw, next: (ctx: CanvasRenderingContext2D) => void): void;
  /**
   * Returns all settings of the layer that change what `run` draws, besides the layer's position and size. While they
   * stay the same, cached pictures of the layer are reused. Omit `look` if `run` may draw something different in each
   * frame.
   */
  look?(draw: LayerDraw): unknown;
  /**
   * Returns the area of the canvas outside which `run` draws nothing of the layer, for example the bounding box of its
   * masks. `matrix` converts layer units to pixels of the canvas.
   */
  reach?(draw: LayerDraw, canvas: HTMLCanvasElement, matrix: Matrix): Box;
}

/** Draws something in place of a layer's own picture, in layer units. */
export type ContentPainter = (ctx: CanvasRenderingContext2D, size: LayerSize) => void;

/**
 * Can answer a hit test before the layers are tested. Returns a layer, null for "no layer here", or undefined to
 * continue with the normal test.
 */
export interface HitSource extends Ordered {
  hit(x: number, y: number, t: number): Layer | null | undefined;
}

export interface RendererApi extends DrawScope {
  /** Runs `work` with a changed drawing state, and always restores the previous state. */
  within<T>(change: Partial<DrawScope>, work: () => T): T;
  /**
   * Runs `work`, which draws or examines the nested composition `compId` that the layer shows. Meanwhile, `compStack`
   * also contains this layer.
   *
   * If compositions are nested too deeply, `work` isn't run, and the result is null.
   */
  nest<T>(layer: Layer, compId: string, work: () => T): T | null;
  /**
   * Tells the viewer to draw a new frame. If `change` tells what has changed, only this part of the frame is drawn
   * again.
   */
  request(change?: PictureChange | typeof MOVED): void;
  isActive(layer: Layer, t: number): boolean;
  layerState(layer: Layer, t: number): LayerState;
  layerSize(layer: Layer, t?: number): LayerSize;
  /** Returns the position of the layer's origin, measured from the top left corner of its box. */
  layerOff(layer: Layer): [number, number];
  drawLayer(ctx: CanvasRenderingContext2D, layer: Layer, t: number): void;
  /**
   * Whether the layer's picture is drawn without changes such as masks and deformation.
   *
   * A layer is drawn in several steps. `after`: only steps with a higher `order` than this number are checked. By
   * default, all steps that draw in layer coordinates are checked.
   */
  isPlain(layer: Layer, t: number, after?: number): boolean;
  /**
   * Returns all settings that affect the layer's look in drawing steps whose `order` is higher than `after`. Returns
   * null if the layer may look different in each frame.
   */
  looksOf(layer: Layer, t: number, after?: number): unknown[] | null;
  /**
   * Reports that a part of the picture couldn't be drawn, because media are still loading. Exports wait for the pictures
   * of `layer` and draw the frame again. `error`: the reason, if waiting doesn't help.
   */
  reportMissing(what: Missing, layer?: Layer, error?: unknown): void;
  /** Runs `draw` and returns what couldn't be drawn. Use this when the drawn picture is cached. */
  missingAfter(draw: () => void): Missing;
  /**
   * Whether a cached picture can be used although `missing` tells that it isn't complete. The viewer accepts missing
   * details, exports don't. If this returns false, the picture must be drawn again.
   */
  isGoodEnough(missing: Missing): boolean;
  /** Whether another module may draw something in place of the layer's own picture. */
  isHooked(layer: Layer): boolean;
  /** Draws the layer's own picture in layer coordinates, without transform, opacity, masks or deformation. */
  drawContent(ctx: CanvasRenderingContext2D, layer: Layer, t: number, size?: LayerSize): void;
  /**
   * Draws the composition that the viewer displays. While a nested composition is edited in place, this is the outer
   * one.
   */
  render(ctx: CanvasRenderingContext2D, t: number, options?: RenderOptions): void;
  /** Draws any composition at its local time. Preview, thumbnails and exports all use this function. */
  renderComp(
    ctx: CanvasRenderingContext2D,
    comp: Composition,
    layers: Layer[],
    t: number,
    options?: RenderOptions,
  ): void;
  /**
   * Draws one layer of a composition as the composition shows it, with its matte and with the adjustment layers that
   * were chosen for it. The layer is also drawn if it is hidden.
   */
  drawAlone(ctx: CanvasRenderingContext2D, comp: Composition, layers: Layer[], layer: Layer, t: number): void;
  _renderComp(
    ctx: CanvasRenderingContext2D,
    comp: Composition,
    layers: Layer[],
    t: number,
    options: RenderOptions,
  ): void;
  /** Draws a nested composition with the transform and alpha of the context, without clearing it. */
  drawNested(ctx: CanvasRenderingContext2D, child: CompData, t: number): void;
  /** Returns which part of a nested composition is visible in the outer one at time `t`. */
  seenOf(child: CompData, t: number): SeenPart;
  /** Whether content outside the composition's frame is visible when the composition is nested in another one. */
  isOpenFrame(child: CompData): boolean;
  curLayers(): Layer[];
  curComp(): Composition;
  /**
   * Draws the layer's frame in white, with its transform, opacity, masks and deformation. The alpha tells how much of
   * each pixel the layer covers. `content` can draw another shape instead of the frame.
   */
  drawCoverage(ctx: CanvasRenderingContext2D, layer: Layer, t: number, content?: ContentPainter): void;
  /**
   * Returns an empty canvas from the pool that all drawing shares. The canvas goes back to the pool automatically:
   * when the drawing of the current layer or composition ends, or else when the running script ends.
   */
  canvas(width: number, height: number, options?: CanvasOptions): CanvasRenderingContext2D;
  /**
   * Returns an empty canvas from the shared pool, as `Renderer.canvas` does. The canvas gets the size and transform
   * of `target`.
   */
  canvasLike(target: CanvasRenderingContext2D, options?: CanvasOptions): CanvasRenderingContext2D;
  /**
   * Runs `work`. Canvases that `work` gets from `Renderer.canvas` can be reused for other drawings afterwards.
   * `target`: the canvas on which `work` draws its final picture.
   */
  borrowing<T>(work: () => T, target?: CanvasRenderingContext2D): T;
  /**
   * Draws everything that `draw` paints as one picture, with the alpha of `target`. If each part had this alpha by
   * itself, overlapping parts would shine through.
   *
   * `reach`: size of the area in which `draw` paints, in the units of `target`.
   *
   * `isApart`: whether `draw` paints on a separate canvas first. By default, this is done only if `target` has an
   * alpha below 1.
   */
  asOne(
    target: CanvasRenderingContext2D,
    draw: (ctx: CanvasRenderingContext2D) => void,
    reach?: LayerSize,
    isApart?: boolean,
  ): void;
  /**
   * Draws the canvas `source` onto `target`, with its top left corner at pixel x, y. The transform of `target` is
   * ignored, so `source` keeps its size. The alpha of `target` applies.
   */
  paste(target: CanvasRenderingContext2D, source: CanvasRenderingContext2D, x?: number, y?: number): void;
  /**
   * Returns the layers that are visible in the film by themselves at time `t`. Layers that only serve another one,
   * such as the picture of a drawing hand, are not included. Use this when exporting single layers.
   */
  shownIn(comp: Composition, layers: Layer[], t: number): ReadonlySet<Layer>;
  /** Returns the clip that is the layer's matte at time `t`. */
  matteSource(comp: Composition, layers: Layer[], layer: Layer, t: number): Layer | undefined;
  drawMatted(
    ctx: CanvasRenderingContext2D,
    comp: Composition,
    layers: Layer[],
    layer: Layer,
    t: number,
    /** Draws the layer without its matte. */
    draw?: (ctx: CanvasRenderingContext2D, layer: Layer, t: number) => void,
  ): void;
  parentOf(layer: Layer, t?: number): Layer | null;
  /**
   * Returns everything that moves the layer: its parents, the owner of the bone to which the topmost parent is
   * attached, that owner's parents, and so on. Stops at a loop.
   */
  carriersOf(layer: Layer, t: number): Layer[];
  /** Returns the transform from layer coordinates to the coordinates of the parent. */
  localMatrix(layer: Layer, t: number, state?: LayerState): Matrix;
  /** Returns m · n, which applies n first. */
  mulMat(m: Matrix, n: Matrix): Matrix;
  invMat(m: Matrix): Matrix;
  worldMatrix(layer: Layer, t: number, state?: LayerState): Matrix;
  /**
   * Returns the transform that the layer gets from its parents, from the bone to which the topmost parent is attached,
   * and from former parents whose movements the layer has kept.
   *
   * `carriedAt`: time at which the position of the bone is read, if not `t`. A fixed time leaves out the bone's
   * movement.
   */
  parentMatrix(layer: Layer, t: number, carriedAt?: number): Matrix;
  /**
   * Returns the transform from the coordinates of the layer's children to the composition.
   *
   * It is the layer's own transform, shifted by `childShift`. When a drawing gets a larger bitmap, its centre moves,
   * and this shift keeps the children at their places.
   */
  childMatrix(layer: Layer, t: number): Matrix;
  /**
   * Converts a transform of the layer to one for the layer's children, by adding `childShift`. When a drawing gets a
   * larger bitmap, its centre moves, and `childShift` keeps the children at their places.
   */
  forChildren(layer: Layer, own: Matrix): Matrix;
  anchorWorld(layer: Layer, t: number): Point;
  toLocal(layer: Layer, t: number, x: number, y: number): Point;
  toComp(layer: Layer, t: number, lx: number, ly: number): Point;
  /** Returns the corners in composition coordinates: top left, top right, bottom right, bottom left. */
  corners(layer: Layer, t: number): Point[];
  /**
   * Returns the area of the canvas that the layer may touch; null if it is outside the canvas, undefined if it may be
   * anywhere.
   */
  boxOn(ctx: CanvasRenderingContext2D, layer: Layer, t: number): Box | null | undefined;
  /**
   * Returns the layer at a point of the composition being edited: the topmost one with a visible pixel there, else
   * the topmost one whose frame contains the point. `takes` returns false for layers to ignore.
   */
  hitTest(x: number, y: number, t: number, takes?: (layer: Layer) => boolean): Layer | null;
  /** Whether any layer is at this point. Fast enough for each move of the pointer. */
  isOver(x: number, y: number, t: number): boolean;
  /** Returns the memory in bytes of all canvases in the pool. `release` frees unused ones. */
  memory(): number;
  release(): void;
}

declare module "../../core/records" {
  interface LayerRuntime {
    /**
     * The normal size of the layer's frame. Only set while an edit, such as a brush stroke, temporarily makes the
     * layer's picture larger.
     */
    frame?: LayerSize;
  }
}

/** The steps in drawing each layer. */
export const drawStages = new OrderedList<LayerStage>("Renderer");

/** Order of the masks in `drawStages`. Masks only remove parts of a layer; later steps may also extend it. */
export const MASKS_ORDER = 40;

/**
 * Modules that are asked each time before a composition is drawn. They decide which layers are left out or drawn in
 * another way.
 */
export const planners = new OrderedList<Planner>("Kế hoạch khung hình");

/**
 * Modules that decide which nested compositions aren't cropped at their frame. Example: the composition of a
 * character, so that raised arms aren't cut off.
 */
export const openFrames = new OrderedList<OpenFrame>("Khung mở");

export const hitSources = new OrderedList<HitSource>("Chạm");

declare module "../../core/app" {
  interface Namespaces {
    Renderer: RendererApi;
  }
}

/** Draws layers and compositions. The files of `engine/renderer/` add the functions. */
export const Renderer = {} as RendererApi;
App.Renderer = Renderer;
