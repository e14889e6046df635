import { keepCopy } from "./kept";

/** Reads and writes JSON values in `localStorage`, which may be missing, full or forbidden. */
export const stored = {
  /** Returns undefined if nothing readable is stored. */
  read(key: string): unknown {
    try {
      const text = localStorage.getItem(key);
      return text === null ? undefined : JSON.parse(text);
    } catch {
      return undefined;
    }
  },

  /** Writes a value. Returns false if the browser's storage is full or forbidden. */
  write(key: string, value: unknown): boolean {
    try {
      localStorage.setItem(key, JSON.stringify(value));
      return true;
    } catch {
      return false;
    }
  },

  /**
   * Writes something that the user has made, and keeps a second copy that survives a crash or a power cut. Returns
   * false if the store did not take the value.
   */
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
      // If there is no store, there is nothing to remove.
    }
  },
};
