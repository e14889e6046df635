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
   * Allows caching: the picture looks the same while `version` is the same object. If omitted, it is drawn each time.
   */
  still?: { owner: object; version: unknown };
}

/** Cache key for all pictures that needn't be kept. Each new one replaces the previous one. */
const NOT_CACHED = {};
/**
 * Number of steps into which the size of a picture is rounded, so that a slowly changing size doesn't need a new
 * picture for each frame.
 */
const SIZE_STEPS = 8;

interface Made<T> {
  /** Scale of the converted picture, in pixels per unit of its size. */
  scale: number;
  made: T;
  bytes: number;
}

/** Converts pictures to another form, such as a texture, and caches the results while the pictures are unchanged. */
export class Pictures<T> {
  readonly #kept: MemoryCache<object, Made<T>>;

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
   * Returns the picture in its converted form, for example as a texture, from the cache if possible. `pixelsPerUnit`:
   * number of target pixels per unit of the picture's size.
   */
  of(picture: MeshPicture, pixelsPerUnit: number): Made<T> {
    const { width, height, longest, still } = picture;
    const owner = still?.owner ?? NOT_CACHED;
    const look = [still?.version, width, height];
    // Choose a size close to the displayed one. A much larger picture would flicker.
    const wanted = Math.max(1, Math.min(SIZE_STEPS, Math.ceil(pixelsPerUnit * SIZE_STEPS))) / SIZE_STEPS;
    const scale = Math.min(wanted, longest / Math.max(width, height));
    const known = still && this.#kept.get(owner, ...look);
    if (known && known.scale >= scale && known.scale <= 2 * scale) return known;
    let pen!: Ctx;
    const missing = Renderer.missingAfter(() => {
      pen = this.#drawn(picture, scale);
    });
    // While parts are still loading, the old picture in another size is better than a gap.
    if (missing === "part" && known && known === this.#kept.at(owner)) return known;
    const bytes = canvasBytes(pen.canvas);
    const made = this.make(pen, this.#kept.take(owner)?.made);
    return this.#kept.keep(makeRoom(bytes) ? owner : NOT_CACHED, { scale, made, bytes }, missing, ...look);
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
