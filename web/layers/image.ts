import { App } from "../core/app";
import { layerTypes } from "../core/registry";
import { Media } from "../engine/media/api";
import { decoded, staysDecoded } from "./decoded";
import { pictureAt } from "./images";
import { fillPicture, importedItem, mediaSize } from "./source";

declare module "../core/records" {
  interface LayerRuntime {
    /** The picture of an image layer. */
    img?: HTMLImageElement;
  }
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
    return img?.complete && img.naturalWidth ? img : null;
  },

  isStill: () => true,
  onShow: ({ data }) => staysDecoded(Media.get(data.mediaId)?.file),

  draw(ctx, layer, t, { w, h }) {
    const picture = App.layerType(layer)?.picture?.(layer, t);
    if (picture) {
      const shown = decoded(picture as HTMLImageElement, Media.get(layer.data.mediaId)?.file);
      if (shown) ctx.drawImage(shown, -w / 2, -h / 2, w, h);
      return;
    }
    ctx.fillStyle = "#2a2a2a";
    ctx.fillRect(-w / 2, -h / 2, w, h);
  },
});
