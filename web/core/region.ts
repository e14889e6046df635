import { type Box, union } from "./box";

/** Side length in pixels of a grid cell. The grid records which parts of a picture have changed. */
const CELL_PX = 128;
/** Neighbouring cells are joined into one box up to this width in pixels. */
const MAX_PART_WIDTH_PX = 512;

/**
 * The changed parts of a large picture, stored as boxes in a grid. The bounding box of a long diagonal brush stroke
 * is huge, but the stroke changes only few cells, so it is much faster to update only these.
 */
export class Region {
  /**
   * The cells that contain changed pixels, by row and column of the grid. Each cell stores the bounding box of its
   * changed pixels.
   */
  readonly #rows = new Map<number, Map<number, Box>>();
  /** Bounding box of all changed pixels. Null if nothing has changed. */
  box: Box | null = null;

  add(box: Box | null): this {
    if (!box) return this;
    this.box = union(this.box, box);
    const [left, right] = [Math.floor(box.x0 / CELL_PX), Math.ceil(box.x1 / CELL_PX)];
    for (let row = Math.floor(box.y0 / CELL_PX); row * CELL_PX < box.y1; row++) {
      const cells = this.#rows.get(row) ?? new Map<number, Box>();
      this.#rows.set(row, cells);
      const [y0, y1] = [Math.max(box.y0, row * CELL_PX), Math.min(box.y1, (row + 1) * CELL_PX)];
      for (let i = left; i < right; i++) {
        const part = { x0: Math.max(box.x0, i * CELL_PX), y0, x1: Math.min(box.x1, (i + 1) * CELL_PX), y1 };
        cells.set(i, union(cells.get(i) ?? null, part));
      }
    }
    return this;
  }

  addAll(other: Region): this {
    for (const part of other.parts()) this.add(part);
    return this;
  }

  /**
   * Yields boxes that contain all changed pixels. They don't overlap and are at most 512 pixels wide and 128 high.
   */
  *parts(): Generator<Box> {
    for (const cells of this.#rows.values()) {
      let run: Box | null = null;
      let next = 0;
      for (const [i, cell] of [...cells].sort(([a], [b]) => a - b)) {
        const goesOn: boolean =
          run !== null && i === next && Math.ceil(cell.x1) - Math.floor(run.x0) <= MAX_PART_WIDTH_PX;
        if (run && !goesOn) yield run;
        run = goesOn ? union(run, cell) : cell;
        next = i + 1;
      }
      if (run) yield run;
    }
  }

  /** Empties this region and returns its former content as a new region. */
  take(): Region {
    const taken = new Region();
    for (const [row, cells] of this.#rows) taken.#rows.set(row, cells);
    taken.box = this.box;
    this.#rows.clear();
    this.box = null;
    return taken;
  }
}
