interface Kept {
  look: readonly unknown[];
  row: HTMLElement;
}

/** The rows of a list. One is built anew only when something that it shows has changed. */
export class KeptRows {
  #before = new Map<string, Kept>();
  #now = new Map<string, Kept>();

  /** Returns the row of the last time when `look`, everything that the row shows or works on, is still the same. */
  row(id: string, look: readonly unknown[], build: () => HTMLElement): HTMLElement {
    const known = this.#before.get(id);
    const kept = known?.look.every((part, i) => part === look[i]) ? known : { look, row: build() };
    this.#now.set(id, kept);
    return kept.row;
  }

  /** Call it when the list is complete. Rows that were not asked for since the last call are forgotten. */
  end(): void {
    this.#before = this.#now;
    this.#now = new Map();
  }
}
