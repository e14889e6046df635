/**
 * Merges a list that several windows keep in the browser's storage. A window that simply wrote its whole list would
 * erase entries that other windows have added. This class remembers the stored state of each entry, so a window
 * writes only its own changes.
 */
export class SharedEntries<T> {
  #lastStored = new Map<string, string>();

  /**
   * Remembers which entries are stored. Call this each time the list was read from the browser's storage or written to
   * it.
   */
  noteStored(stored: ReadonlyMap<string, T>): void {
    this.#lastStored = new Map([...stored].map(([id, entry]) => [id, JSON.stringify(entry)]));
  }

  /**
   * Returns the list to be stored and used from now on: the stored list with this window's own changes. Pass undefined
   * for `storedEntries` if nothing is stored; this window's list is then kept as it is.
   */
  merge(
    ownEntries: ReadonlyMap<string, T>,
    storedEntries: ReadonlyMap<string, T> | undefined,
  ): Map<string, T> {
    if (!storedEntries) return new Map(ownEntries);
    const merged = new Map<string, T>();
    for (const [id, entry] of ownEntries) {
      const changed = this.#lastStored.get(id) !== JSON.stringify(entry);
      const storedEntry = storedEntries.get(id);
      // If this window hasn't changed an entry since the last call of `noteStored`, the entry from the browser's
      // storage is used. If another window has deleted the entry there, it is deleted here too.
      if (changed) merged.set(id, entry);
      else if (storedEntry !== undefined) merged.set(id, storedEntry);
    }
    for (const [id, entry] of storedEntries)
      if (!ownEntries.has(id) && !this.#lastStored.has(id)) merged.set(id, entry);
    return merged;
  }
}
