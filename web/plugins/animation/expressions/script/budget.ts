/**
 * Maximum number of steps in one evaluation of a script. Steps are counted instead of time, so that a script ends at
 * the same point in the viewer and in the exported film.
 */
const MAX_STEPS = 200_000;
/** Maximum length of a string in characters, and of an array in elements. */
export const MAX_LENGTH = 100_000;
const MAX_CALLS = 200;
/**
 * Maximum for the nesting depths of all running functions, added up. The depth of a function is the number of levels in
 * its syntax tree. Deeper nesting would overflow the browser's stack.
 */
const MAX_LEVELS = 4000;

/** Thrown when a script exceeds one of its limits. The script can't catch this error. */
export class BudgetExceeded extends Error {}

const usedBudget = { steps: 0, calls: 0, levels: 0 };

export function countSteps(steps: number): void {
  usedBudget.steps += steps;
  // `!(a <= b)` is also true for `NaN`, unlike `a > b`. A script whose steps became `NaN` must stop too.
  if (!(usedBudget.steps <= MAX_STEPS))
    throw new BudgetExceeded("Biểu thức chạy quá lâu, có thể lặp mãi không dừng");
}

/**
 * Counts the work on a string or array of this length towards the script's step limit. 16 characters or elements
 * count as one step.
 */
export function countStepsForLength(length: number): void {
  countSteps(1 + Math.floor(length / 16));
}

/** Rejects strings and arrays that would fill the memory. */
export function checkLength(length: number): void {
  if (length > MAX_LENGTH) throw new BudgetExceeded("Biểu thức tạo chuỗi hoặc mảng quá dài");
}

/**
 * Counts the call of a script function. `levels`: how deeply the function's code is nested. `steps`: how much the call
 * counts towards the script's step limit. `leave` must be called when the function has ended.
 */
export function enter(levels: number, steps: number): void {
  countSteps(steps);
  usedBudget.levels += levels;
  if (++usedBudget.calls > MAX_CALLS || usedBudget.levels > MAX_LEVELS)
    throw new BudgetExceeded("Biểu thức gọi hàm lồng nhau quá sâu");
}

export function leave(levels: number): void {
  usedBudget.calls--;
  usedBudget.levels -= levels;
}

/**
 * Returns the number of script functions that are running (`calls`), and how deeply their code is nested in total
 * (`levels`). If the script catches an error, `restoreDepth` resets both numbers, because the error has ended some of
 * the functions.
 */
export const depth = () => ({ calls: usedBudget.calls, levels: usedBudget.levels });

export const restoreDepth = (before: ReturnType<typeof depth>): void =>
  void Object.assign(usedBudget, before);

/**
 * Runs `work` with its own step limit, so that its result doesn't depend on how many steps the surrounding evaluation
 * has used. Afterwards, the steps of `work` also count towards the limit of the surrounding evaluation.
 */
export function withOwnBudget<T>(work: () => T): T {
  const outerBudget = { ...usedBudget };
  Object.assign(usedBudget, { steps: 0, calls: 0, levels: 0 });
  try {
    return work();
  } finally {
    outerBudget.steps += usedBudget.steps;
    Object.assign(usedBudget, outerBudget);
  }
}
