import { keepCopy } from "./kept";

/** Reads and writes JSON values in `localStorage`, which may be missing, full or forbidden. */
export const stored = {
  /** Returns the stored value, or undefined if there is none or if it can't be read. */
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
   * Writes a value that contains the user's work, and keeps a second copy that survives a crash or a power cut.
   * Returns false if the browser's storage is full or forbidden.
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
      // If the browser's storage isn't available, there is nothing to remove.
    }
  },
};
