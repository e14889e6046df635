import { type Box, union } from "./box";

/** The side of a cell. */
const CELL = 128;
/** Cells side by side count as one part up to this width. */
const WIDEST = 512;

/**
 * The places that were touched in a large picture. A long line touches little of the box around it: whoever works on
 * its parts alone is done many times sooner.
 */
export class Region {
  /** Row by row the cells, each with the box that was touched in it. */
  readonly #rows = new Map<number, Map<number, Box>>();
  /** Around all parts. */
  box: Box | null = null;

  add(box: Box | null): this {
    if (!box) return this;
    this.box = union(this.box, box);
    const [left, right] = [Math.floor(box.x0 / CELL), Math.ceil(box.x1 / CELL)];
    for (let row = Math.floor(box.y0 / CELL); row * CELL < box.y1; row++) {
      const cells = this.#rows.get(row) ?? new Map<number, Box>();
      this.#rows.set(row, cells);
      const [y0, y1] = [Math.max(box.y0, row * CELL), Math.min(box.y1, (row + 1) * CELL)];
      for (let i = left; i < right; i++) {
        const part = { x0: Math.max(box.x0, i * CELL), y0, x1: Math.min(box.x1, (i + 1) * CELL), y1 };
        cells.set(i, union(cells.get(i) ?? null, part));
      }
    }
    return this;
  }

  addAll(other: Region): this {
    for (const part of other.parts()) this.add(part);
    return this;
  }

  /** Boxes that don't overlap, none over more than 512 pixels in width or 128 in height. */
  *parts(): Generator<Box> {
    for (const cells of this.#rows.values()) {
      let run: Box | null = null;
      let next = 0;
      for (const [i, cell] of [...cells].sort(([a], [b]) => a - b)) {
        const goesOn: boolean =
          run !== null && i === next && Math.ceil(cell.x1) - Math.floor(run.x0) <= WIDEST;
        if (run && !goesOn) yield run;
        run = goesOn ? union(run, cell) : cell;
        next = i + 1;
      }
      if (run) yield run;
    }
  }

  /** Empties it; answers what was in it. */
  take(): Region {
    const taken = new Region();
    for (const [row, cells] of this.#rows) taken.#rows.set(row, cells);
    taken.box = this.box;
    this.#rows.clear();
    this.box = null;
    return taken;
  }
}
