import { App } from "../../../core/app";
import { type Bitmap, newBitmap, penOf } from "../../../core/bitmap";
import type { Layer } from "../../../core/records";

/** What the layer shows at the playhead, untouched by masks and effects; null while it is not there yet. */
export function pictureOf(layer: Layer): CanvasImageSource | null {
  const { loading, video } = layer.rt;
  if (loading) return null;
  const picture = App.layerType(layer)?.picture?.(layer, App.state.time) ?? null;
  // Until a film has found the frame it goes on showing the last one.
  return picture === video && video?.seeking ? null : picture;
}

/** A photo does not change: its pixels are kept for the next click. One at a time, as they take much memory. */
let photo: { picture: CanvasImageSource; pixels: Bitmap } | null = null;

/** The layer's picture as pixels, `w` × `h` of them. A drawing gives its own bitmap: don't paint on it. */
export function pixelsOf(layer: Layer, { w, h }: { w: number; h: number }): Bitmap | null {
  const picture = pictureOf(layer);
  if (!picture) return null;
  if (layer.type === "drawing") return layer.rt.canvas!;
  const { pixels: kept } = photo ?? {};
  if (layer.type === "image" && photo?.picture === picture && kept?.width === w && kept.height === h) {
    return kept;
  }
  const pixels = newBitmap(w, h);
  const pen = penOf(pixels);
  pen.imageSmoothingQuality = "high";
  pen.drawImage(picture, 0, 0, w, h);
  if (layer.type === "image") photo = { picture, pixels };
  return pixels;
}

App.on("project:changed", ({ reset }) => {
  if (reset) photo = null;
});
