import { App } from "../core/app";
import type { Box } from "../core/box";
import type { LayerSize } from "../core/records";
import { layerTypes } from "../core/registry";
import { Media } from "../engine/media/api";
import { Renderer } from "../engine/renderer/api";
import { decoded, staysDecoded } from "./decoded";
import { isLoaded, pictureAt } from "./images";
import { fillPicture, importedItem, mediaSize } from "./source";
import type { PaintedPart } from "./sparse-picture-worker";
import { knownPart, shownPart } from "./sparse-pictures";

declare module "../core/records" {
  interface LayerRuntime {
    /** Image element of an image layer. */
    img?: HTMLImageElement;
  }
}

/** Converts the box of a picture's painted part from pixels to layer coordinates; null if the picture is empty. */
function layerBoxOf({ box, width, height }: PaintedPart, { w, h }: LayerSize): Box | null {
  if (!box) return null;
  const [x, y] = [w / width, h / height];
  return { x0: box.x0 * x - w / 2, y0: box.y0 * y - h / 2, x1: box.x1 * x - w / 2, y1: box.y1 * y - h / 2 };
}

function drawPart(ctx: CanvasRenderingContext2D, part: PaintedPart, size: LayerSize): void {
  const box = layerBoxOf(part, size);
  if (!box || !part.picture) return;
  const { x0, y0, x1, y1 } = box;
  ctx.drawImage(part.picture, x0, y0, x1 - x0, y1 - y0);
}

layerTypes.add({
  id: "image",
  label: "Ảnh",
  icon: "image",
  color: "#5aa07a",
  mediaKind: "image",

  create: (layer, options) => fillPicture(layer, importedItem(options), 5),

  init(layer) {
    const item = Media.get(layer.data.mediaId);
    if (item?.url) layer.rt.img = pictureAt(item.url);
  },

  whenReady: (layer) => App.imgReady?.(layer.rt.img) ?? null,

  getSize: (layer) => mediaSize(layer, { w: 800, h: 600 }),

  picture({ rt: { img } }) {
    return img && isLoaded(img) ? img : null;
  },

  isStill: () => true,
  onShow(layer) {
    if (!shownPart(layer)) staysDecoded(Media.get(layer.data.mediaId)?.file);
  },

  painted(layer, t) {
    const part = App.layerType(layer)?.picture?.(layer, t) ? knownPart(layer) : undefined;
    return part && layerBoxOf(part, Renderer.layerSize(layer, t));
  },

  draw(ctx, layer, t, { w, h }) {
    const picture = App.layerType(layer)?.picture?.(layer, t);
    const part = picture && shownPart(layer);
    if (part) {
      drawPart(ctx, part, { w, h });
      return;
    }
    if (picture) {
      const shown = decoded(picture as HTMLImageElement, Media.get(layer.data.mediaId)?.file);
      if (shown) ctx.drawImage(shown, -w / 2, -h / 2, w, h);
      return;
    }
    if (!Media.get(layer.data.mediaId)?.missing) Renderer.reportMissing("part", layer);
    ctx.fillStyle = "#2a2a2a";
    ctx.fillRect(-w / 2, -h / 2, w, h);
  },
});
