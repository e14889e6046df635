/**
 * Returns a function that runs asynchronous tasks one after another. A task starts when the previous one has ended,
 * even if that one failed.
 */
export function takingTurns(): <T>(work: () => Promise<T>) => Promise<T> {
  let last: Promise<unknown> = Promise.resolve();
  return (work) => {
    const run = last.then(work);
    last = run.catch(() => {});
    return run;
  };
}
