let counter = 0;

const MIB = 1_048_576;
/** Reserved device names on Windows. They are forbidden as file names with any extension. */
const DEVICE = /^(con|prn|aux|nul|(?:com|lpt)[\d¹²³])(?= *(?:\.|$))/i;

/** Helpers for numbers, ids, objects and names. */
export const values = {
  clamp(v: number, min: number, max: number): number {
    return Math.min(max, Math.max(min, v));
  },

  lerp(a: number, b: number, t: number): number {
    return a + (b - a) * t;
  },

  /** Creates an id for a runtime object: the prefix, a running number and up to three random characters. */
  uid(prefix = "id"): string {
    return prefix + ++counter + Math.random().toString(36).slice(2, 5);
  },

  /** Returns a number for the next numbered name: one more than the largest number in `names`. */
  nextNumber(names: readonly string[]): number {
    return Math.max(0, ...names.map((name) => Number(name.replace(/\D/g, "")))) + 1;
  },

  /**
   * Whether the value is an object with named fields and not an array. Values from files and stores may be anything.
   */
  isRecord(value: unknown): value is Partial<Record<string, unknown>> {
    return typeof value === "object" && value !== null && !Array.isArray(value);
  },

  /** Returns a deep copy of a value that JSON can represent. */
  clone<T>(value: T): T {
    return value === undefined ? value : JSON.parse(JSON.stringify(value));
  },

  /**
   * Encodes a file as a data URL, which a document can store as text. Returns an empty string if the file can't be
   * read.
   */
  dataAddress(blob: Blob): Promise<string> {
    const reader = new FileReader();
    reader.readAsDataURL(blob);
    return new Promise((resolve) => {
      reader.onloadend = () => resolve(String(reader.result ?? ""));
    });
  },

  fmtBytes(n: number): string {
    return n > MIB ? `${(n / MIB).toFixed(1)} MB` : `${Math.max(1, Math.round(n / 1024))} KB`;
  },

  /** Returns a file name without extension that is valid on every operating system. */
  safeName(s?: string | null): string {
    const name = (s ?? "").replace(/[\\/:*?"<>|\p{Cc}]+/gu, "_").replace(/[. ]+$/, "");
    return name.replace(DEVICE, "$1_") || "du-an";
  },

  debounce<A extends unknown[]>(fn: (...args: A) => void, ms: number): (...args: A) => void {
    let timer: ReturnType<typeof setTimeout> | undefined;
    return (...args) => {
      clearTimeout(timer);
      timer = setTimeout(() => fn(...args), ms);
    };
  },
};
