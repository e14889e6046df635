import { statSync } from "node:fs";
import { resolve } from "node:path";
import type { HostWindow } from "./window/api";

/** Returns the existing project files among the command line arguments, as absolute paths. */
export function projectFiles(args: readonly string[], folder: string): string[] {
  return args
    .filter((arg) => /\.(kivrel|svl|json)$/i.test(arg))
    .map((arg) => resolve(folder, arg))
    .filter((path) => statSync(path, { throwIfNoEntry: false })?.isFile());
}

/**
 * Passes opened project files on to the page. Files that arrive before the page listens wait until it asks for them.
 */
export class PendingFiles {
  private waiting: string[] = [];
  private listener: HostWindow | undefined;

  add(paths: readonly string[]): void {
    if (this.listener) for (const path of paths) this.listener.send("svl:open-file", path);
    else this.waiting.push(...paths);
  }

  /** Returns the waiting files and empties the list. Later files are sent to the window's page at once. */
  takeWaiting(window: HostWindow): string[] {
    this.listener = window;
    return this.waiting.splice(0);
  }

  /**
   * Call this when a new page has been loaded. Project files that the user opens from now on are kept in `waiting`
   * until the new page asks for them.
   */
  pageChanged(): void {
    this.listener = undefined;
  }
}
