/** Error of a wait that timed out or was aborted. */
export interface LimitError extends Error {
  timeout?: true;
  aborted?: true;
}

const failure = (message: string, mark: Partial<LimitError>): LimitError =>
  Object.assign(new Error(message), mark);

/**
 * Settles like `work`, but rejects if `limit` milliseconds pass or the signal fires first. `work` itself continues
 * then. A limit of 0 means no limit.
 */
export function limited<T>(
  work: Promise<T>,
  limit: number,
  message: string,
  signal?: AbortSignal | null,
): Promise<T> {
  return new Promise((resolve, reject) => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    const settle = (act: () => void) => {
      clearTimeout(timer);
      signal?.removeEventListener("abort", abort);
      act();
    };
    const abort = () => settle(() => reject(failure("Đã hủy", { aborted: true })));
    if (signal?.aborted) abort();
    else signal?.addEventListener("abort", abort);
    if (limit > 0 && Number.isFinite(limit)) {
      timer = setTimeout(() => settle(() => reject(failure(message, { timeout: true }))), limit);
    }
    work.then(
      (value) => settle(() => resolve(value)),
      (error) => settle(() => reject(error)),
    );
  });
}
