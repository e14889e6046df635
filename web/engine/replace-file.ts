import { announceReplacement } from "./exchange";
import { closeFiles } from "./loading";

/** Runs `replace`, which replaces a file from which media may be read. All media files are closed meanwhile. */
export async function replaceMediaFile(replace: () => Promise<void>): Promise<void> {
  const reopen = closeFiles();
  const done = announceReplacement();
  try {
    await replace();
  } finally {
    done();
    reopen();
  }
}
