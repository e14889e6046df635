import { App } from "../../core/app";
import type { Layer } from "../../core/records";
import { util } from "../../core/util";
import { History } from "../../model/history/api";
import { dragNumber } from "../../ui/drag";
import { hasCard } from "../gpu";
import type { Box } from "../mesh/mesh";
import { MOVED, Renderer } from "./api";
import { type CachedPicture, drawCached, giveBack, PictureCache, paste } from "./cached-pictures";
import { COPYING_EFFORT, type LayerSource, type UnchangedLayer, unchangedLayer, wholeBox } from "./looks";
import { boxAround, isWorthCaching, keyOf, targetOf } from "./still";

type Ctx = CanvasRenderingContext2D;

/** Consecutive layers that don't move, cached as one picture. */
interface LayerGroup extends CachedPicture {
  layers: readonly Layer[];
}

/**
 * Cached picture of one moving layer. `shape`: describes the layer's look without its position, as a text; the
 * picture can be used while this text stays the same. `x`, `y`: the layer's position when the picture was drawn.
 */
interface MovingLayer extends CachedPicture {
  shape: string;
  x: number;
  y: number;
}

/** What is remembered from the last time a composition was drawn. */
interface DrawnComp {
  /**
   * Describes the canvas, its transform and the time as one text. If this text changes from one frame to the next,
   * the cached pictures can't be used.
   */
  target: string;
  /**
   * Describes what each layer looked like, for comparison with the next frame; null if the layer may look different
   * in each frame.
   */
  looks: ReadonlyMap<Layer, UnchangedLayer | null>;
  /** Cached pictures of neighbouring layers that don't move. */
  groups: LayerGroup[];
  /** Cached pictures of single moving layers. */
  movingLayers: Map<Layer, MovingLayer>;
}

/** When no layer was moved for this many milliseconds, the cached pictures are freed. */
const IDLE_MS = 10_000;
/**
 * On canvases with more pixels than this, moving layers are drawn at half their resolution during a drag. Such large
 * canvases are usually displayed so small that the difference isn't visible.
 */
const LARGE_CANVAS_PIXELS = 4_000_000;

/**
 * While a layer is dragged, its whole picture is cached, including the parts outside the canvas. A picture with more than
 * this many times the pixels of the canvas isn't cached, because creating it would hold up the page for seconds.
 */
const MAX_CACHED_SIZE = 20;

/** Whether the user is still dragging, so that a lower quality is enough. */
const isDragging = (): boolean => History.open > 0 || dragNumber() > 0;

/** Calls `forget` if anything other than the position of layers may have changed. */
function whenMoreThanPositionsChange(forget: () => void): void {
  App.on("project:changed", ({ places }) => places || forget());
  for (const event of ["layer:pixels", "graphics:lost", "graphics:restored"] as const) App.on(event, forget);
}

const drawnComps = new PictureCache<DrawnComp>(
  ({ groups, movingLayers }) => [...groups, ...movingLayers.values()],
  {
    id: "moving",
    until: whenMoreThanPositionsChange,
  },
);

/**
 * Draws a frame in which some layers were moved, rotated or scaled, and nothing else has changed since the last
 * frame. The layers that stayed in place are drawn from cached pictures.
 */
class MovedFrame {
  readonly drawnComp: DrawnComp;
  readonly #lastDrawn: DrawnComp | undefined;

  constructor(
    readonly key: object,
    readonly ctx: Ctx,
    readonly plan: LayerSource,
    readonly shown: readonly Layer[],
    last?: DrawnComp,
  ) {
    const target = `${targetOf(ctx)} ${plan.t} ${Renderer.isBrief}`;
    const looks = new Map(shown.map((layer) => [layer, unchangedLayer(ctx, plan, layer)]));
    this.drawnComp = { target, looks, groups: [], movingLayers: new Map() };
    this.#lastDrawn = last?.target === target ? last : undefined;
  }

  draw(): void {
    const { ctx, shown, drawnComp } = this;
    const lastFrame = this.#lastDrawn;
    const isMoved = (layer: Layer) => this.drawnComp.looks.get(layer) && !this.#isUnmoved(layer);
    // `lastFrame` describes what was drawn for the last frame. It is missing if the canvas, its transform or the time
    // has changed since then. In a nested composition, this usually means that the whole composition is being moved.
    // All its layers then look different in each frame, so caching them would be useless.
    const isMovedAsWhole = !lastFrame && Renderer.compStack.length > 0;
    if (isMovedAsWhole || !shown.some(isMoved)) {
      if (lastFrame)
        Object.assign(drawnComp, { groups: lastFrame.groups, movingLayers: lastFrame.movingLayers });
      this.#drawParts(ctx, shown);
      return;
    }
    for (let i = 0; i < shown.length; ) {
      const from = i;
      while (this.#isUnmoved(shown[i])) i++;
      if (i > from) this.#drawGroup(shown.slice(from, i));
      else if (this.#drawShifted(shown[i]!)) i++;
      else this.#drawMoving(shown[i++]!);
    }
  }

  #drawMoving(layer: Layer): void {
    const { ctx, plan } = this;
    const { width, height } = ctx.canvas;
    if (!isDragging() || hasCard() || plan.hasCustomDrawing(layer)) {
      plan.drawOne(ctx, layer);
      return;
    }
    Renderer.within({ isBrief: true }, () => {
      if (width * height > LARGE_CANVAS_PIXELS) this.#drawHalved(layer);
      else {
        ctx.save();
        ctx.imageSmoothingQuality = "low";
        plan.drawOne(ctx, layer);
        ctx.restore();
      }
    });
  }

  /** Draws the layer at half its size. Effects then only have to process a quarter of the pixels. */
  #drawHalved(layer: Layer): void {
    const { ctx, plan } = this;
    const { width, height } = ctx.canvas;
    Renderer.borrowing(() => {
      const half = Renderer.canvas(Math.ceil(width / 2), Math.ceil(height / 2));
      half.setTransform(new DOMMatrix().scale(0.5).multiply(ctx.getTransform()));
      half.imageSmoothingQuality = "low";
      plan.drawOne(half, layer);
      ctx.save();
      ctx.setTransform(2, 0, 0, 2, 0, 0);
      ctx.imageSmoothingEnabled = false;
      ctx.drawImage(half.canvas, 0, 0);
      ctx.restore();
    }, ctx);
  }

