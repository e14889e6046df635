import type { FrameSource, Turn } from "./api";
import { copyPixels, giveBack } from "./copying";

interface Sheet {
  canvas: HTMLCanvasElement;
  ctx: CanvasRenderingContext2D;
}

/** Other frames lie on the graphics card, are transparent, or have colours that only the compositor can show. */
const plain = ({ format, colorSpace }: VideoFrame): boolean =>
  (format === "I420" || format === "NV12") && !["pq", "hlg"].includes(colorSpace.transfer ?? "");

/** The sheet from last time when it has that size. */
function sheet(old: Sheet | undefined, width: number, height: number, opaque: boolean): Sheet {
  if (old?.canvas.width === width && old.canvas.height === height) return old;
  const canvas = document.createElement("canvas");
  Object.assign(canvas, { width, height });
  const ctx = canvas.getContext("2d", { alpha: !opaque, willReadFrequently: opaque })!;
  return { canvas, ctx };
}

function turned(
  frame: VideoFrame,
  copy: Sheet | undefined,
  upright: Sheet | undefined,
  { rotation, flip }: Turn,
): Sheet {
  // What has been read ahead outlasts its frame.
  const { width, height } = copy?.canvas ?? frame.visibleRect!;
  const lying = rotation % 180 !== 0;
  const paper = sheet(upright, lying ? height : width, lying ? width : height, copy !== undefined);
  const { canvas, ctx } = paper;
  const [cos, sin] = [
    Math.round(Math.cos((rotation * Math.PI) / 180)),
    Math.round(Math.sin((rotation * Math.PI) / 180)),
  ];
  const side = flip ? -1 : 1;
  ctx.setTransform(1, 0, 0, 1, 0, 0);
  if (!copy) ctx.clearRect(0, 0, canvas.width, canvas.height);
  ctx.setTransform(side * cos, sin, -side * sin, cos, canvas.width / 2, canvas.height / 2);
  // Each pixel keeps its colour, and drawing is twice as fast.
  ctx.imageSmoothingEnabled = false;
  ctx.drawImage(copy?.canvas ?? frame, -width / 2, -height / 2, width, height);
  return paper;
}

interface Pixels {
  data: ArrayBuffer;
  width: number;
  height: number;
}

/** A picture of the film, and where its source stood with it. */
interface Reading {
  time: number;
  result: Promise<{ frame: VideoFrame | null; position: number | undefined; copy: Promise<Pixels | null> }>;
}

/** Whoever asks for other pictures than those read ahead makes the source go back each time. */
const MOST_MISLED = 3;
/** Rounding, in seconds. */
const SAME = 0.000001;

async function pixelsOf(frame: VideoFrame): Promise<Pixels | null> {
  const { width, height } = frame.visibleRect!;
  const data = await copyPixels(frame.clone());
  return data && { data, width, height };
}

/**
 * Gives the pictures of one source in the form that is drawn fastest. Frames in main memory, drawn as they are, would each
 * be converted into new memory, which takes several times as long as encoding it. So workers copy them, some pictures
 * ahead of the one that is drawn.
 */
class Reader {
  /** Where the source stood with the picture given last. */
  position: number | undefined;
  #turn: Promise<unknown> = Promise.resolve();
  #coming: Reading[] = [];
  /** The source lends its frames until it moves on: only copied ones can be read ahead. */
  #copies = false;
  #misled = 0;
  #latest: { frame: VideoFrame; copy: Promise<Pixels | null> } | undefined;
  #shown: Pixels | VideoFrame | undefined;
  #copy: Sheet | undefined;
  #upright: Sheet | undefined;

  constructor(private readonly source: FrameSource) {}

  async at(time: number, next: readonly number[]): Promise<VideoFrame | HTMLCanvasElement | null> {
    const expected = this.#coming.length;
    while (this.#coming[0] && Math.abs(this.#coming[0].time - time) > SAME) this.#coming.shift();
    if (expected && !this.#coming.length) this.#misled++;
    const reading = this.#coming.shift() ?? this.#read(time);
    if (this.#copies && this.#misled < MOST_MISLED) {
      for (const later of next.slice(this.#coming.length)) this.#coming.push(this.#read(later));
    }
    const { frame, position, copy } = await reading.result;
    this.position = position;
    const pixels = await copy;
    this.#copies = pixels !== null;
    return frame && this.#finished(frame, pixels);
  }

  #read(time: number): Reading {
    const result = this.#turn.then(async () => {
      const frame = await this.source.frameAt(time);
      return { frame, position: this.source._lastUs, copy: this.#copyOf(frame) };
    });
    this.#turn = result.catch(() => {});
    return { time, result };
  }

  /** Slow films show one picture several times. */
  #copyOf(frame: VideoFrame | null): Promise<Pixels | null> {
    if (!frame || !plain(frame)) return Promise.resolve(null);
    if (this.#latest?.frame !== frame) this.#latest = { frame, copy: pixelsOf(frame) };
    return this.#latest.copy;
  }

  #finished(frame: VideoFrame, pixels: Pixels | null): VideoFrame | HTMLCanvasElement {
    const { turn } = this.source.info;
    const upright = !turn.rotation && !turn.flip;
    const isNew = this.#shown !== (pixels ?? frame);
    this.#shown = pixels ?? frame;
    if (isNew && pixels) this.#put(pixels);
    const copy = pixels ? this.#copy : undefined;
    if (upright) return copy?.canvas ?? frame;
    if (isNew) this.#upright = turned(frame, copy, this.#upright, turn);
    return this.#upright!.canvas;
  }

  #put({ data, width, height }: Pixels): void {
    this.#copy = sheet(this.#copy, width, height, true);
    this.#copy.ctx.putImageData(new ImageData(new Uint8ClampedArray(data), width, height), 0, 0);
    giveBack(data);
  }
}

const readers = new WeakMap<FrameSource, Reader>();

/** Where a source stands for whoever looks for one: what it has read ahead doesn't count. */
export const positionOf = (source: FrameSource): number | undefined => {
  const reader = readers.get(source);
  return reader ? reader.position : source._lastUs;
};

/**
 * The upright picture of a film at a time, which lasts until the next one is asked for. `next` are the times that will
 * probably be asked for after it.
 */
export function pictureAt(
  source: FrameSource,
  time: number,
  next: readonly number[] = [],
): Promise<VideoFrame | HTMLCanvasElement | null> {
  let reader = readers.get(source);
  if (!reader) {
    reader = new Reader(source);
    readers.set(source, reader);
  }
  return reader.at(time, next);
}
