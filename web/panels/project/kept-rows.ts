interface Kept {
  look: readonly unknown[];
  row: HTMLElement;
}

/** The rows of a list. One is built anew only when something that it shows has changed. */
export class KeptRows {
  #before = new Map<string, Kept>();
  #now = new Map<string, Kept>();

  /** `look`: all that the row shows and its buttons work on. */
  row(id: string, look: readonly unknown[], build: () => HTMLElement): HTMLElement {
    const known = this.#before.get(id);
    const kept = known?.look.every((part, i) => part === look[i]) ? known : { look, row: build() };
    this.#now.set(id, kept);
    return kept.row;
  }

  /** The list is complete: rows that it does not hold any more are forgotten. */
  end(): void {
    this.#before = this.#now;
    this.#now = new Map();
  }
}
