import { IncompletePicture } from "../../core/bitmap";
import type { Layer } from "../../core/records";
import { Renderer } from "./api";
import { isForViewer } from "./missing";

const reported = new Set<string>();

/** Logs an error only once for each key. A broken layer would otherwise fill the log with each frame. */
export function reportOnce(key: string, what: string, error: unknown): void {
  if (reported.has(key)) return;
  reported.add(key);
  console.error(`[Renderer] ${what}`, error);
}

/**
 * Reports that a picture lacks a layer because of an error, so that the picture is drawn again. In the viewer, only a
 * lack of memory is reported, which may be temporary. Otherwise, a broken layer would be drawn again and again.
 */
export function reportFailure(layer: Layer, error: unknown): void {
  if (!isForViewer() || error instanceof IncompletePicture) Renderer.reportMissing("part", layer, error);
}

const MARKING_COLOR = "rgba(1, 2, 3, 0)";
const MAX_SAVED = 200;

/**
 * Runs the drawing of a layer. If it fails, the error is logged and the frame continues without the layer.
 *
 * Failed code may leave extra states on the context's stack of saved states. An invisible shadow colour marks the
 * state saved here, so that it can be found and restored.
 */
export function guarded(ctx: CanvasRenderingContext2D, layer: Layer, work: () => void): void {
  const shadow = ctx.shadowColor;
  ctx.shadowColor = MARKING_COLOR;
  ctx.save();
  ctx.shadowColor = shadow;
  try {
    Renderer.borrowing(work, ctx);
  } catch (error) {
    reportOnce(`layer:${layer.id}`, `Lỗi khi vẽ lớp "${layer.name}":`, error);
    reportFailure(layer, error);
  }
  for (let i = 0; i < MAX_SAVED && ctx.shadowColor !== MARKING_COLOR; i++) ctx.restore();
  ctx.shadowColor = shadow;
}
