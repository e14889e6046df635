import { closeFiles } from "./loading";

/**
 * Windows replaces no file that somebody reads, and saving replaces the one from which the project's media are read.
 * Set while that happens.
 */
let exchange: Promise<void> | undefined;
let reading = new AbortController();

/** Whoever reads media for long waits for this before each piece, and holds no file open in between. */
export async function mayRead(): Promise<void> {
  while (exchange) await exchange;
}

/**
 * Aborted when a file is about to be replaced. It is for reading that can't be done piece by piece, which begins anew when
 * `mayRead` answers.
 */
export const untilExchange = (): AbortSignal => reading.signal;

/** Runs work that replaces a file from which media may be read, while nobody here has it open. */
export async function exchangeFile(replace: () => Promise<void>): Promise<void> {
  const reopen = closeFiles();
  let done = () => {};
  exchange = new Promise((resolve) => {
    done = resolve;
  });
  reading.abort();
  reading = new AbortController();
  try {
    await replace();
  } finally {
    exchange = undefined;
    done();
    reopen();
  }
}
