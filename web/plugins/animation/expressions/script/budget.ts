/**
 * What one evaluation may use up. Steps are counted, never time: the viewer and the exported film have to agree on
 * whether a script ends.
 */
const STEPS = 200_000;
/** Characters of a text and entries of a list. */
export const LENGTH = 100_000;
const CALLS = 200;
/** Levels of the syntax trees that are being run: each takes room on the browser's own stack. */
const LEVELS = 4000;

/** Ends a script. No `catch` of the script sees it. */
export class Stop extends Error {}

const used = { steps: 0, calls: 0, levels: 0 };

export function pay(steps: number): void {
  used.steps += steps;
  // Also when something was charged that is no number: no script may run for nothing.
  if (!(used.steps <= STEPS)) throw new Stop("Biểu thức chạy quá lâu, có thể lặp mãi không dừng");
}

/** For work on so many characters or entries. */
export function payFor(length: number): void {
  pay(1 + Math.floor(length / 16));
}

/** Refuses what would fill the memory. */
export function fits(length: number): void {
  if (length > LENGTH) throw new Stop("Biểu thức tạo chuỗi hoặc mảng quá dài");
}

export function enter(levels: number, steps: number): void {
  pay(steps);
  used.levels += levels;
  if (++used.calls > CALLS || used.levels > LEVELS) throw new Stop("Biểu thức gọi hàm lồng nhau quá sâu");
}

export function leave(levels: number): void {
  used.calls--;
  used.levels -= levels;
}

/** How deep calls are nested: what a caught error has to go back to. */
export const depth = () => ({ calls: used.calls, levels: used.levels });

export const returnTo = (before: ReturnType<typeof depth>): void => void Object.assign(used, before);

/**
 * Runs `work` with a budget of its own, so that its result is the same wherever it is asked for, and charges it to
 * the evaluation around it.
 */
export function metered<T>(work: () => T): T {
  const around = { ...used };
  Object.assign(used, { steps: 0, calls: 0, levels: 0 });
  try {
    return work();
  } finally {
    around.steps += used.steps;
    Object.assign(used, around);
  }
}
