import { hasCard } from "../gpu";
import type { Drawable, FilmPicture, FrameSource, Turn } from "./api";
import { copyPixels, recycle } from "./copying";
import { halvingsAt, isHdr, type Pixels } from "./pixels";
import { turnUpright, uprightSize } from "./turn";

interface Surface {
  canvas: HTMLCanvasElement;
  ctx: CanvasRenderingContext2D;
}

/**
 * Whether workers should copy the frame to main memory and convert its colours. Workers can't convert frames that are
 * transparent or have HDR colours. With a graphics card, nothing is copied, because the card converts the colours more
 * exactly.
 */
const isCopyable = (frame: VideoFrame): boolean =>
  !hasCard() && (frame.format === "I420" || frame.format === "NV12") && !isHdr(frame);

/** Returns the old canvas if it has this size, or else a new one. */
function surfaceOf(old: Surface | undefined, width: number, height: number, opaque: boolean): Surface {
  if (old?.canvas.width === width && old.canvas.height === height) return old;
  const canvas = document.createElement("canvas");
  Object.assign(canvas, { width, height });
  const ctx = canvas.getContext("2d", { alpha: !opaque, willReadFrequently: opaque })!;
  return { canvas, ctx };
}

function drawUpright(
  frame: VideoFrame,
  copy: Surface | undefined,
  upright: Surface | undefined,
  turn: Turn,
): Surface {
  // Read the size from the copy if there is one. The original frame may already be closed, and a closed frame has no
  // size.
  const { width, height } = copy?.canvas ?? frame.visibleRect!;
  const surface = surfaceOf(upright, ...uprightSize(turn, width, height), copy !== undefined);
  const { canvas, ctx } = surface;
  ctx.setTransform(1, 0, 0, 1, 0, 0);
  if (!copy) ctx.clearRect(0, 0, canvas.width, canvas.height);
  turnUpright(ctx, turn);
  // A turn by right angles moves whole pixels. Without smoothing, each one keeps its colour, and drawing is twice as
  // fast.
  ctx.imageSmoothingEnabled = false;
  ctx.drawImage(copy?.canvas ?? frame, -width / 2, -height / 2, width, height);
  return surface;
}

/** The canvases for one version of a film's pictures: the full size or the reduced one. */
class PictureVersion {
  #shown: Pixels | VideoFrame | undefined;
  #copy: Surface | undefined;
  #upright: Surface | undefined;

  /**
   * Returns the current picture of the film, turned the right way up. `frame`: the decoded picture. `pixels`: its
   * copy in main memory, which is drawn faster; null if there is none.
   *
   * `halved`: 0 returns the full size. Otherwise, the smaller version in `pixels` is returned, whose size was halved
   * this many times.
   */
  show(frame: VideoFrame, pixels: Pixels | null, turn: Turn, halved = 0): Drawable {
    const isNew = this.#shown !== (pixels ?? frame);
    this.#shown = pixels ?? frame;
    if (isNew && pixels) this.#copyPixels(pixels, halved);
    const copy = pixels ? this.#copy : undefined;
    if (!turn.rotation && !turn.flip) return copy?.canvas ?? frame;
    if (isNew) this.#upright = drawUpright(frame, copy, this.#upright, turn);
    return this.#upright!.canvas;
  }

  #copyPixels({ data, width, height }: Pixels, halved: number): void {
    const [w, h] = [width / 2 ** halved, height / 2 ** halved];
    const begin = halved ? width * height * 4 : 0;
    this.#copy = surfaceOf(this.#copy, w, h, true);
    this.#copy.ctx.putImageData(new ImageData(new Uint8ClampedArray(data, begin, w * h * 4), w, h), 0, 0);
  }
}

/**
 * A picture that was requested from the decoder. `copy`: the picture's pixels in main memory. `position`: the time in
 * the film, in microseconds, at which the decoder stands after decoding this picture.
 */
interface RequestedPicture {
  time: number;
  result: Promise<{ frame: VideoFrame | null; position: number | undefined; copy: Promise<Pixels | null> }>;
}

/**
 * The next pictures are decoded in advance. If they are not needed after all, the decoder has to go back. After this
 * many such wrong guesses, no more pictures are decoded in advance.
 */
const MAX_WRONG_GUESSES = 3;
/** Times that differ by less than this many seconds are equal, apart from rounding. */
const SAME_TIME_SECONDS = 0.000001;

/**
 * Delivers the pictures of one film in the form that browsers draw fastest.
 *
 * Browsers draw a decoded frame slowly if it is in main memory, because they first have to convert its colours. So
 * workers convert the frames beforehand, and some of the next pictures are decoded in advance.
 */
