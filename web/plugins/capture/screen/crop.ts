import type { CaptureRegion } from "../../../../main/bridge-types";
import { type FrameSource, type RecordApi, Recorder } from "../screen-api";
import { cropRect, fitBox } from "./geometry";

/** All properties in which videos, frames and canvases store their size. The first one that isn't 0 is used. */
interface Sized {
  videoWidth?: number;
  videoHeight?: number;
  displayWidth?: number;
  displayHeight?: number;
  codedWidth?: number;
  codedHeight?: number;
  visibleRect?: { width: number; height: number } | null;
  width?: number;
  height?: number;
}

const context = (canvas: HTMLCanvasElement) => canvas.getContext("2d", { alpha: false });

/** Functions that copy the captured region of a picture onto a canvas. */
export const cropping = {
  cropRect,

  sourceSize(source) {
    const one = (source ?? {}) as Sized;
    return {
      w: one.videoWidth || one.displayWidth || one.codedWidth || one.visibleRect?.width || one.width || 0,
      h:
        one.videoHeight || one.displayHeight || one.codedHeight || one.visibleRect?.height || one.height || 0,
    };
  },

  cropCanvas(source, region, given, even = false) {
    const size = Recorder.sourceSize(source);
    const { x, y, w, h } = cropRect(size.w, size.h, region, even);
    const canvas = given ?? document.createElement("canvas");
    // Set the size only if it has changed. Setting it clears the canvas, and a recording of the canvas would stall.
    if (canvas.width !== w) canvas.width = w;
    if (canvas.height !== h) canvas.height = h;
    context(canvas)?.drawImage(source, x, y, w, h, 0, 0, w, h);
    return canvas;
  },

  async canvasToPng(canvas) {
    const blob = await new Promise<Blob | null>((done) => canvas.toBlob(done, "image/png"));
    if (!blob) throw new Error("toBlob PNG thất bại");
    return blob;
  },
} satisfies Partial<RecordApi>;

/**
 * Draws the captured region into a canvas that is being recorded. The canvas keeps its size even if the captured
 * window changes, because encoders can't change their size. The picture is scaled to fit.
 */
export function drawInto(canvas: HTMLCanvasElement, source: FrameSource, region: CaptureRegion | null): void {
  const size = Recorder.sourceSize(source);
  if (!size.w || !size.h) return;
  const { x, y, w, h } = cropRect(size.w, size.h, region, true);
  const ctx = context(canvas);
  const { width, height } = canvas;
  if (w === width && h === height) {
    ctx?.drawImage(source, x, y, w, h, 0, 0, w, h);
    return;
  }
  const box = fitBox(new DOMRect(0, 0, width, height), { width: w, height: h });
  ctx?.clearRect(0, 0, width, height);
  ctx?.drawImage(source, x, y, w, h, box.x, box.y, box.w, box.h);
}
