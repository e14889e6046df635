let runningExports = 0;
let waitingTasks: (() => void)[] = [];

/** Whether an export is running. Meanwhile, other code must not move the playhead or change layers. */
export const isExporting = (): boolean => runningExports > 0;

/** Marks an export as running until the returned function is called. */
export function noteExport(): () => void {
  runningExports++;
  return () => {
    if (--runningExports) return;
    const dueTasks = waitingTasks;
    waitingTasks = [];
    for (const runTask of dueTasks) runTask();
  };
}

/** Resolves once no export runs. */
export async function exportsEnded(): Promise<void> {
  while (isExporting()) await new Promise<void>((resolve) => waitingTasks.push(resolve));
}
