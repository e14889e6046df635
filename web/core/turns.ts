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

/**
 * Lets the page do other work. A timer would wait up to a second in a hidden page, and saving a project in the
 * background would take minutes.
 */
export function yieldToPage(): Promise<void> {
  return new Promise((resolve) => {
    const { port1, port2 } = new MessageChannel();
    port1.onmessage = () => {
      port1.close();
      resolve();
    };
    port2.postMessage(null);
  });
}
