import { App } from "../core/app";
import { importedItem } from "./source";

declare module "../core/records" {
  interface LayerRuntime {
    /** The picture of an image layer. */
    img?: HTMLImageElement;
  }
}

/** The share of its own size at which a picture just fits inside the open composition, in percent. */
function fittingScale(w: number, h: number): number {
  const { comp } = App.project;
  return 100 * Math.min(comp.width / (w || comp.width), comp.height / (h || comp.height));
}

App.registerLayerType({
  id: "image",
  label: "Ảnh",
  icon: "image",
  color: "#5aa07a",
  mediaKind: "image",

  create(layer, options) {
    const item = importedItem(options);
    const scale = fittingScale(item.width, item.height);
    layer.name = item.name;
    layer.data = { mediaId: item.id };
    layer.dur = 5;
    layer.scale = [scale, scale];
  },

  init(layer) {
    const item = App.Media.get(layer.data.mediaId);
    if (!item?.url) return;
    const img = new Image();
    img.onload = () => App.Renderer.request();
    img.src = item.url;
    layer.rt.img = img;
  },

  whenReady: (layer) => App.imgReady?.(layer.rt.img) ?? null,

  getSize(layer) {
    const item = App.Media.get(layer.data.mediaId);
    return item?.width && item.height ? { w: item.width, h: item.height } : { w: 800, h: 600 };
  },

  picture({ rt: { img } }) {
    return img?.complete && img.naturalWidth ? img : null;
  },

  draw(ctx, layer, t, { w, h }) {
    const picture = App.layerType(layer)?.picture?.(layer, t);
    if (picture) {
      ctx.drawImage(picture, -w / 2, -h / 2, w, h);
      return;
    }
    ctx.fillStyle = "#2a2a2a";
    ctx.fillRect(-w / 2, -h / 2, w, h);
  },
});
