import { canvasBytes, MemoryCache, makeRoom, untilReset } from "../../core/memory";
import { Renderer } from "../renderer/api";
import { BORDER } from "./mesh";

type Ctx = CanvasRenderingContext2D;

/** A picture to be drawn through a mesh. */
export interface MeshPicture {
  /** Size of the picture before it is deformed, in the units of the mesh's corners. */
  width: number;
  height: number;
  /** Maximum side length in pixels. */
  longest: number;
  /** Draws the picture with its top left corner at the origin. */
  draw(ctx: Ctx): void;
  /**
   * Allows caching. The picture is cached under the key `owner` and reused as long as `version` is the same object.
   * Omit `still` if the picture may change with each frame.
   */
  still?: { owner: object; version: unknown };
}

/** Cache key for all pictures that needn't be kept. Each new one replaces the previous one. */
const TEMPORARY_KEY = {};
/**
 * Cached pictures are drawn at one of eight scales: 1/8, 2/8 and so on up to full size. So a slowly growing layer
 * doesn't need a new picture for each frame.
 */
const SIZE_STEPS = 8;

interface ConvertedPicture<T> {
  /** Scale at which the picture was drawn before it was converted; 1 is full size. */
  scale: number;
  /** The converted picture, such as a texture. */
  made: T;
  bytes: number;
}

/**
 * Converts pictures to another form, such as a texture for the graphics card, and caches the results while the pictures
 * are unchanged.
 *
 * `convert` gets the canvas on which a picture was drawn. `read`: whether `convert` reads the canvas's pixels.
 */
export class Pictures<T> {
  readonly #cache: MemoryCache<object, ConvertedPicture<T>>;

  constructor(
    id: string,
    private readonly convert: (pen: Ctx, old?: T) => T,
    free: (made: T) => void = () => {},
    private readonly read = false,
  ) {
    this.#cache = new MemoryCache({
      id,
      kind: "buffers",
      bytes: ({ bytes }) => bytes,
      free: ({ made }) => free(made),
      until: untilReset,
    });
  }

  /**
   * Returns the picture in its converted form, such as a texture, from the cache if possible.
   *
   * `pixelsPerUnit`: the scale at which the picture is drawn; 1 is full size. If the mesh enlarges some parts of the
   * picture more than others, this is the scale of the most enlarged part.
   */
  of(picture: MeshPicture, pixelsPerUnit: number): ConvertedPicture<T> {
    const { width, height, longest, still } = picture;
    // A picture without `still` may change with each frame, so it isn't kept.
    const cacheKey = still?.owner ?? TEMPORARY_KEY;
    const appearance = [still?.version, width, height];
    // Choose a size close to the displayed one. A much larger picture would flicker.
    const wanted = Math.max(1, Math.min(SIZE_STEPS, Math.ceil(pixelsPerUnit * SIZE_STEPS))) / SIZE_STEPS;
    const scale = Math.min(wanted, longest / Math.max(width, height));
    const cached = still && this.#cache.get(cacheKey, ...appearance);
    if (cached && cached.scale >= scale && cached.scale <= 2 * scale) return cached;
    let pen!: Ctx;
    const missing = Renderer.missingAfter(() => {
      pen = this.#drawn(picture, scale);
    });
    // A part of the picture couldn't be drawn, because it is still loading. The cached picture is complete, so use it
    // although it was drawn for another size.
    if (missing === "part" && cached && cached === this.#cache.at(cacheKey)) return cached;
    const bytes = canvasBytes(pen.canvas);
    const made = this.convert(pen, this.#cache.take(cacheKey)?.made);
    return this.#cache.keep(
      makeRoom(bytes) ? cacheKey : TEMPORARY_KEY,
      { scale, made, bytes },
      missing,
      ...appearance,
    );
  }

  forget(owner: object): void {
    this.#cache.forget(owner);
  }

  clear(): void {
    this.#cache.clear();
  }

  #drawn({ width, height, draw }: MeshPicture, scale: number): Ctx {
    const pixels = (side: number) => Math.ceil(side * scale) + 2 * BORDER;
    const pen = Renderer.canvas(pixels(width), pixels(height), { read: this.read });
    pen.translate(BORDER, BORDER);
    pen.scale(scale, scale);
    pen.beginPath();
    pen.rect(0, 0, width, height);
    pen.clip();
    draw(pen);
    return pen;
  }
}
