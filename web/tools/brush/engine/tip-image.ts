import { App } from "../../../core/app";

/** The picture of a brush tip that is given as an image. The picture stays in memory after the first use. */
export interface TipImage {
  picture: HTMLImageElement;
  /** Whether the picture is decoded. */
  ready: boolean;
  w: number;
  h: number;
  /**
   * Whether the brush tip's picture has transparent parts. If so, the opaque parts of the picture paint. Otherwise
   * the dark parts paint.
   */
  hasAlpha: boolean;
}

const ANALYSED_SIDE_PX = 128;
const MIN_OPAQUE_ALPHA = 250;
const images = new Map<string, TipImage>();

function hasAlpha(picture: HTMLImageElement, w: number, h: number): boolean {
  const k = Math.min(1, ANALYSED_SIDE_PX / Math.max(w, h));
  const [width, height] = [Math.max(1, Math.round(w * k)), Math.max(1, Math.round(h * k))];
  const ctx = new OffscreenCanvas(width, height).getContext("2d", { willReadFrequently: true })!;
  ctx.drawImage(picture, 0, 0, width, height);
  const { data } = ctx.getImageData(0, 0, width, height);
  for (let i = 3; i < data.length; i += 4) if (data[i]! < MIN_OPAQUE_ALPHA) return true;
  return false;
}

export function tipImage(data: string): TipImage {
  const known = images.get(data);
  if (known) return known;
  const picture = new Image();
  const entry: TipImage = { picture, ready: false, w: 0, h: 0, hasAlpha: false };
  images.set(data, entry);
  picture.onload = () => {
    const { naturalWidth: w, naturalHeight: h } = picture;
    Object.assign(entry, { w, h, hasAlpha: hasAlpha(picture, w, h), ready: true });
    App.emit("brush:tipready", { data });
  };
  picture.src = data;
  return entry;
}

export const tipReady = (data: string): boolean => Boolean(images.get(data)?.ready);
