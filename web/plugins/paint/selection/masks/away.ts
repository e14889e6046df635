import { App } from "../../../../core/app";
import type { Layer } from "../../../../core/records";
import { takingTurns } from "../../../../core/turns";
import { Media } from "../../../../engine/media/api";
import type { PixelSelection } from "../../selection-api";
import { pictureOf, pixelsOf } from "../source";
import { type Refinement, type WandTask, wandMask } from "./wand";
import type { MaskTask } from "./worker";
import MaskWorker from "./worker?worker&inline";

interface Size {
  w: number;
  h: number;
}

/** Whether a picture is so large that selecting pixels on it would block the page for longer than a frame. */
export const isLarge = ({ w, h }: Size): boolean => w * h > 600_000;

let worker: Worker | null = null;

/**
 * Runs the worker's tasks one after another, because each task may continue the selection that the previous one made.
 */
const runInOrder = takingTurns();

const runInWorker = (task: MaskTask, transfer: Transferable[] = []): Promise<Uint8Array> =>
  new Promise((resolve, reject) => {
    worker ??= new MaskWorker();
    worker.onmessage = ({ data }: MessageEvent<Uint8Array>) => resolve(data);
    worker.onerror = (event) => {
      event.preventDefault();
      reject(new Error(event.message));
    };
    worker.postMessage(task, transfer);
  });

/** The file of the photo that the worker has already decoded. */
let decodedFile: Blob | null = null;

App.on("project:changed", ({ reset }) => {
  if (!reset || !worker) return;
  void runInOrder(async () => {
    worker?.terminate();
    worker = decodedFile = null;
  });
});

async function wandInWorker(layer: Layer, size: Size, task: WandTask): Promise<Uint8Array | null> {
  const shown = pictureOf(layer);
  const file = layer.type === "image" && Media.get(layer.data.mediaId)?.file;
  if (shown && file) {
    // Let the worker decode the photo. Decoding it here would block the page. If the worker has already decoded this
    // photo for the previous click, send null instead of the file.
    const picture = file === decodedFile ? null : file;
    decodedFile = file;
    try {
      return await runInWorker({ picture, ...size, ...task });
    } catch {
      // The worker couldn't decode the file, which always happens with vector pictures. Forget the file. The code
      // below decodes the picture in the page and sends its pixels to the worker.
      decodedFile = null;
    }
  }
  const picture = shown && (await createImageBitmap(file ? pixelsOf(layer, size)! : (shown as ImageBitmap)));
  return picture && runInWorker({ picture, ...size, ...task }, [picture]);
}

/** Selects pixels of the layer with the magic wand. Returns null if the layer's picture is no longer available. */
export const wandOn = (layer: Layer, size: Size, task: WandTask): Promise<Uint8Array | null> =>
  runInOrder(async () => {
    const { w, h } = size;
    if (isLarge(size)) return wandInWorker(layer, size, task);
    const pen = pixelsOf(layer, size)?.getContext("2d");
    return pen ? wandMask((y, count) => pen.getImageData(0, y, w, count).data, w, h, task) : null;
  });

export const refineInWorker = ({ mask, w, h }: PixelSelection, options: Refinement): Promise<Uint8Array> =>
  runInOrder(() => {
    const copy = mask.slice();
    return runInWorker({ mask: copy, w, h, ...options }, [copy.buffer]);
  });
