import { App } from "../../core/app";

/** What is over by then needs no notice. */
const SHORT = 400;

/** Shows a progress box over the window when work that the user waits for takes longer. */
export async function patiently<T>(title: string, work: Promise<T>): Promise<T> {
  let box: { close(): void } | undefined;
  const timer = setTimeout(() => {
    box = App.ProjectFile.progress(title);
  }, SHORT);
  try {
    return await work;
  } finally {
    clearTimeout(timer);
    box?.close();
  }
}
