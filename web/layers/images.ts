import { App } from "../core/app";
import type { Layer, MediaItem } from "../core/records";
import { Media } from "../engine/media/api";
import { Renderer } from "../engine/renderer/api";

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

/** Pictures that wait for the layers which will show them, by their address. */
const atHand = new Map<string, HTMLImageElement>();

/** An element with the picture at that address; it may still be loading. */
export function pictureAt(url: string): HTMLImageElement {
  const known = atHand.get(url);
  if (known) return known;
  const img = new Image();
  img.onload = () => Renderer.request();
  img.src = url;
  return img;
}

/** Loads the pictures of media first: layers that `work` makes of them have theirs at once, and can be measured. */
export async function withPictures<T>(items: readonly MediaItem[], work: () => T): Promise<T> {
  const pictures = items.flatMap(({ url }) => (url ? [[url, pictureAt(url)] as const] : []));
  await Promise.all(pictures.map(([, picture]) => App.imgReady(picture)));
  for (const [url, picture] of pictures) atHand.set(url, picture);
  try {
    return work();
  } finally {
    for (const [url] of pictures) atHand.delete(url);
  }
}

export const isLoaded = (img: HTMLImageElement | null): img is HTMLImageElement =>
  Boolean(img?.complete && img.naturalWidth);

export const imageReady = (layer: Layer, mediaId: string | undefined): Promise<void> =>
  App.imgReady(imageOf(layer, mediaId));
