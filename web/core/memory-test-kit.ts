/** No browser has memory for a canvas with sides of this length in pixels. It silently stays empty. */
const IMPOSSIBLE_SIDE = 100_000;

/** Runs `work` in a browser that only has memory for this many further bitmaps. */
export function withBitmaps<T>(count: number, work: () => T): T {
  const Usual = OffscreenCanvas;
  let left = count;
  globalThis.OffscreenCanvas = class extends Usual {
    constructor(width: number, height: number) {
      const hasMemory = left-- > 0;
      super(hasMemory ? width : IMPOSSIBLE_SIDE, hasMemory ? height : IMPOSSIBLE_SIDE);
    }
  };
  try {
    return work();
  } finally {
    globalThis.OffscreenCanvas = Usual;
  }
}

/**
 * Runs an operation with ever more memory until it succeeds, and calls `check` after each try that was refused. Returns
 * how often that was, and the result.
 */
export function untilThereIsMemory<T>(work: () => T, check: () => void): { refused: number; result: T & {} } {
  for (let refused = 0; refused < 20; refused++) {
    const result = withBitmaps(refused, work);
    if (result) return { refused, result };
    check();
  }
  throw new Error("Refused although there was memory");
}
