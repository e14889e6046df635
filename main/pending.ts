import { statSync } from "node:fs";
import { resolve } from "node:path";
import type { HostWindow } from "./window/api";

/** The project files among the arguments, as absolute paths. */
export function projectFiles(args: readonly string[], folder: string): string[] {
  return args
    .filter((arg) => /\.(kivrel|svl|json)$/i.test(arg))
    .map((arg) => resolve(folder, arg))
    .filter((path) => statSync(path, { throwIfNoEntry: false })?.isFile());
}

/** Project files on their way to the page. One that arrives while no page listens waits until it asks. */
export class PendingFiles {
  private waiting: string[] = [];
  private listener: HostWindow | undefined;

  add(paths: readonly string[]): void {
    if (this.listener) for (const path of paths) this.listener.send("svl:open-file", path);
    else this.waiting.push(...paths);
  }

  /** Hands the list over. From now on the page listens. */
  take(window: HostWindow): string[] {
    this.listener = window;
    return this.waiting.splice(0);
  }

  /** The page has been replaced by one that does not listen yet. */
  pageChanged(): void {
    this.listener = undefined;
  }
}
