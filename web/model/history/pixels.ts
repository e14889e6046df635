import { App } from "../../core/app";
import { History, type HistoryApi, type HistoryEntry, type Rect } from "./api";

const bytesOf = (picture: HTMLCanvasElement): number => picture.width * picture.height * 4;

/** Steps that hold the changed rectangle of a drawing layer's bitmap. */
export const pixels = {
  pushPixel(
    layerId: string,
    rect: Rect,
    before: HTMLCanvasElement,
    after: HTMLCanvasElement,
    label = "Nét vẽ",
  ): HistoryEntry {
    return History.push({
      label,
      pixLayer: layerId,
      rect,
      _bytes: bytesOf(before) + bytesOf(after),
      undo: () => History._applyPixels(layerId, rect, before),
      redo: () => History._applyPixels(layerId, rect, after),
    });
  },

  /** The layer may stand in any composition: the step must act wherever the user is now. */
  _applyPixels(layerId: string, { x, y, w, h }: Rect, picture: HTMLCanvasElement): void {
    const ctx = App.findLayer(layerId)?.rt.canvas?.getContext("2d");
    if (!ctx) return;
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
