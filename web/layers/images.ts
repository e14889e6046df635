import { App } from "../core/app";
import type { Layer } from "../core/records";
import { Media } from "../engine/media/api";
import { failedAt } from "../engine/media/damage";
import { askFor, showNew } from "./on-show";

interface LoadedImage {
  url: string;
  img: HTMLImageElement;
}

declare module "../core/records" {
  interface LayerRuntime {
    /** The pictures of a layer that has several, by their media. */
    imgs?: Record<string, LoadedImage>;
  }
}

/** The medium's picture, which may still be loading; null when its file is missing. */
export function imageOf({ rt }: Layer, mediaId: string | undefined): HTMLImageElement | null {
  const url = Media.get(mediaId)?.url;
  if (!mediaId || !url) return null;
  const known = rt.imgs?.[mediaId];
  if (known?.url === url) return known.img;
  const img = pictureAt(url);
  rt.imgs = { ...rt.imgs, [mediaId]: { url, img } };
  return img;
}

/** An element with the picture at that address, which is still loading. */
export function pictureAt(url: string): HTMLImageElement {
  const img = new Image();
  img.onload = () => showNew(img);
  img.onerror = () => void failedAt(url);
  img.src = url;
  return img;
}

/** Whether a picture can be drawn. One that is still on its way is shown as soon as it has arrived. */
export function isLoaded(img: HTMLImageElement | null): img is HTMLImageElement {
  if (img?.complete === false) askFor(img);
  return Boolean(img?.complete && img.naturalWidth);
}

export const imageReady = (layer: Layer, mediaId: string | undefined): Promise<void> =>
  App.imgReady(imageOf(layer, mediaId));
