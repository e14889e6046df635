let pending: Promise<void> | null = null;
const waiting: (() => void)[] = [];

/**
 * Delays later input until `work` has finished. Used when a press starts something that the next keys depend
 * on, such as finding out which layer was clicked.
 */
export function finishFirst(work: Promise<unknown>): void {
  const done = Promise.allSettled([pending, work]).then(() => {
    if (pending !== done) return;
    pending = null;
    while (waiting.length && !pending) waiting.shift()?.();
  });
  pending = done;
}

export const isBusy = (): boolean => pending !== null;

/** Runs an action of the user. If work that was passed to `finishFirst` is still running, the action waits for it. */
export function inOrder(run: () => void): void {
  if (pending) waiting.push(run);
  else run();
}
