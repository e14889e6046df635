import { stepsTaken } from "../core/movement";

/** Error of a wait that timed out or was aborted. */
export interface LimitError extends Error {
  timeout?: true;
  aborted?: true;
}

const failure = (message: string, mark: Partial<LimitError>): LimitError =>
  Object.assign(new Error(message), mark);

/** Milliseconds between two checks whether the program's work makes progress. */
const LOOK_INTERVAL_MS = 250;

/**
 * Calls `giveUp` when the program's work has made no progress for `limit` milliseconds. Returns a function that ends
 * the watch.
 *
 * The time is counted in checks, not read off a clock. Otherwise work would seem to stand still after the computer has
 * slept, or while the page was too busy to hear of any step.
 */
function watchForStandstill(limit: number, giveUp: () => void): () => void {
  const interval = Math.min(LOOK_INTERVAL_MS, limit);
  let steps = stepsTaken();
  let idleMs = 0;
  const timer = setInterval(() => {
    idleMs = steps === stepsTaken() ? idleMs + interval : 0;
    steps = stepsTaken();
    if (idleMs >= limit) giveUp();
  }, interval);
  return () => clearInterval(timer);
}

/**
 * Settles like `work`, but rejects if the signal fires first, or if the program makes no progress for `limit`
 * milliseconds (see `noteStep`). `work` itself continues then. A limit of 0 means no limit.
 */
export function limited<T>(
  work: Promise<T>,
  limit: number,
  message: string,
  signal?: AbortSignal | null,
): Promise<T> {
  return new Promise((resolve, reject) => {
    let endWatch = () => {};
    const settle = (act: () => void) => {
      endWatch();
      signal?.removeEventListener("abort", abort);
      act();
    };
    const abort = () => settle(() => reject(failure("Đã hủy", { aborted: true })));
    if (signal?.aborted) abort();
    else signal?.addEventListener("abort", abort);
    if (limit > 0 && Number.isFinite(limit) && !signal?.aborted) {
      endWatch = watchForStandstill(limit, () => settle(() => reject(failure(message, { timeout: true }))));
    }
    work.then(
      (value) => settle(() => resolve(value)),
      (error) => settle(() => reject(error)),
    );
  });
}
