/**
 * Pending while a file is being replaced; undefined otherwise. Saving a project replaces the file from which its
 * media are read, and Windows can't replace a file that is open.
 */
let replacement: Promise<void> | undefined;
let readAborter = new AbortController();

/**
 * Waits until no file is being replaced. Long reads of media call this before each part, and keep no file open
 * between the parts.
 */
export async function mayRead(): Promise<void> {
  while (replacement) await replacement;
}

/**
 * Returns a signal that fires when a media file is about to be replaced. Anything that keeps a file open must close
 * the file then, and may open it again when `mayRead()` resolves.
 */
export const replacementSignal = (): AbortSignal => readAborter.signal;

/**
 * Makes all readers close their media files, because one of the files is about to be replaced. Call the returned
 * function after the replacement, so that they may read again.
 */
export function announceReplacement(): () => void {
  let done = () => {};
  replacement = new Promise((resolve) => {
    done = resolve;
  });
  readAborter.abort();
  readAborter = new AbortController();
  return () => {
    replacement = undefined;
    done();
  };
}
