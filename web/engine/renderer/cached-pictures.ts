import { type CacheDef, canvasBytes, MemoryCache, type Missing, makeRoom } from "../../core/memory";
import { Spares } from "../../core/spares";
import type { Box } from "../mesh/mesh";
import { Renderer } from "./api";

type Ctx = CanvasRenderingContext2D;

/**
 * A cached picture of one or more layers. `box`: its position on the canvas. `missing`: how much of it couldn't be
 * drawn, because media were still loading.
 */
export interface CachedPicture {
  picture: Ctx;
  box: Box;
  missing: Missing;
}

/**
 * Canvases of cached pictures are rounded up to multiples of this many pixels, so that they can be reused for
 * pictures of other sizes.
 */
const SIZE_STEP = 256;

/**
 * Canvases to be reused, because allocating one takes longer than drawing a few layers. They must be page canvases
 * like that of the viewer: on offscreen canvases, browsers draw jagged edges where compositions are cut off.
 */
const spares = new Spares("pictures", (width, height) =>
  Object.assign(document.createElement("canvas"), { width, height }),
);
const canvasOf = ({ picture }: CachedPicture) => picture.canvas;

/**
 * Returns the side length of the canvas for a cached picture. `targetSide`: side length of the canvas on which the
 * picture will be drawn.
 */
const canvasSideFor = (length: number, targetSide: number): number => {
  const stepped = Math.ceil(length / SIZE_STEP) * SIZE_STEP;
  return length > targetSide ? stepped : Math.min(targetSide, stepped);
};

/** Returns the canvases of cached pictures to the pool, except for those that pictures in `used` still need. */
export function giveBack(pictures: readonly CachedPicture[], used: readonly CachedPicture[] = []): void {
  const inUse = new Set(used.map(canvasOf));
  for (const canvas of new Set(pictures.map(canvasOf))) if (!inUse.has(canvas)) spares.giveBack(canvas);
}

/**
 * Cache of what was drawn for each composition. `picturesOf` returns the cached pictures in an entry, so that their
 * memory can be counted and freed.
 */
export class PictureCache<Drawn> extends MemoryCache<object, Drawn> {
  constructor(
    readonly picturesOf: (drawn: Drawn) => readonly CachedPicture[],
    def: Pick<CacheDef<object, Drawn>, "id" | "until">,
  ) {
    const bytes = (drawn: Drawn) =>
      [...new Set(picturesOf(drawn).map(canvasOf))].reduce((sum, canvas) => sum + canvasBytes(canvas), 0);
    super({ ...def, kind: "buffers", bytes, free: (drawn) => giveBack(picturesOf(drawn)) });
  }

  /**
   * Stores what was drawn for a composition, in place of an older entry. Calls `keep`, and tells it whether the
   * pictures are complete. Incomplete pictures are marked with "detail": the viewer may show them, but exports may not
   * use them.
   */
  hold(key: object, drawn: Drawn): void {
    const isRough = this.picturesOf(drawn).some(({ missing }) => missing !== "nothing");
    this.keep(key, drawn, isRough ? "detail" : "nothing");
  }
}

/**
 * Draws an area of the canvas into a cached picture. Returns null if there isn't enough memory or a part couldn't be
 * drawn.
 */
export function drawCached(ctx: Ctx, box: Box, draw: (to: Ctx) => void): CachedPicture | null {
  const { width, height } = ctx.canvas;
  const size = { width: canvasSideFor(box.width, width), height: canvasSideFor(box.height, height) };
  if (!makeRoom(canvasBytes(size))) return null;
  const canvas = spares.lend(size.width, size.height);
  const picture = canvas.getContext("2d")!;
  const { a, b, c, d, e, f } = ctx.getTransform();
  picture.setTransform(a, b, c, d, e - box.left, f - box.top);
  picture.imageSmoothingQuality = ctx.imageSmoothingQuality;
  const missing = Renderer.missingAfter(() => Renderer.borrowing(() => draw(picture), picture));
  if (Renderer.isGoodEnough(missing)) return { picture, box, missing };
  spares.giveBack(canvas);
  return null;
}

/** Draws a cached picture at its position, shifted by `dx` and `dy`. */
export function paste(to: Ctx, { picture, box, missing }: CachedPicture, dx = 0, dy = 0): void {
  Renderer.reportMissing(missing);
  const { left, top, width, height } = box;
  to.save();
  to.setTransform(1, 0, 0, 1, 0, 0);
  // Without smoothing, browsers copy the pixels quickly.
  to.imageSmoothingEnabled = false;
  to.drawImage(picture.canvas, 0, 0, width, height, left + dx, top + dy, width, height);
  to.restore();
}
