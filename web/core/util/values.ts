let counter = 0;

const MIB = 1_048_576;
/** Names under which Windows knows devices, whatever extension follows. */
const DEVICE = /^(con|prn|aux|nul|(?:com|lpt)[\d¹²³])(?= *(?:\.|$))/i;

/** Small values and short texts. */
export const values = {
  clamp(v: number, a: number, b: number): number {
    return Math.min(b, Math.max(a, v));
  },

  lerp(a: number, b: number, t: number): number {
    return a + (b - a) * t;
  },

  /** An id for runtime objects: prefix, running number, up to three random characters. */
  uid(prefix = "id"): string {
    return prefix + ++counter + Math.random().toString(36).slice(2, 5);
  },

  /** The number for a new name beside these: one more than the largest that their digits make. */
  nextNumber(names: readonly string[]): number {
    return Math.max(0, ...names.map((name) => Number(name.replace(/\D/g, "")))) + 1;
  },

  /** An object with names, as opposed to a list: what files and stores hold may be anything. */
  isRecord(value: unknown): value is Partial<Record<string, unknown>> {
    return typeof value === "object" && value !== null && !Array.isArray(value);
  },

  /** A deep copy of what JSON can hold. */
  clone<T>(value: T): T {
    return value === undefined ? value : JSON.parse(JSON.stringify(value));
  },

  /** The content as a text that a document can hold; empty when it can't be read. */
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

  /** A text that can stand as a file name on every system, also with an extension behind it. */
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
