/*
 * Turns a picture into strokes without blocking the page. `trace` decodes the picture, draws it at
 * the size `searchSize` gives and hands the pixels to a worker, which the first search starts and
 * later ones share. Each order gets a number, and the answer is matched by that number to the
 * promise in `waiting`.
 */
import { util } from "../../../../core/util";
import type { Stroke, WhiteboardApi, WhiteboardTrace } from "../../whiteboard-api";
import { type SmallPicture, searchSize } from "./find-lines";
import type { TraceAnswer, TraceOrder } from "./worker";
import TraceWorker from "./worker?worker&inline";

type Picture = Parameters<WhiteboardApi["trace"]>[0];

let worker: Worker | null = null;
let orders = 0;
const waiting = new Map<number, { done(strokes: Stroke[]): void; failed(reason: Error): void }>();

function started(): Worker {
  const made = new TraceWorker();
  made.onmessage = ({ data }: MessageEvent<TraceAnswer>) => {
    waiting.get(data.id)?.done(data.strokes);
    waiting.delete(data.id);
  };
  // The error event names no order, so every waiting search fails. Clearing `worker` lets the next
  // search start a new one.
  made.onerror = ({ message }) => {
    for (const { failed } of waiting.values()) failed(new Error(message));
    waiting.clear();
    made.terminate();
    worker = null;
  };
  return made;
}

/**
 * Finds the lines of a picture in a worker. The search takes about a tenth of a second and would interrupt playback.
 */
function search(order: Omit<TraceOrder, "id">): Promise<Stroke[]> {
  worker ??= started();
  const id = ++orders;
  // The pixel buffer is transferred, not copied, so `order.rgba` can't be read here afterwards.
  worker.postMessage({ ...order, id }, [order.rgba.buffer]);
  return new Promise((done, failed) => waiting.set(id, { done, failed }));
}

function smallCopy(picture: Picture, detail: number, transparent: boolean): SmallPicture {
  const [fullW, fullH] =
    "naturalWidth" in picture
      ? [picture.naturalWidth, picture.naturalHeight]
      : [picture.width, picture.height];
  const { w, h } = searchSize(fullW, fullH, detail);
  const pen = new OffscreenCanvas(w, h).getContext("2d", { willReadFrequently: true })!;
  pen.imageSmoothingQuality = "high";
  // Without the white ground, transparent pixels would be read as black.
  if (!transparent) {
    pen.fillStyle = "#fff";
    pen.fillRect(0, 0, w, h);
  }
  pen.drawImage(picture, 0, 0, w, h);
  return { rgba: pen.getImageData(0, 0, w, h).data, w, h, fullW, fullH };
}

export const tracing = {
  async trace(picture, detail, transparent = false): Promise<WhiteboardTrace> {
    // Text that is no number counts as 0, and 250 becomes 100.
    const fineness = util.clamp(Number(detail) || 0, 0, 100);
    // Decode the picture in the background. Otherwise, the browser decodes it while drawing, which blocks the page.
    if ("decode" in picture) await picture.decode();
    const small = smallCopy(picture, fineness, transparent);
    const strokes = await search({ ...small, detail: fineness, transparent });
    return { w: small.fullW, h: small.fullH, strokes };
  },
} satisfies Partial<WhiteboardApi>;
