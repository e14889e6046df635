import { canvasBytes, MemoryCache, makeRoom, untilReset } from "../../core/memory";
import { Renderer } from "../renderer/api";
import { BORDER } from "./mesh";

type Ctx = CanvasRenderingContext2D;

/** A picture to be drawn through a mesh. */
export interface MeshPicture {
  /** Size in units of the context to which the picture is drawn. */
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
const NOT_CACHED = {};
/**
 * Cached pictures are drawn at one of eight scales: 1/8, 2/8 and so on up to full size. So a slowly growing layer
 * doesn't need a new picture for each frame.
 */
const SIZE_STEPS = 8;

interface ConvertedPicture<T> {
  /** Scale at which the picture was drawn before it was converted; 1 is full size. */
  scale: number;
  made: T;
  bytes: number;
}

/** Converts pictures to another form, such as a texture, and caches the results while the pictures are unchanged. */
export class Pictures<T> {
  readonly #kept: MemoryCache<object, ConvertedPicture<T>>;

  constructor(
    id: string,
    private readonly make: (pen: Ctx, old?: T) => T,
    free: (made: T) => void = () => {},
    private readonly read = false,
  ) {
    this.#kept = new MemoryCache({
      id,
      kind: "buffers",
      bytes: ({ bytes }) => bytes,
      free: ({ made }) => free(made),
      until: untilReset,
    });
  }

  /**
   * Returns the picture in its converted form, such as a texture. Uses the cached one if possible. `pixelsPerUnit`:
   * the largest scale at which the picture will appear on the canvas; 1 is full size.
   */
  of(picture: MeshPicture, pixelsPerUnit: number): ConvertedPicture<T> {
    const { width, height, longest, still } = picture;
    const owner = still?.owner ?? NOT_CACHED;
    const appearance = [still?.version, width, height];
    // Choose a size close to the displayed one. A much larger picture would flicker.
    const wanted = Math.max(1, Math.min(SIZE_STEPS, Math.ceil(pixelsPerUnit * SIZE_STEPS))) / SIZE_STEPS;
    const scale = Math.min(wanted, longest / Math.max(width, height));
    const known = still && this.#kept.get(owner, ...appearance);
    if (known && known.scale >= scale && known.scale <= 2 * scale) return known;
    let pen!: Ctx;
    const missing = Renderer.missingAfter(() => {
      pen = this.#drawn(picture, scale);
    });
    // While parts are still loading, the old picture in another size is better than a gap.
    if (missing === "part" && known && known === this.#kept.at(owner)) return known;
    const bytes = canvasBytes(pen.canvas);
    const made = this.make(pen, this.#kept.take(owner)?.made);
    return this.#kept.keep(
      makeRoom(bytes) ? owner : NOT_CACHED,
      { scale, made, bytes },
      missing,
      ...appearance,
    );
  }

  forget(owner: object): void {
    this.#kept.forget(owner);
  }

  clear(): void {
    this.#kept.clear();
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
