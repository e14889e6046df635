import type { Layer } from "../../core/records";
import { hasCard } from "../gpu";
import type { Box } from "../mesh/mesh";
import { Renderer } from "./api";
import { type CachedPicture, drawCached, giveBack, PictureCache, paste } from "./cached-pictures";
import { type LayerSource, type UnchangedLayer, unchangedLayer, whenLooksChange } from "./looks";

type Ctx = CanvasRenderingContext2D;

/** Cached picture of the lowest layers of a composition. These layers, such as the background, often don't change. */
interface LowestLayers {
  cachedPicture: CachedPicture | null;
  /** Describes how each layer looked in the last frame, as texts to compare. */
  looks: string[];
  /** Number of layers that the cached picture contains. */
  count: number;
  /**
   * Number of frames in which more layers were unchanged than the cached picture contains. After some such frames, a
   * new picture with all unchanged layers is cached.
   */
  unchangedFrames: number;
}

/**
 * Several layers are cached as one picture only if drawing the layers takes at least this many times as long as
 * drawing the cached picture.
 */
const MIN_SAVING = 1.5;
/** Number of frames for which layers must be unchanged before they are cached. */
const MIN_UNCHANGED_FRAMES = 10;

const lowestLayers = new PictureCache<LowestLayers>(
  ({ cachedPicture }) => (cachedPicture ? [cachedPicture] : []),
  {
    id: "grounds",
    until: whenLooksChange,
  },
);

/** Returns a box around all layers. */
export function boxAround(unchangedLayers: readonly UnchangedLayer[]): Box | null {
  const boxes = unchangedLayers.flatMap(({ box }) => box ?? []);
  if (!boxes.length) return null;
  const left = Math.min(...boxes.map((box) => box.left));
  const top = Math.min(...boxes.map((box) => box.top));
  const right = Math.max(...boxes.map((box) => box.left + box.width));
  const bottom = Math.max(...boxes.map((box) => box.top + box.height));
  return { left, top, width: right - left, height: bottom - top };
}

/** Whether drawing the layers takes so much longer than drawing a cached picture that caching is worthwhile. */
export function isWorthCaching(unchangedLayers: readonly UnchangedLayer[], { width, height }: Box): boolean {
  const effort = unchangedLayers.reduce(
    (sum, one) => sum + one.effort * (one.box ? one.box.width * one.box.height : 0),
    0,
  );
  return effort >= MIN_SAVING * width * height;
}

/**
 * Replaces the cached picture of the composition's lowest layers by a new one. `unchangedLayers`: the layers that the
 * new picture contains.
 */
function replacePicture(
  ctx: Ctx,
  cached: LowestLayers,
  unchangedLayers: readonly UnchangedLayer[],
  draw: (to: Ctx) => void,
): void {
  if (cached.cachedPicture) giveBack([cached.cachedPicture]);
  Object.assign(cached, { count: 0, unchangedFrames: 0, cachedPicture: null });
  const box = boxAround(unchangedLayers);
  if (!box || !isWorthCaching(unchangedLayers, box)) return;
  cached.cachedPicture = drawCached(ctx, box, draw);
  if (cached.cachedPicture) cached.count = unchangedLayers.length;
}

/** Returns the lowest layers that haven't changed, up to the first one that may have. */
function lowestUnchangedLayers(ctx: Ctx, plan: LayerSource, shown: readonly Layer[]): UnchangedLayer[] {
  const unchangedLayers: UnchangedLayer[] = [];
  for (const layer of shown) {
    const unchanged = unchangedLayer(ctx, plan, layer);
    if (!unchanged) break;
    unchangedLayers.push(unchanged);
  }
  return unchangedLayers;
}

/**
 * Returns a text that describes the canvas and its transform. A cached picture is only valid while this text stays
 * the same.
 */
export function targetOf(ctx: Ctx): string {
  const { a, b, c, d, e, f } = ctx.getTransform();
  const { width, height } = ctx.canvas;
  return [Renderer.purpose, width, height, ctx.imageSmoothingQuality, a, b, c, d, e, f].join();
}

/**
 * Returns the object under which the composition's pictures are cached: the layer that shows the composition, or the
 * composition itself.
 */
export const keyOf = ({ comp }: LayerSource): object => Renderer.compStack.at(-1)?.layer.rt ?? comp;

/**
 * Draws the lowest layers of a composition from one cached picture, up to the first layer that looks different than
 * in the last frame. Returns the number of layers drawn.
 */
export function drawLowestLayers(ctx: Ctx, plan: LayerSource, shown: readonly Layer[]): number {
  const { purpose, isPiece } = Renderer;
  // In these cases, draw no layers here (0), so that the caller draws all of them. A cached picture isn't worthwhile
  // for single pictures such as thumbnails ("whole"), or if only a part of the frame is redrawn (`isPiece`). A graphics
  // card is faster than the cache.
  if (purpose === "whole" || isPiece || hasCard()) return 0;
  const unchangedLayers = lowestUnchangedLayers(ctx, plan, shown);
  const target = targetOf(ctx);
  const looks = unchangedLayers.map(({ look }) => target + look);

  const key = keyOf(plan);
  const cached = lowestLayers.get(key) ?? {
    cachedPicture: null,
    looks: [],
    count: 0,
    unchangedFrames: 0,
  };
  const firstChanged = looks.findIndex((look, i) => look !== cached.looks[i]);
  const unchangedCount = firstChanged < 0 ? looks.length : firstChanged;
  cached.looks = looks;
  const isMore =
    unchangedCount > cached.count && (!cached.count || ++cached.unchangedFrames > MIN_UNCHANGED_FRAMES);
  if (unchangedCount < cached.count || isMore) {
    replacePicture(ctx, cached, unchangedLayers.slice(0, unchangedCount), (to) => {
      for (const layer of shown.slice(0, unchangedCount)) plan.drawOne(to, layer);
    });
  }
  lowestLayers.hold(key, cached);
  if (cached.cachedPicture) paste(ctx, cached.cachedPicture);
  return cached.count;
}
