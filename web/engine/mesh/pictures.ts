import { type Lack, Renderer } from "../renderer/api";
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

/** Stands for the owner of every picture that moves: none of them is needed after it was drawn. */
const MOVING = {};
/** Sizes that change slowly stay the same for a while: a picture has so many. */
const SIZES = 8;
/** Pictures beyond this are those that were not needed for the longest time. */
const MOST_BYTES = 1 << 28;

interface Kept<T> {
  version: unknown;
  width: number;
  height: number;
  /** Pixels to a unit. */
  scale: number;
  lack: Lack;
  made: T;
  bytes: number;
}

/** Makes something of pictures, and keeps it while they look the same. */
export class Pictures<T> {
  /** By their last use, the oldest first. */
  readonly #kept = new Map<object, Kept<T>>();

  constructor(
    private readonly make: (pen: Ctx, old?: T) => T,
    private readonly free: (made: T) => void = () => {},
    private readonly read = false,
  ) {}

  /** The picture for a target on which a unit takes so many pixels at most. */
  of(picture: MeshPicture, seen: number): Kept<T> {
    const { width, height, longest, still } = picture;
    const owner = still?.owner ?? MOVING;
    // A picture much larger than what is seen of it would flicker.
    const wanted = Math.max(1, Math.min(SIZES, Math.ceil(seen * SIZES))) / SIZES;
    const scale = Math.min(wanted, longest / Math.max(width, height));
    const known = this.#known(picture);
    if (known && known.scale >= scale && known.scale <= 2 * scale) return this.#use(owner, known);
    let pen!: Ctx;
    const lack = Renderer.lackOf(() => {
      pen = this.#drawn(picture, scale);
    });
    // Until all of it is there, the picture in another size is better than a gap.
    if (lack === "part" && known && known === this.#kept.get(owner)) return this.#use(owner, known);
    const bytes = 4 * pen.canvas.width * pen.canvas.height;
    // Other pictures may have been made on the way.
    const made = this.make(pen, this.#kept.get(owner)?.made);
    const kept = { version: still?.version, width, height, scale, lack, made, bytes };
    this.#use(owner, kept);
    this.#freeOldest();
    return kept;
  }

  /** The one that there is, if it looks like that. */
  #known({ still, width, height }: MeshPicture): Kept<T> | undefined {
    const kept = still && this.#kept.get(still.owner);
    const isSame = kept?.width === width && kept.height === height && kept.version === still!.version;
    return isSame && Renderer.suffices(kept.lack) ? kept : undefined;
  }

  #use(owner: object, kept: Kept<T>): Kept<T> {
    this.#kept.delete(owner);
    this.#kept.set(owner, kept);
    return kept;
  }

  forget(owner: object): void {
    const kept = this.#kept.get(owner);
    if (kept) this.free(kept.made);
    this.#kept.delete(owner);
  }

  clear(): void {
    for (const owner of [...this.#kept.keys()]) this.forget(owner);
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

  #freeOldest(): void {
    let bytes = 0;
    for (const kept of this.#kept.values()) bytes += kept.bytes;
    for (const [owner, kept] of this.#kept) {
      if (bytes <= MOST_BYTES || this.#kept.size === 1) return;
      this.forget(owner);
      bytes -= kept.bytes;
    }
  }
}
