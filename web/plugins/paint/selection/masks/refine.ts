import type { Box } from "../../../../core/box";
import { type BitMask, boxIn } from "./mask";
import { smoothEdge } from "./smooth";

/** Minimum mask value (0 to 255) of a pixel that counts as selected. */
export const MIN_SELECTED = 128;
/**
 * Values that mark the examined pixels of an island, which is a connected area of the mask. `MAYBE` means that the
 * island may be small enough to be removed, `LARGE` that it isn't.
 */
const MAYBE = 2;
const LARGE = 3;

/**
 * Removes small islands from a selection, or fills small holes. An island is a connected area of pixels with the
 * value `value`. It is inverted if its longer side has at most `maxSize` pixels. Holes that touch the edge of the
 * picture are kept.
 */
class Islands {
  readonly #stack: number[] = [];
  #box: Box = { x0: 0, y0: 0, x1: 0, y1: 0 };
  #mark = MAYBE;

  constructor(
    readonly area: BitMask,
    readonly value: 0 | 1,
    readonly maxSize: number,
  ) {}

  invertSmallIslands(): void {
    const { bits } = this.area;
    for (let i = 0; i < bits.length; i++) if (bits[i] === this.value) this.#examineIsland(i);
    for (let i = 0; i < bits.length; i++) if (bits[i] === LARGE) bits[i] = this.value;
  }

  #examineIsland(seed: number): void {
    const { w } = this.area;
    const [x, y] = [seed % w, Math.floor(seed / w)];
    this.#box = { x0: x, y0: y, x1: x, y1: y };
    this.#mark = MAYBE;
    this.#stack.push(seed);
    while (this.#stack.length) this.#markRow(this.#stack.pop()!);
    if (this.#mark === MAYBE) this.#replaceMarks(1 - this.value);
  }

  /** Marks the connected pixels in the row of the pixel `at`, and continues with the rows above and below. */
  #markRow(at: number): void {
    const { bits, w } = this.area;
    const { value } = this;
    if (bits[at] !== value) return;
    const row = at - (at % w);
    let from = at;
    while (from > row && bits[from - 1] === value) from--;
    let to = from;
    while (to < row + w && bits[to] === value) bits[to++] = this.#mark;
    for (const neighbourRow of [row - w, row + w]) {
      let open = false;
      for (let i = from - row + neighbourRow, end = to - row + neighbourRow; i < end; i++) {
        const next = bits[i] === value;
        if (next && !open) this.#stack.push(i);
        open = next;
      }
    }
    if (this.#mark === MAYBE) this.#widen(from - row, to - row - 1, row / w);
  }

  #widen(left: number, right: number, y: number): void {
    const { w, h } = this.area;
    const box = this.#box;
    box.x0 = Math.min(box.x0, left);
    box.x1 = Math.max(box.x1, right);
    box.y0 = Math.min(box.y0, y);
    box.y1 = Math.max(box.y1, y);
    const atEdge = this.value === 0 && (left === 0 || right === w - 1 || y === 0 || y === h - 1);
    if (!atEdge && Math.max(box.x1 - box.x0, box.y1 - box.y0) < this.maxSize) return;
    this.#mark = LARGE;
    this.#replaceMarks(LARGE);
  }

  #replaceMarks(value: number): void {
    const { bits, w } = this.area;
    const { x0, y0, x1, y1 } = this.#box;
    for (let y = y0; y <= y1; y++) {
      for (let i = y * w + x0; i <= y * w + x1; i++) if (bits[i] === MAYBE) bits[i] = value;
    }
  }
}

/** Returns the bounding box of the selected pixels, with a margin because smoothing can move the selection's edge. */
function areaBox(mask: Uint8Array, w: number, h: number, margin: number): Box | null {
  const bits = mask.map((v) => (v >= MIN_SELECTED ? 1 : 0));
  const box = boxIn(bits, w, { x0: 0, y0: 0, x1: w, y1: h });
  return (
    box && {
      x0: Math.max(0, box.x0 - margin),
      y0: Math.max(0, box.y0 - margin),
      x1: Math.min(w, box.x1 + margin),
      y1: Math.min(h, box.y1 + margin),
    }
  );
}

export function refineMask(
  mask: Uint8Array,
  w: number,
  h: number,
  minSize: number,
  smooth: number,
): Uint8Array {
  const minIslandSize = Math.max(0, Math.round(Number(minSize) || 0));
  const strength = Math.max(0, Number(smooth) || 0);
  if (!minIslandSize && !strength) return mask;
  const box = areaBox(mask, w, h, 1 + (strength ? Math.ceil(strength) * 2 + 2 : 0));
  if (!box) return mask;
  const { x0, y0 } = box;
  const area: BitMask = {
    w: box.x1 - x0,
    h: box.y1 - y0,
    bits: new Uint8Array((box.x1 - x0) * (box.y1 - y0)),
  };
  const forEachRow = (copyRow: (inMask: number, inArea: number) => void) => {
    for (let y = 0; y < area.h; y++) copyRow((y0 + y) * w + x0, y * area.w);
  };
  forEachRow((from, to) => {
    for (let x = 0; x < area.w; x++) area.bits[to + x] = mask[from + x]! >= MIN_SELECTED ? 1 : 0;
  });
  if (minIslandSize) {
    new Islands(area, 1, minIslandSize).invertSmallIslands();
    new Islands(area, 0, minIslandSize).invertSmallIslands();
  }
  if (strength) smoothEdge(area, strength);
  const refined = mask.slice();
  forEachRow((to, from) => {
    for (let x = 0; x < area.w; x++) refined[to + x] = area.bits[from + x] ? 255 : 0;
  });
  return refined;
}
