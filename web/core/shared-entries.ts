/**
 * Several windows keep one list in the browser's storage. Whoever writes the whole list as they know it erases what
 * another window has added since: this remembers how each entry was found there, so that only own changes are written.
 */
export class SharedEntries<T> {
  #seen = new Map<string, string>();

  /** To be called with what was read from the store, and with what the store has taken. */
  see(stored: ReadonlyMap<string, T>): void {
    this.#seen = new Map([...stored].map(([id, entry]) => [id, JSON.stringify(entry)]));
  }

  /**
   * What is to be written, and what the window goes on with: the list as it is in the store now, with what was changed
   * here. `stored`: undefined when the store has none, which is no reason to give up the own one.
   */
  merge(own: ReadonlyMap<string, T>, stored: ReadonlyMap<string, T> | undefined): Map<string, T> {
    if (!stored) return new Map(own);
    const merged = new Map<string, T>();
    for (const [id, entry] of own) {
      const changed = this.#seen.get(id) !== JSON.stringify(entry);
      const other = stored.get(id);
      // Unchanged here, it is as the others have left it, also when they have removed it.
      if (changed) merged.set(id, entry);
      else if (other !== undefined) merged.set(id, other);
    }
    for (const [id, entry] of stored) if (!own.has(id) && !this.#seen.has(id)) merged.set(id, entry);
    return merged;
  }
}
