let pending: Promise<void> | null = null;
const waiting: (() => void)[] = [];

/** Work that a press has begun and on which the next keys count, such as looking for what was clicked on. */
export function finishFirst(work: Promise<unknown>): void {
  const done = Promise.allSettled([pending, work]).then(() => {
    if (pending !== done) return;
    pending = null;
    while (waiting.length && !pending) waiting.shift()?.();
  });
  pending = done;
}

export const isBusy = (): boolean => pending !== null;

/** Runs what the user has asked for, after what they asked for before. */
export function inOrder(run: () => void): void {
  if (pending) waiting.push(run);
  else run();
}
