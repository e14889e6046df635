import { App } from "../../core/app";
import { type Bitmap, penOf, safeBitmap } from "../../core/bitmap";
import type { Layer } from "../../core/records";
import { Renderer } from "../../engine/renderer/api";
import { refs } from "../../model/refs";
import { imageOf, isLoaded } from "../images";
import type { DrawingData } from "./api";

/**
 * Whether the drawing was made from a photo. The project keeps the photo, so that all paint on it can be removed later.
 */
export const hasPhoto = ({ data }: Layer): boolean => Boolean((data as DrawingData).fromMedia);

const photoOf = (layer: Layer) => imageOf(layer, (layer.data as DrawingData).fromMedia);

export const photoReady = (layer: Layer): Promise<void> => App.imgReady(photoOf(layer));

/**
 * Returns a new bitmap that contains only the photo from which the drawing was made, without anything that was painted
 * on it since. Returns null if the photo is missing or still loading.
 */
export function barePhoto(layer: Layer): Bitmap | null {
  const photo = photoOf(layer);
  const place = (layer.data as DrawingData).imgRect;
  if (!isLoaded(photo) || !place) return null;
  const { w, h } = Renderer.layerSize(layer);
  const bitmap = safeBitmap(w, h);
  const pen = penOf(bitmap);
  pen.imageSmoothingQuality = "high";
  pen.drawImage(photo, ...place);
  return bitmap;
}

refs.add({
  id: "drawn-photo",
  aside: true,
  visit({ data }, ref) {
    const drawing = data as DrawingData;
    if (drawing.fromMedia) drawing.fromMedia = ref("media", drawing.fromMedia) ?? undefined;
  },
});
