import { canvasBytes, MemoryCache, makeRoom, untilReset } from "../../core/memory";
import { Renderer } from "../renderer/api";
import { BORDER } from "./mesh";

type Ctx = CanvasRenderingContext2D;

/** What is drawn through a mesh. */
export interface MeshPicture {
  /** Its size in units of the context that it is drawn to. */
  width: number;
  height: number;
  /** No side of it takes more pixels. */
  longest: number;
  /** Draws it with its top left corner at the origin. */
  draw(ctx: Ctx): void;
  /** It looks the same as long as `version` does; absent: it is drawn anew each time. */
  still?: { owner: object; version: unknown };
}

/** Stands for the owner of every picture that is not needed after it was drawn. */
const PASSING = {};
/** Sizes that change slowly stay the same for a while: a picture has so many. */
const SIZES = 8;

interface Made<T> {
  /** Pixels to a unit. */
  scale: number;
  made: T;
  bytes: number;
}

/** Makes something of pictures, and keeps it while they look the same. */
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

  /** The picture for a target on which a unit takes so many pixels at most. */
  of(picture: MeshPicture, seen: number): Made<T> {
    const { width, height, longest, still } = picture;
    const owner = still?.owner ?? PASSING;
    const look = [still?.version, width, height];
    // A picture much larger than what is seen of it would flicker.
    const wanted = Math.max(1, Math.min(SIZES, Math.ceil(seen * SIZES))) / SIZES;
    const scale = Math.min(wanted, longest / Math.max(width, height));
    const known = still && this.#kept.get(owner, ...look);
    if (known && known.scale >= scale && known.scale <= 2 * scale) return known;
    let pen!: Ctx;
    const lack = Renderer.lackOf(() => {
      pen = this.#drawn(picture, scale);
    });
    // Until all of it is there, the picture in another size is better than a gap.
    if (lack === "part" && known && known === this.#kept.at(owner)) return known;
    const bytes = canvasBytes(pen.canvas);
    const made = this.make(pen, this.#kept.take(owner)?.made);
    return this.#kept.keep(makeRoom(bytes) ? owner : PASSING, { scale, made, bytes }, lack, ...look);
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
