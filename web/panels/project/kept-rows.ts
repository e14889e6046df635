interface Kept {
  look: readonly unknown[];
  row: HTMLElement;
}

/** Keeps the rows of a list, so that only changed rows are built again. */
export class ReusedRows {
  #before = new Map<string, Kept>();
  #now = new Map<string, Kept>();

  /**
   * Returns the row for `id`. The existing row is reused if all values in `look` are unchanged. `look` must contain
   * everything on which the row depends.
   */
  row(id: string, look: readonly unknown[], build: () => HTMLElement): HTMLElement {
    const known = this.#before.get(id);
    const kept = known?.look.every((part, i) => part === look[i]) ? known : { look, row: build() };
    this.#now.set(id, kept);
    return kept.row;
  }

  /**
   * Ends an update of the list. Call this after all rows were requested with `row`. Rows that were not requested are
   * dropped.
   */
  end(): void {
    this.#before = this.#now;
    this.#now = new Map();
  }
}
