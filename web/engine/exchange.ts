import { closeFiles } from "./loading";

/**
 * Windows replaces no file that somebody reads, and saving replaces the one from which the project's media are read.
 * Set while that happens.
 */
let exchange: Promise<unknown> | undefined;

/** Whoever reads media for long waits for this before each piece, and holds no file open in between. */
export async function mayRead(): Promise<void> {
  while (exchange) await exchange;
}

/** Runs work that replaces a file from which media may be read, while nobody here has it open. */
export async function exchangeFile(replace: () => Promise<void>): Promise<void> {
  const reopen = closeFiles();
  const work = replace();
  exchange = work.catch(() => {});
  try {
    await work;
  } finally {
    exchange = undefined;
    reopen();
  }
}
