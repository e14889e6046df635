import { App } from "../../../core/app";
import { type Bitmap, penOf, safeBitmap } from "../../../core/bitmap";
import type { Layer } from "../../../core/records";
import { readBitmap } from "../../../core/resting";

/** Returns the layer's picture at the playhead without masks and effects, or null if it isn't ready. */
export function pictureOf(layer: Layer): CanvasImageSource | null {
  const { loading, video } = layer.rt;
  if (loading) return null;
  const picture = App.layerType(layer)?.picture?.(layer, App.state.time) ?? null;
  // While a video is seeking, it still shows its previous frame.
  return picture === video && video?.seeking ? null : picture;
}

/**
 * Pixels of the last photo on which a selection tool was used. They are reused for the next click. Only one photo is
 * kept, because it needs much memory.
 */
let photo: { picture: CanvasImageSource; pixels: Bitmap } | null = null;

/**
 * Returns the layer's picture as a bitmap with `w` × `h` pixels. For a drawing, this is the layer's own bitmap, which
 * must not be changed.
 */
export function pixelsOf(layer: Layer, { w, h }: { w: number; h: number }): Bitmap | null {
  const picture = pictureOf(layer);
  if (!picture) return null;
  if (layer.type === "drawing") return readBitmap(layer.rt)!;
  const { pixels: cachedPixels } = photo ?? {};
  if (
    layer.type === "image" &&
    photo?.picture === picture &&
    cachedPixels?.width === w &&
    cachedPixels.height === h
  ) {
    return cachedPixels;
  }
  const pixels = safeBitmap(w, h);
  const pen = penOf(pixels);
  pen.imageSmoothingQuality = "high";
  pen.drawImage(picture, 0, 0, w, h);
  if (layer.type === "image") photo = { picture, pixels };
  return pixels;
}

App.on("project:changed", ({ reset }) => {
  if (reset) photo = null;
});
