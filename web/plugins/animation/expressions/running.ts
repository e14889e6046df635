import type { PropValue } from "../../../core/records";

/** Property and layer as one name: for the errors, and to see an expression that asks for itself. */
export const keyOf = (layerId: string, prop: string): string => `${layerId}|${prop}`;

export interface Result {
  value: PropValue;
  /** Why it is the keyframed value. */
  failure: string | null;
}

interface Evaluation {
  key: string;
  /** Itself and all that it has asked for. */
  needs: Set<string>;
  /** The result depends on who asks: something around it was asked for. */
  tied: boolean;
}

/** The expressions that are being evaluated, the innermost last. */
const running: Evaluation[] = [];

/**
 * What the outermost evaluation has led to so far. Without it two readings in each link of a chain would double the
 * work with every link.
 */
const known = new Map<string, Pick<Evaluation, "needs"> & { result: Result }>();

/** How many expressions wait for an answer. */
export const waiting = (): number => running.length;

export function isRunning(layerId: string, prop: string): boolean {
  const key = keyOf(layerId, prop);
  const place = running.findIndex((one) => one.key === key);
  if (place < 0) return false;
  for (const inner of running.slice(place + 1)) inner.tied = true;
  return true;
}

function tellAsking(needs: ReadonlySet<string>): void {
  const asking = running.at(-1);
  if (asking) for (const key of needs) asking.needs.add(key);
}

/** Evaluates, unless the same was asked before: the property, its `moment`, and as many waiting for it. */
export function evaluateOnce(key: string, moment: string, evaluate: () => Result): Result {
  const name = `${running.length}|${moment}|${key}`;
  const before = known.get(name);
  if (before && !running.some((one) => before.needs.has(one.key))) {
    tellAsking(before.needs);
    return before.result;
  }
  const self: Evaluation = { key, needs: new Set([key]), tied: false };
  running.push(self);
  try {
    const result = evaluate();
    if (running.length > 1 && !self.tied) known.set(name, { result, needs: self.needs });
    return result;
  } finally {
    running.pop();
    tellAsking(self.needs);
    if (!running.length) known.clear();
  }
}
