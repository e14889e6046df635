import type { Drawable, FilmPicture, FrameSource, Turn } from "./api";
import { copyPixels, giveBack } from "./copying";
import { halvingsAt, type Pixels } from "./pixels";
import { turnUpright, uprightSize } from "./turn";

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

function turned(frame: VideoFrame, copy: Sheet | undefined, upright: Sheet | undefined, turn: Turn): Sheet {
  // What has been read ahead outlasts its frame.
  const { width, height } = copy?.canvas ?? frame.visibleRect!;
  const paper = sheet(upright, ...uprightSize(turn, width, height), copy !== undefined);
  const { canvas, ctx } = paper;
  ctx.setTransform(1, 0, 0, 1, 0, 0);
  if (!copy) ctx.clearRect(0, 0, canvas.width, canvas.height);
  turnUpright(ctx, turn);
  // Each pixel keeps its colour, and drawing is twice as fast.
  ctx.imageSmoothingEnabled = false;
  ctx.drawImage(copy?.canvas ?? frame, -width / 2, -height / 2, width, height);
  return paper;
}

/** The canvases for one form of a film's pictures. */
class Form {
  #shown: Pixels | VideoFrame | undefined;
  #copy: Sheet | undefined;
  #upright: Sheet | undefined;

  /** The upright picture, as often halved as told. */
  show(frame: VideoFrame, pixels: Pixels | null, turn: Turn, halved = 0): Drawable {
    const isNew = this.#shown !== (pixels ?? frame);
    this.#shown = pixels ?? frame;
    if (isNew && pixels) this.#put(pixels, halved);
    const copy = pixels ? this.#copy : undefined;
    if (!turn.rotation && !turn.flip) return copy?.canvas ?? frame;
    if (isNew) this.#upright = turned(frame, copy, this.#upright, turn);
    return this.#upright!.canvas;
  }

  #put({ data, width, height }: Pixels, halved: number): void {
    const [w, h] = [width / 2 ** halved, height / 2 ** halved];
    const begin = halved ? width * height * 4 : 0;
    this.#copy = sheet(this.#copy, w, h, true);
    this.#copy.ctx.putImageData(new ImageData(new Uint8ClampedArray(data, begin, w * h * 4), w, h), 0, 0);
  }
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
  #pixels: Pixels | null = null;
  readonly #whole = new Form();
  readonly #small = new Form();
  /** How often pictures may be halved, by the sizes at which the last one was drawn. */
  #halvings = 0;
  #drawn = Number.POSITIVE_INFINITY;

  constructor(private readonly source: FrameSource) {}

  async at(time: number, next: readonly number[]): Promise<FilmPicture | null> {
    this.#halvings = Number.isFinite(this.#drawn) ? this.#drawn : 0;
    this.#drawn = Number.POSITIVE_INFINITY;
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
    if (this.#latest?.frame !== frame)
      this.#latest = { frame, copy: copyPixels(frame.clone(), this.#halvings) };
    return this.#latest.copy;
  }

  #finished(frame: VideoFrame, pixels: Pixels | null): FilmPicture {
    if (this.#pixels && this.#pixels !== pixels) giveBack(this.#pixels);
    this.#pixels = pixels;
    const { turn } = this.source.info;
    const whole = () => this.#whole.show(frame, pixels, turn);
    const draw = (halvings: number) => {
      this.#drawn = Math.min(this.#drawn, halvings);
      const isSmall = pixels?.halved && pixels.halved <= halvings;
      return isSmall ? this.#small.show(frame, pixels, turn, pixels.halved) : whole();
    };
    return {
      get whole() {
        return draw(0);
      },
      drawnOn(ctx, width, height) {
        if (!pixels) return whole();
        const lying = turn.rotation % 180 !== 0;
        const size = lying
          ? ([pixels.height, pixels.width] as const)
          : ([pixels.width, pixels.height] as const);
        return draw(halvingsAt(ctx.getTransform(), [width, height], size));
      },
    };
  }
}

const readers = new WeakMap<FrameSource, Reader>();

/** Where a source stands for whoever looks for one: what it has read ahead doesn't count. */
export const positionOf = (source: FrameSource): number | undefined => {
  const reader = readers.get(source);
  return reader ? reader.position : source._lastUs;
};

/** The picture of a film at a time. `next` are the times that will probably be asked for after it. */
export function pictureAt(
  source: FrameSource,
  time: number,
  next: readonly number[] = [],
): Promise<FilmPicture | null> {
  let reader = readers.get(source);
  if (!reader) {
    reader = new Reader(source);
    readers.set(source, reader);
  }
  return reader.at(time, next);
}