  #isUnmoved(layer?: Layer): boolean {
    const look = layer && this.drawnComp.looks.get(layer)?.look;
    if (!look) return false;
    if (this.#lastDrawn) return this.#lastDrawn.looks.get(layer)?.look === look;
    // There is no last frame to compare with. The user is probably dragging the selected layers, so all others count
    // as unmoved.
    const moving = [layer, ...Renderer.carriersOf(layer, this.plan.t)];
    return !moving.some(({ id }) => App.state.selection.includes(id));
  }

  /** Stores the cached pictures again, so that the memory cache knows how much memory they use now. */
  updateCache(): void {
    // If the entry is no longer in the memory cache, the cache was cleared during the drawing. The pictures are then
    // outdated and must not be stored again.
    if (drawnComps.at(this.key) === this.drawnComp) drawnComps.hold(this.key, this.drawnComp);
  }

  #drawCached(box: Box, draw: (to: Ctx) => void): CachedPicture | null {
    this.updateCache();
    return drawCached(this.ctx, box, draw);
  }

  /** Draws layers that don't move, using cached pictures where possible. */
  #drawParts(to: Ctx, layers: readonly Layer[]): void {
    const [x, y] = [
      to.getTransform().e - this.ctx.getTransform().e,
      to.getTransform().f - this.ctx.getTransform().f,
    ];
    Renderer.within({ isMoving: false }, () => {
      for (let i = 0; i < layers.length; ) {
        const group = this.#lastDrawn?.groups.find((one) =>
          one.layers.every((layer, k) => layer === layers[i + k]),
        );
        if (group) paste(to, group, x, y);
        else this.plan.drawOne(to, layers[i]!);
        i += group?.layers.length ?? 1;
      }
    });
  }

  #drawGroup(layers: readonly Layer[]): void {
    const isSame = (one: LayerGroup) =>
      one.layers.length === layers.length && one.layers.every((layer, i) => layer === layers[i]);
    let group = this.#lastDrawn?.groups.find(isSame);
    const looks = layers.map((layer) => this.drawnComp.looks.get(layer)!);
    const box = !group && boxAround(looks);
    if (box && isWorthCaching(looks, box)) {
      const drawn = this.#drawCached(box, (to) => this.#drawParts(to, layers));
      if (drawn) group = { ...drawn, layers };
    }
    if (group) {
      this.drawnComp.groups.push(group);
      paste(this.ctx, group);
    } else this.#drawParts(this.ctx, layers);
  }

  /**
   * Draws a layer that was only shifted since the last frame, by shifting its cached picture by whole pixels. Shifting
   * it by fractions of pixels would take ten times longer. Returns false if the layer must be drawn normally.
   *
   * `shape` describes the layer's look without its position. `effort` tells how long drawing the layer takes.
   */
  #drawShifted(layer: Layer): boolean {
    const { shape, effort } = this.drawnComp.looks.get(layer) ?? {};
    const isShifted = shape && shape === this.#lastDrawn?.looks.get(layer)?.shape;
    if (!isShifted || effort === COPYING_EFFORT || layer.matte?.src || !isDragging()) return false;
    const area = wholeBox(this.ctx, layer, this.plan.t);
    const { width, height } = this.ctx.canvas;
    if (!area || area.box.width * area.box.height > MAX_CACHED_SIZE * width * height) return false;
    let cachedLayer = this.#lastDrawn.movingLayers.get(layer);
    if (cachedLayer?.shape !== shape) {
      const draw = (to: Ctx) => Renderer.within({ isBrief: true }, () => this.#drawParts(to, [layer]));
      const drawn = this.#drawCached(area.box, draw);
      if (!drawn) return false;
      cachedLayer = { ...drawn, shape, x: area.x, y: area.y };
    }
    this.drawnComp.movingLayers.set(layer, cachedLayer);
    paste(this.ctx, cachedLayer, Math.round(area.x - cachedLayer.x), Math.round(area.y - cachedLayer.y));
    return true;
  }
}

export const forgetMoved = (): void => drawnComps.clear();

const forgetLater = util.debounce(forgetMoved, IDLE_MS);

export function drawMoved(ctx: Ctx, plan: LayerSource, shown: readonly Layer[]): void {
  const key = keyOf(plan);
  const last = drawnComps.get(key) && drawnComps.take(key);
  const frame = new MovedFrame(key, ctx, plan, shown, last);
  drawnComps.hold(key, frame.drawnComp);
  frame.draw();
  frame.updateCache();
  if (last) giveBack(drawnComps.picturesOf(last), drawnComps.picturesOf(frame.drawnComp));
  forgetLater();
}

App.on("drag:ended", () => drawnComps.size && Renderer.request(MOVED));
