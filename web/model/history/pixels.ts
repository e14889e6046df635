/*
 * Makes undo steps that swap pixels in a layer's bitmap, and compresses their stored pixels while
 * the browser is idle. New patches join a queue that is worked off from the front. Bitmap writes
 * go through `changeBitmap`, which then requests a render and reports the changed box.
 */
import { App } from "../../core/app";
import type { Bitmap } from "../../core/bitmap";
import { penOf } from "../../core/bitmap";
import { boxAt } from "../../core/box";
import {
  History,
  type HistoryApi,
  type HistoryEntry,
  type KeptPixels,
  type PixelChange,
  type Rect,
} from "./api";
import { PixelPatch } from "./patch";

/**
 * Minimum idle time in milliseconds for compressing pixels. Shorter pauses are too short to do so without disturbing
 * the user.
 */
const MIN_IDLE_MS = 4;

const unpacked: PixelPatch[] = [];
let scheduled = false;

function packSome(pause: IdleDeadline): void {
  scheduled = false;
  // Each `pack` call compresses one band of up to 64 rows, so the remaining time is checked
  // between bands. A change 200 pixels high takes four calls.
  while (unpacked[0] && pause.timeRemaining() > MIN_IDLE_MS) if (!unpacked[0].pack()) unpacked.shift();
  if (unpacked.length) packSoon();
}

function packSoon(): void {
  if (scheduled || !globalThis.requestIdleCallback) return;
  scheduled = true;
  requestIdleCallback(packSome);
}

/** Changes the bitmap of a layer. The layer may be in any composition, not only the open one. */
function changeBitmap(layerId: string, rect: Rect, work: (canvas: Bitmap) => void): void {
  const canvas = App.findLayer(layerId)?.rt.canvas;
  // If the layer or its bitmap is gone, undo and redo do nothing.
  if (!canvas) return;
  work(canvas);
  App.Renderer.request();
  App.emit("layer:pixels", { id: layerId, box: boxAt(rect) });
}

/** Undo steps for the pixels of drawing layers. */
export const pixels = {
  pixelStep(
    layerId: string,
    rect: Rect,
    changes: readonly (PixelChange | KeptPixels)[],
    label = "Nét vẽ",
  ): HistoryEntry {
    const patch = new PixelPatch(changes);
    unpacked.push(patch);
    packSoon();
    return {
      label,
      pixLayer: layerId,
      rect,
      // A getter, because the size shrinks with packing: an uncompressed 100 × 100 change counts
      // 80,000 bytes, 8 per pixel for both pictures.
      get _bytes() {
        return patch.bytes;
      },
      pack: () => patch.pack(),
      undo: () => changeBitmap(layerId, rect, (canvas) => patch.play(canvas, false, rect)),
      redo: () => changeBitmap(layerId, rect, (canvas) => patch.play(canvas, true, rect)),
    };
  },

  pushPixel(layerId: string, rect: Rect, before: Bitmap, after: Bitmap, label?: string): HistoryEntry {
    return History.push(History.pixelStep(layerId, rect, [{ x: 0, y: 0, before, after }], label));
  },

  _applyPixels(layerId: string, rect: Rect, picture: Bitmap): void {
    const { x, y, w, h } = rect;
    changeBitmap(layerId, rect, (canvas) => {
      const ctx = penOf(canvas);
      ctx.save();
      ctx.setTransform(1, 0, 0, 1, 0, 0);
      ctx.globalAlpha = 1;
      ctx.globalCompositeOperation = "source-over";
      // Without clearing, old pixels would show through transparent parts of `picture`.
      ctx.clearRect(x, y, w, h);
      ctx.drawImage(picture, x, y);
      ctx.restore();
    });
  },
} satisfies Partial<HistoryApi>;
