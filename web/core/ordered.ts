export interface Ordered {
  id: string;
  order?: number;
}

export const DEFAULT_ORDER = 100;

/**
 * A list that other modules can extend, used for registries, hooks and handlers. The module that owns the list
 * exports it, and other modules call `add`.
 *
 * Entries are sorted by `order`, and entries with an equal order by the time when they were added. Adding an id again
 * replaces the entry and keeps its place.
 */
export class OrderedList<T extends Ordered, NewEntry extends Ordered = T> {
  #entries = new Map<string, T>();
  #sorted: readonly T[] | null = null;
  /** Called with each added entry. Only the list's owner sets it. */
  onAdd?: (entry: T) => void;

  /** `tag` names the list in error logs. `fill` returns an added entry completed with default values. */
  constructor(
    readonly tag: string,
    private readonly fill = (entry: NewEntry) => entry as unknown as T,
  ) {}

  get size(): number {
    return this.#entries.size;
  }

  /**
   * Adds an entry, or replaces the one with the same id. Returns a function that removes the entry.
   *
   * `fill` completes the entry with default values. `onAdd` tells the owner of the list about the new entry.
   */
  add(newEntry: NewEntry): () => void {
    const entry = this.fill(newEntry);
    this.#entries.set(entry.id, entry);
    this.#sorted = null;
    this.onAdd?.(entry);
    return () => {
      if (this.#entries.get(entry.id) === entry) this.remove(entry.id);
    };
  }

  remove(id: string): boolean {
    this.#sorted = null;
    return this.#entries.delete(id);
  }

  get(id: string): T | undefined {
    return this.#entries.get(id);
  }

  has(id: string): boolean {
    return this.#entries.has(id);
  }

  /** The entries in the order in which they were first added. */
  registered(): T[] {
    return [...this.#entries.values()];
  }

  /** The entries sorted by `order`. Don't change the returned list: it is shared. */
  sorted(): readonly T[] {
    this.#sorted ??= this.registered().sort(
      (a, b) => (a.order ?? DEFAULT_ORDER) - (b.order ?? DEFAULT_ORDER),
    );
    return this.#sorted;
  }

  [Symbol.iterator](): Iterator<T> {
    return this.sorted()[Symbol.iterator]();
  }

  /** Calls `use` for every entry. If an entry fails, the error is logged and the next entry follows. */
  each(use: (entry: T) => void): void {
    for (const entry of this.sorted()) this.#guard(entry, use);
  }

  /**
   * Calls `ask` for one entry after the other and returns the first truthy answer, or undefined. If an entry throws
   * an error, the error is logged and the next entry is asked.
   */
  first<R>(ask: (entry: T) => R): R | undefined {
    for (const entry of this.sorted()) {
      const answer = this.#guard(entry, ask);
      if (answer) return answer;
    }
    return undefined;
  }

  #guard<R>(entry: T, use: (entry: T) => R): R | undefined {
    try {
      return use(entry);
    } catch (error) {
      console.error(`[${this.tag} ${entry.id}]`, error);
      return undefined;
    }
  }
}
