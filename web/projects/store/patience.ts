import { App } from "../../core/app";

/** Milliseconds before the progress box appears. */
const BOX_DELAY_MS = 400;

/** Waits for the work, and shows a progress box if the work takes longer than `BOX_DELAY_MS`. */
export async function withProgress<T>(title: string, work: Promise<T>): Promise<T> {
  let box: { close(): void } | undefined;
  const timer = setTimeout(() => {
    box = App.ProjectFile.progress(title);
  }, BOX_DELAY_MS);
  try {
    return await work;
  } finally {
    clearTimeout(timer);
    box?.close();
  }
}
