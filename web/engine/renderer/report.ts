import type { Layer } from "../../core/records";
import { Renderer } from "./api";

const reported = new Set<string>();

/** Logs a failure once for each key: a broken layer must not flood the log at the frame rate. */
export function reportOnce(key: string, what: string, error: unknown): void {
  if (reported.has(key)) return;
  reported.add(key);
  console.error(`[Renderer] ${what}`, error);
}

const MARK = "rgba(1, 2, 3, 0)";
const MAX_SAVED = 200;

/**
 * Runs the drawing of a layer; a failing one is logged and the frame goes on without it. Drawing may fail
 * between its own save and restore, and a canvas can't tell how many states it holds: an invisible shadow
 * colour marks ours, so that the layers after it find the transform and the clip they need.
 */
export function guarded(ctx: CanvasRenderingContext2D, layer: Layer, work: () => void): void {
  const shadow = ctx.shadowColor;
  ctx.shadowColor = MARK;
  ctx.save();
  ctx.shadowColor = shadow;
  try {
    Renderer.borrowing(work, ctx);
  } catch (error) {
    reportOnce(`layer:${layer.id}`, `Lỗi khi vẽ lớp "${layer.name}":`, error);
  }
  for (let i = 0; i < MAX_SAVED && ctx.shadowColor !== MARK; i++) ctx.restore();
  ctx.shadowColor = shadow;
}
