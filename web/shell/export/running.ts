let count = 0;
let ended: (() => void)[] = [];

/** Whether an export runs. Until it ends, the playhead and the layers belong to it. */
export const isExporting = (): boolean => count > 0;

/** Notes that an export runs, until the returned function is called. */
export function noteExport(): () => void {
  count++;
  return () => {
    if (--count) return;
    const waiting = ended;
    ended = [];
    for (const go of waiting) go();
  };
}

/** Resolves once no export runs. */
export async function exportsEnded(): Promise<void> {
  while (isExporting()) await new Promise<void>((go) => ended.push(go));
}
