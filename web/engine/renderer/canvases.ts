import { requireMemory } from "../../core/bitmap";
import { beginFrame, canvasBytes, memoryHolders } from "../../core/memory";
import type { LayerSize } from "../../core/records";
import { hasCard } from "../gpu";
import { type CanvasOptions, Renderer, type RendererApi } from "./api";
import { areaOnCanvas } from "./frame-box";
import { mustCheckMemory } from "./missing";

type Ctx = CanvasRenderingContext2D;

interface Pooled extends Required<CanvasOptions> {
  ctx: Ctx;
  isLent: boolean;
  /** Time at which the canvas was last used, in milliseconds (`performance.now()`). */
  lastUsed: number;
}

const pool: Pooled[] = [];
const lent: Pooled[] = [];
/**
 * All drawing happens inside calls of `Renderer.borrowing`, which can be nested. This is the number of calls that are
 * running now. 0 means that nothing is being drawn.
 */
let runningDrawings = 0;

/** Returns lent canvases to the pool, except for the first `count` in the list of lent ones. */
function returnToPool(count: number): void {
  for (const entry of lent.splice(count)) entry.isLent = false;
}

/** A canvas that was unused for this many milliseconds may be resized for another use. */
const IDLE_MS = 1000;
/**
 * Canvases that may be larger than requested grow in steps of this many pixels. Otherwise a growing layer would need
 * a new size with each frame.
 */
const SIZE_STEP = 256;

const stepped = (length: number) => Math.ceil(length / SIZE_STEP) * SIZE_STEP;

function createEntry(options: Required<CanvasOptions>): Pooled {
  const ctx = document.createElement("canvas").getContext("2d", { willReadFrequently: options.read })!;
  ctx.canvas.width = ctx.canvas.height = 1;
  const entry = { ...options, ctx, isLent: false, lastUsed: 0 };
  pool.push(entry);
  return entry;
}

function resized(entry: Pooled, width: number, height: number): Pooled {
  entry.ctx.canvas.width = width;
  entry.ctx.canvas.height = height;
  return entry;
}

function canvasOfSize(free: Pooled[], width: number, height: number, read: boolean): Pooled {
  const own = free.filter((one) => !one.larger);
  const fits = own.find(({ ctx }) => ctx.canvas.width === width && ctx.canvas.height === height);
  if (fits) return fits;
  const now = performance.now();
  const idle = own.find(({ ctx, lastUsed }) => ctx.canvas.width === 1 || now - lastUsed > IDLE_MS);
  return resized(idle ?? createEntry({ read, larger: false }), width, height);
}

function canvasAtLeast(free: Pooled[], width: number, height: number, read: boolean): Pooled {
  const area = ({ ctx: { canvas } }: Pooled) => canvas.width * canvas.height;
  const largeEnough = free.filter(({ ctx: { canvas } }) => canvas.width >= width && canvas.height >= height);
  if (largeEnough.length) return largeEnough.reduce((best, one) => (area(one) < area(best) ? one : best));
  const entry = free.find((one) => one.larger) ?? createEntry({ read, larger: true });
  const { canvas } = entry.ctx;
  return resized(entry, Math.max(canvas.width, stepped(width)), Math.max(canvas.height, stepped(height)));
}

let probe: Ctx | undefined;

/**
 * Makes the browser finish all drawing on a canvas, by drawing the canvas onto another one.
 *
 * Browsers draw with a delay. If a picture changes before the browser has drawn it onto this canvas, the browser must
 * first copy the old picture. Without a graphics card, this copy takes longer than the drawing itself.
 */
function finishDrawing({ canvas }: Ctx): void {
  if (!canvas.width || !canvas.height || hasCard()) return;
  probe ??= document.createElement("canvas").getContext("2d")!;
  probe.drawImage(canvas, 0, 0);
  probe.reset();
}

memoryHolders.add({
  id: "renderer",
  kind: "buffers",
  bytes: () => Renderer.memory(),
  free: () => Renderer.release(),
});

/**
 * The pool of offscreen canvases. Each canvas has only one user at a time, so nested drawings never share one. The
 * next frames reuse the canvases.
 */
export const canvases = {
  canvas(width: number, height: number, { read = false, larger = false }: CanvasOptions = {}): Ctx {
    // Skip canvases that don't work: after the browser's graphics process has restarted, some recover later than
    // others.
    const free = pool.filter((one) => !one.isLent && one.read === read && !one.ctx.isContextLost());
    const entry = (larger ? canvasAtLeast : canvasOfSize)(
      free,
      Math.max(1, width),
      Math.max(1, height),
      read,
    );
    // Drawings usually run inside a call of `borrowing`, which returns their canvases to the pool at its end. If no
    // such call is running, the canvas goes back to the pool as soon as the current script has ended.
    if (!runningDrawings) queueMicrotask(() => returnToPool(0));
    entry.isLent = true;
    entry.lastUsed = performance.now();
    lent.push(entry);
    entry.ctx.reset();
    if (mustCheckMemory()) requireMemory(entry.ctx);
    return entry.ctx;
  },

  canvasLike(target: Ctx, options?: CanvasOptions): Ctx {
    const ctx = Renderer.canvas(target.canvas.width, target.canvas.height, options);
    ctx.setTransform(target.getTransform());
    ctx.imageSmoothingQuality = target.imageSmoothingQuality;
    return ctx;
  },

  borrowing<T>(work: () => T, target?: Ctx): T {
    const before = lent.length;
    if (!runningDrawings) beginFrame();
    runningDrawings++;
    try {
      return work();
    } finally {
      runningDrawings--;
      if (target && lent.length > before) finishDrawing(target);
      returnToPool(before);
    }
  },

  asOne(target: Ctx, draw: (ctx: Ctx) => void, reach?: LayerSize, isApart = target.globalAlpha < 1): void {
    if (!isApart) {
      draw(target);
      return;
    }
    const { width, height } = target.canvas;
    const { a, b, c, d, e, f } = target.getTransform();
    const box = reach
      ? areaOnCanvas(target.canvas, [a, b, c, d, e, f], reach)
      : { left: 0, top: 0, width, height };
    if (!box) return;
    const whole = Renderer.canvas(box.width, box.height, { larger: true });
    whole.setTransform(a, b, c, d, e - box.left, f - box.top);
    whole.imageSmoothingQuality = target.imageSmoothingQuality;
    draw(whole);
    target.save();
    target.setTransform(1, 0, 0, 1, 0, 0);
    target.drawImage(whole.canvas, 0, 0, box.width, box.height, box.left, box.top, box.width, box.height);
    target.restore();
  },

  paste(target: Ctx, source: Ctx, x = 0, y = 0): void {
    target.save();
    target.setTransform(1, 0, 0, 1, 0, 0);
    target.drawImage(source.canvas, x, y);
    target.restore();
  },

  memory(): number {
    return pool.reduce((sum, { ctx }) => sum + canvasBytes(ctx.canvas), 0);
  },

  release(): void {
    for (const entry of pool) if (!entry.isLent) resized(entry, 1, 1);
  },
} satisfies Partial<RendererApi>;
