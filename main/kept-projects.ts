import { mkdirSync, readdirSync, rmSync, statSync } from "node:fs";
import { basename, join } from "node:path";
import type { KeptProject } from "./bridge-types";

const EXTENSION = ".kivrel";

/**
 * Backup copies of recent projects. Earlier versions of the program made them when projects were still kept in the
 * browser's storage.
 */
export class KeptProjects {
  private readonly folder: string;

  constructor(dataFolder: string) {
    this.folder = join(dataFolder, "projects");
  }

  /** Returns the backup copies of projects, newest first. */
  list(): KeptProject[] {
    mkdirSync(this.folder, { recursive: true, mode: 0o700 });
    return readdirSync(this.folder)
      .filter((name) => name.endsWith(EXTENSION))
      .map((name) => ({
        id: basename(name, EXTENSION),
        at: statSync(join(this.folder, name), { throwIfNoEntry: false })?.mtimeMs ?? 0,
      }))
      .sort((a, b) => b.at - a.at);
  }

  /**
   * Returns the path of a project's copy. Ids other than letters, digits and "_" are refused, so that an id can't
   * lead to another folder.
   */
  path(id: unknown): string {
    if (typeof id !== "string" || !/^\w{1,64}$/.test(id)) throw new TypeError("Mã dự án không hợp lệ");
    return join(this.folder, id + EXTENSION);
  }

  forget(id: unknown): void {
    rmSync(this.path(id), { force: true });
  }
}
