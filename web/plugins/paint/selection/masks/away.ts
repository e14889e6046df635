import { App } from "../../../../core/app";
import type { Layer } from "../../../../core/records";
import type { PixelSelection } from "../../selection-api";
import { pictureOf, pixelsOf } from "../source";
import { type Refinement, type WandOrder, wandMask } from "./wand";
import type { MaskOrder } from "./worker";
import MaskWorker from "./worker?worker&inline";

interface Size {
  w: number;
  h: number;
}

/** Looking through so many pixels would hold the page for longer than a frame. */
export const isLarge = ({ w, h }: Size): boolean => w * h > 600_000;

let worker: Worker | null = null;
let last: Promise<unknown> = Promise.resolve();

/** One after the other: each click stands on what the one before has selected. */
function inTurn<T>(work: () => Promise<T>): Promise<T> {
  const done = last.then(work);
  last = done.catch(() => {});
  return done;
}

const ask = (order: MaskOrder, hand: Transferable): Promise<Uint8Array> =>
  new Promise((resolve, reject) => {
    worker ??= new MaskWorker();
    worker.onmessage = ({ data }: MessageEvent<Uint8Array>) => resolve(data);
    worker.onerror = ({ message }) => reject(new Error(message));
    worker.postMessage(order, [hand]);
  });

/** Null when the picture has gone meanwhile. */
export const wandOn = (layer: Layer, size: Size, order: WandOrder): Promise<Uint8Array | null> =>
  inTurn(async () => {
    const { w, h } = size;
    if (isLarge(size)) {
      const shown = pictureOf(layer);
      // From the file of a photo: from its element, the page itself would decode it.
      const file = layer.type === "image" ? App.Media.get(layer.data.mediaId)?.file : undefined;
      // Drawings made of lines may have no size of their own.
      const other = () => createImageBitmap(pixelsOf(layer, size)!);
      const picture = shown && (await createImageBitmap(file ?? (shown as ImageBitmapSource)).catch(other));
      return picture && ask({ picture, w, h, ...order }, picture);
    }
    const pixels = pixelsOf(layer, size);
    return pixels && wandMask(pixels.getContext("2d")!.getImageData(0, 0, w, h), order);
  });

export const refineAway = ({ mask, w, h }: PixelSelection, options: Refinement): Promise<Uint8Array> =>
  inTurn(() => {
    const copy = mask.slice();
    return ask({ mask: copy, w, h, ...options }, copy.buffer);
  });
