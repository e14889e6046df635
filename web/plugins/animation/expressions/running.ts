import type { PropValue } from "../../../core/records";

/**
 * Returns a key for a property of a layer. Used for error messages, and to detect expressions that depend on
 * themselves.
 */
export const keyOf = (layerId: string, prop: string): string => `${layerId}|${prop}`;

export interface Result {
  value: PropValue;
  /**
   * Error message of the expression, or null if it succeeded. If it failed, `value` is the value from the keyframes.
   */
  failure: string | null;
}

interface Evaluation {
  key: string;
  /**
   * The property that this expression calculates, and all properties whose expressions it has read. Each text
   * consists of a layer id and a property name.
   */
  needs: Set<string>;
  /**
   * True if the result must not be cached, because the expression belongs to a circle of expressions that read each
   * other.
   */
  isInCircle: boolean;
}

/** The expressions that are being evaluated. The innermost is the last. */
const running: Evaluation[] = [];

/**
 * Caches the results of expressions until the outermost expression has been evaluated. Without this cache, a chain of
 * expressions that each read the next one twice would double the work with every link.
 */
const cachedResults = new Map<string, Pick<Evaluation, "needs"> & { result: Result }>();

/** Returns the number of expressions that are being evaluated. */
export const runningCount = (): number => running.length;

/**
 * Returns whether the expression of this property is still being evaluated. Reading the property would then be a
 * circular reference. In this case, `isInCircle` is set for the expressions that have started since, so that their
 * results aren't cached.
 */
export function isRunning(layerId: string, prop: string): boolean {
  const key = keyOf(layerId, prop);
  const index = running.findIndex((one) => one.key === key);
  if (index < 0) return false;
  for (const inner of running.slice(index + 1)) inner.isInCircle = true;
  return true;
}

function addNeedsToCaller(needs: ReadonlySet<string>): void {
  const caller = running.at(-1);
  if (caller) for (const key of needs) caller.needs.add(key);
}

/**
 * Evaluates an expression, or returns its cached result. The cached result would be wrong if it depends on a property
 * that is being evaluated now, because the properties then depend on each other in a circle.
 */
export function evaluateOnce(key: string, moment: string, evaluate: () => Result): Result {
  const cacheKey = `${running.length}|${moment}|${key}`;
  const cached = cachedResults.get(cacheKey);
  if (cached && !running.some((one) => cached.needs.has(one.key))) {
    addNeedsToCaller(cached.needs);
    return cached.result;
  }
  const self: Evaluation = { key, needs: new Set([key]), isInCircle: false };
  running.push(self);
  try {
    const result = evaluate();
    if (running.length > 1 && !self.isInCircle) cachedResults.set(cacheKey, { result, needs: self.needs });
    return result;
  } finally {
    running.pop();
    addNeedsToCaller(self.needs);
    if (!running.length) cachedResults.clear();
  }
}
