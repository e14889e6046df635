import { keepCopy } from "./kept";

/** The page's key-value store with JSON values. It may be missing, full or forbidden, and its content anything. */
export const stored = {
  /** Undefined when nothing readable stands there. */
  read(key: string): unknown {
    try {
      const text = localStorage.getItem(key);
      return text === null ? undefined : JSON.parse(text);
    } catch {
      return undefined;
    }
  },

  /** False when the store did not take the value. */
  write(key: string, value: unknown): boolean {
    try {
      localStorage.setItem(key, JSON.stringify(value));
      return true;
    } catch {
      return false;
    }
  },

  /** The same for what the user has made: a copy of it outlives whatever ends the program a moment later. */
  keep(key: string, value: unknown): boolean {
    try {
      const text = JSON.stringify(value);
      if (localStorage.getItem(key) === text) return true;
      localStorage.setItem(key, text);
      keepCopy(key, text);
      return true;
    } catch {
      return false;
    }
  },

  remove(key: string): void {
    try {
      localStorage.removeItem(key);
    } catch {
      // Without a store there is nothing to remove.
    }
  },
};
