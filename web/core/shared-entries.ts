/**
 * Merges a list that several windows keep in the browser's storage. A window that simply wrote its whole list would
 * erase entries that other windows have added. This class remembers the stored state of each entry, so a window
 * writes only its own changes.
 */
export class SharedEntries<T> {
  #stored = new Map<string, string>();

  /**
   * Remembers which entries are stored. Call this each time the list was read from the browser's storage or written to
   * it.
   */
  noteStored(stored: ReadonlyMap<string, T>): void {
    this.#stored = new Map([...stored].map(([id, entry]) => [id, JSON.stringify(entry)]));
  }

  /**
   * Returns the list to be stored and used from now on: the stored list with this window's own changes. Pass
   * undefined for `stored` if nothing is stored; this window's list is then kept as it is.
   */
  merge(own: ReadonlyMap<string, T>, stored: ReadonlyMap<string, T> | undefined): Map<string, T> {
    if (!stored) return new Map(own);
    const merged = new Map<string, T>();
    for (const [id, entry] of own) {
      const changed = this.#stored.get(id) !== JSON.stringify(entry);
      const other = stored.get(id);
      // If this window hasn't changed an entry, the stored one is used. If another window has deleted the entry, it
      // is deleted here too.
      if (changed) merged.set(id, entry);
      else if (other !== undefined) merged.set(id, other);
    }
    for (const [id, entry] of stored) if (!own.has(id) && !this.#stored.has(id)) merged.set(id, entry);
    return merged;
  }
}
