export interface Ordered {
  id: string;
  order?: number;
}

export const DEFAULT_ORDER = 100;

/**
 * The one list type for everything that modules join: registries, hooks, handlers. Its owner exports it, others call `add`.
 * Entries with an equal order stay in the order in which they were added; adding an id
 * again replaces the entry and keeps its place.
 */
export class OrderedList<T extends Ordered, Joining extends Ordered = T> {
  #entries = new Map<string, T>();
  #sorted: readonly T[] | null = null;
  /** What the list's owner does with each entry that joins. */
  joined?: (entry: T) => void;

  /** `tag` names the list in the log when an entry fails; `fill` gives an entry what it may leave out. */
  constructor(
    readonly tag: string,
    private readonly fill = (entry: Joining) => entry as unknown as T,
  ) {}

  get size(): number {
    return this.#entries.size;
  }

  /** Adds or replaces an entry; returns its removal. */
  add(joining: Joining): () => void {
    const entry = this.fill(joining);
    this.#entries.set(entry.id, entry);
    this.#sorted = null;
    this.joined?.(entry);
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

  /** The entries by ascending `order`. The returned list is shared: do not change it. */
  sorted(): readonly T[] {
    this.#sorted ??= this.registered().sort(
      (a, b) => (a.order ?? DEFAULT_ORDER) - (b.order ?? DEFAULT_ORDER),
    );
    return this.#sorted;
  }

  [Symbol.iterator](): Iterator<T> {
    return this.sorted()[Symbol.iterator]();
  }

  /** Calls `use` for every entry; a failing one is logged and the others go on. */
  each(use: (entry: T) => void): void {
    for (const entry of this.sorted()) this.#guard(entry, use);
  }

  /** The first truthy answer, or undefined; a failing entry is logged and counts as no answer. */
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