class PictureReader {
  /** Time in the film, in microseconds, of the picture that was delivered last. */
  position: number | undefined;
  /** Resolves when the picture requested last is decoded. Only then is another one decoded. */
  #lastRead: Promise<unknown> = Promise.resolve();
  #readAhead: RequestedPicture[] = [];
  /**
   * Whether workers copy the film's pictures to main memory. Only then can the next pictures be decoded in advance: the
   * decoder closes each picture as soon as it decodes the next one, but the copies remain.
   */
  #areCopied = false;
  /** How often pictures were decoded in advance but not requested afterwards. */
  #wrongGuesses = 0;
  /** The decoded picture that was copied last, and its copy. The copy is null if the pixels can't be read. */
  #latestCopy: { frame: VideoFrame; copy: Promise<Pixels | null> } | undefined;
  #pixels: Pixels | null = null;
  readonly #fullSize = new PictureVersion();
  readonly #reducedSize = new PictureVersion();
  /**
   * The workers add a smaller version to each copied picture. This tells how many times its width and height are
   * halved. The value comes from the previous picture, which was probably drawn at the same size.
   */
  #requestedHalvings = 0;
  /**
   * How many times the width and height of the current picture could be halved without a visible difference. If the
   * picture was drawn at several sizes, the largest size counts. Infinite if it wasn't drawn yet.
   */
  #possibleHalvings = Number.POSITIVE_INFINITY;

  constructor(private readonly source: FrameSource) {}

  async at(time: number, next: readonly number[]): Promise<FilmPicture | null> {
    this.#requestedHalvings = Number.isFinite(this.#possibleHalvings) ? this.#possibleHalvings : 0;
    this.#possibleHalvings = Number.POSITIVE_INFINITY;
    const expected = this.#readAhead.length;
    while (this.#readAhead[0] && Math.abs(this.#readAhead[0].time - time) > SAME_TIME_SECONDS)
      this.#readAhead.shift();
    if (expected && !this.#readAhead.length) this.#wrongGuesses++;
    const reading = this.#readAhead.shift() ?? this.#read(time);
    if (this.#areCopied && this.#wrongGuesses < MAX_WRONG_GUESSES) {
      for (const later of next.slice(this.#readAhead.length)) this.#readAhead.push(this.#read(later));
    }
    const { frame, position, copy } = await reading.result;
    this.position = position;
    const pixels = await copy;
    this.#areCopied = pixels !== null;
    return frame && this.#finished(frame, pixels);
  }

  #read(time: number): RequestedPicture {
    const result = this.#lastRead.then(async () => {
      const frame = await this.source.frameAt(time);
      return { frame, position: this.source._lastUs, copy: this.#copyOf(frame) };
    });
    this.#lastRead = result.catch(() => {});
    return { time, result };
  }

  /** Starts copying a frame. Films with a low frame rate show one frame several times, and its copy is reused. */
  #copyOf(frame: VideoFrame | null): Promise<Pixels | null> {
    if (!frame || !isCopyable(frame)) return Promise.resolve(null);
    if (this.#latestCopy?.frame !== frame)
      this.#latestCopy = { frame, copy: copyPixels(frame.clone(), this.#requestedHalvings) };
    return this.#latestCopy.copy;
  }

  #finished(frame: VideoFrame, pixels: Pixels | null): FilmPicture {
    if (this.#pixels && this.#pixels !== pixels) recycle(this.#pixels);
    this.#pixels = pixels;
    const { turn } = this.source.info;
    const whole = () => this.#fullSize.show(frame, pixels, turn);
    const draw = (halvings: number) => {
      this.#possibleHalvings = Math.min(this.#possibleHalvings, halvings);
      const isSmall = pixels?.halved && pixels.halved <= halvings;
      return isSmall ? this.#reducedSize.show(frame, pixels, turn, pixels.halved) : whole();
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

const readers = new WeakMap<FrameSource, PictureReader>();

/**
 * Returns the time in the film, in microseconds, of the picture that was delivered last. Pictures that were only
 * decoded in advance don't count.
 */
export const positionOf = (source: FrameSource): number | undefined => {
  const reader = readers.get(source);
  return reader ? reader.position : source._lastUs;
};

/** Returns a film's picture at a time in seconds. `next` are the times that will probably be requested afterwards. */
export function pictureAt(
  source: FrameSource,
  time: number,
  next: readonly number[] = [],
): Promise<FilmPicture | null> {
  let reader = readers.get(source);
  if (!reader) {
    reader = new PictureReader(source);
    readers.set(source, reader);
  }
  return reader.at(time, next);
}
