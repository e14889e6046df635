import { App } from "../../../core/app";

/** The picture of an image tip. Once asked for, it stays. */
export interface TipImage {
  picture: HTMLImageElement;
  /** Decoded. */
  ready: boolean;
  w: number;
  h: number;
  /** Its transparency gives the shape; otherwise its darkness does. */
  hasAlpha: boolean;
}

const LOOK_AT = 128;
const SOLID = 250;
const images = new Map<string, TipImage>();

function hasAlpha(picture: HTMLImageElement, w: number, h: number): boolean {
  const k = Math.min(1, LOOK_AT / Math.max(w, h));
  const [width, height] = [Math.max(1, Math.round(w * k)), Math.max(1, Math.round(h * k))];
  const ctx = new OffscreenCanvas(width, height).getContext("2d", { willReadFrequently: true })!;
  ctx.drawImage(picture, 0, 0, width, height);
  const { data } = ctx.getImageData(0, 0, width, height);
  for (let i = 3; i < data.length; i += 4) if (data[i]! < SOLID) return true;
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
