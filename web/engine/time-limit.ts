/** What a limited wait fails with when its time is over or it is called off. */
export interface LimitError extends Error {
  timeout?: true;
  aborted?: true;
}

const failure = (message: string, mark: Partial<LimitError>): LimitError =>
  Object.assign(new Error(message), mark);

/**
 * Settles like `work`, or fails when the limit in milliseconds passes or the signal fires first. Only the waiting
 * ends then: the work itself goes on.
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
