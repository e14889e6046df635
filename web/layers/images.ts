import { App } from "../core/app";
import { noteStep } from "../core/movement";
import type { Layer } from "../core/records";
import { Media } from "../engine/media/api";
import { failedAt } from "../engine/media/damage";
import { noteNeeded, redrawIfNeeded } from "./on-show";

interface LoadedImage {
  url: string;
  img: HTMLImageElement;
}

declare module "../core/records" {
  interface LayerRuntime {
    /** Image elements of a layer with several pictures, by media id. */
    imgs?: Record<string, LoadedImage>;
  }
}

/** Returns the medium's image element, which may still be loading; null if the file is missing. */
export function imageOf({ rt }: Layer, mediaId: string | undefined): HTMLImageElement | null {
  const url = Media.get(mediaId)?.url;
  if (!mediaId || !url) return null;
  const known = rt.imgs?.[mediaId];
  if (known?.url === url) return known.img;
  const img = pictureAt(url);
  rt.imgs = { ...rt.imgs, [mediaId]: { url, img } };
  return img;
}

/** Creates an image element that loads the picture at this address. */
export function pictureAt(url: string): HTMLImageElement {
  const img = new Image();
  img.onload = () => {
    noteStep();
    redrawIfNeeded(img);
  };
  img.onerror = () => void failedAt(url);
  img.src = url;
  return img;
}

/** Whether a picture can be drawn. If it is still loading, a new frame is drawn when it has arrived. */
export function isLoaded(img: HTMLImageElement | null): img is HTMLImageElement {
  if (img?.complete === false) noteNeeded(img);
  return Boolean(img?.complete && img.naturalWidth);
}

export const imageReady = (layer: Layer, mediaId: string | undefined): Promise<void> =>
  App.imgReady(imageOf(layer, mediaId));
