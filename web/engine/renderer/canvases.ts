import { canvasBytes, frameBegins, memoryHolders } from "../../core/memory";
import type { LayerSize } from "../../core/records";
import { hasCard } from "../gpu";
import { type CanvasOptions, Renderer, type RendererApi } from "./api";
import { frameOn } from "./frame-box";

type Ctx = CanvasRenderingContext2D;

interface Pooled extends Required<CanvasOptions> {
  ctx: Ctx;
  lent: boolean;
  /** When it was last lent. */
  at: number;
}

const pool: Pooled[] = [];
const lent: Pooled[] = [];
/** Drawings under way, one inside the other. */
let borrowers = 0;

/** Takes back all canvases but those lent first. */
function takeBack(count: number): void {
  for (const entry of lent.splice(count)) entry.lent = false;
}

/** A canvas that nobody has needed for so many milliseconds may take another size. */
const IDLE = 1000;
/** Canvases that may be larger grow in steps, so that a growing layer does not need a new size in every frame. */
const STEP = 256;

const stepped = (length: number) => Math.ceil(length / STEP) * STEP;

function created(options: Required<CanvasOptions>): Pooled {
  const ctx = document.createElement("canvas").getContext("2d", { willReadFrequently: options.read })!;
  ctx.canvas.width = ctx.canvas.height = 1;
  const entry = { ...options, ctx, lent: false, at: 0 };
  pool.push(entry);
  return entry;
}

function resized(entry: Pooled, width: number, height: number): Pooled {
  entry.ctx.canvas.width = width;
  entry.ctx.canvas.height = height;
  return entry;
}

function exact(free: Pooled[], width: number, height: number, read: boolean): Pooled {
  const own = free.filter((one) => !one.larger);
  const fits = own.find(({ ctx }) => ctx.canvas.width === width && ctx.canvas.height === height);
  if (fits) return fits;
  const now = performance.now();
  const idle = own.find(({ ctx, at }) => ctx.canvas.width === 1 || now - at > IDLE);
  return resized(idle ?? created({ read, larger: false }), width, height);
}

function roomy(free: Pooled[], width: number, height: number, read: boolean): Pooled {
  const area = ({ ctx: { canvas } }: Pooled) => canvas.width * canvas.height;
  const holds = free.filter(({ ctx: { canvas } }) => canvas.width >= width && canvas.height >= height);
  if (holds.length) return holds.reduce((best, one) => (area(one) < area(best) ? one : best));
  const entry = free.find((one) => one.larger) ?? created({ read, larger: true });
  const { canvas } = entry.ctx;
  return resized(entry, Math.max(canvas.width, stepped(width)), Math.max(canvas.height, stepped(height)));
}

let probe: Ctx | undefined;

/**
 * Browsers only note down what is drawn. A canvas that changes before its picture was needed is copied, and without a
 * graphics card that takes longer than the drawing: looking at the target lets it be drawn now.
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
 * The offscreen canvases of all drawing. A canvas has one borrower at a time, so drawings inside each other never
 * share one, and a frame like the one before finds every canvas it needs.
 */
export const canvases = {
  canvas(width: number, height: number, { read = false, larger = false }: CanvasOptions = {}): Ctx {
    // After the graphics process has ended, some come back later than others.
    const free = pool.filter((one) => !one.lent && one.read === read && !one.ctx.isContextLost());
    const entry = (larger ? roomy : exact)(free, Math.max(1, width), Math.max(1, height), read);
    // Outside of all drawing nobody else would take it back.
    if (!borrowers) queueMicrotask(() => takeBack(0));
    entry.lent = true;
    entry.at = performance.now();
    lent.push(entry);
    entry.ctx.reset();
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
    if (!borrowers) frameBegins();
    borrowers++;
    try {
      return work();
    } finally {
      borrowers--;
      if (target && lent.length > before) finishDrawing(target);
      takeBack(before);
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
      ? frameOn(target.canvas, [a, b, c, d, e, f], reach)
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
    for (const entry of pool) if (!entry.lent) resized(entry, 1, 1);
  },
} satisfies Partial<RendererApi>;
