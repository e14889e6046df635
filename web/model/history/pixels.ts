import { App } from "../../core/app";
import { type Bitmap, penOf } from "../../core/bitmap";
import { History, type HistoryApi, type HistoryEntry, type Rect } from "./api";

const bytesOf = (picture: Bitmap): number => picture.width * picture.height * 4;

/** Steps that hold the changed rectangle of a drawing layer's bitmap. */
export const pixels = {
  pixelStep(layerId: string, rect: Rect, before: Bitmap, after: Bitmap, label = "Nét vẽ"): HistoryEntry {
    return {
      label,
      pixLayer: layerId,
      rect,
      _bytes: bytesOf(before) + bytesOf(after),
      undo: () => History._applyPixels(layerId, rect, before),
      redo: () => History._applyPixels(layerId, rect, after),
    };
  },

  pushPixel(layerId: string, rect: Rect, before: Bitmap, after: Bitmap, label?: string): HistoryEntry {
    return History.push(History.pixelStep(layerId, rect, before, after, label));
  },

  /** The layer may stand in any composition: the step must act wherever the user is now. */
  _applyPixels(layerId: string, { x, y, w, h }: Rect, picture: Bitmap): void {
    const canvas = App.findLayer(layerId)?.rt.canvas;
    if (!canvas) return;
    const ctx = penOf(canvas);
    ctx.save();
    ctx.setTransform(1, 0, 0, 1, 0, 0);
    ctx.globalAlpha = 1;
    ctx.globalCompositeOperation = "source-over";
    ctx.clearRect(x, y, w, h);
    ctx.drawImage(picture, x, y);
    ctx.restore();
    App.Renderer.request();
    App.emit("layer:pixels", { id: layerId });
  },
} satisfies Partial<HistoryApi>;
