import { mkdirSync, readdirSync, rmSync, statSync } from "node:fs";
import { basename, join } from "node:path";
import type { KeptProject } from "./bridge-types";

const EXTENSION = ".kivrel";
/**
 * Ids that earlier versions gave to projects: "p", the time in base 36 (here 2019 to 2029), and up to four random
 * characters. Files with other names in the folder belong to the user.
 */
const PROJECT_ID = /^p[k-n][0-9a-z]{7,11}$/;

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
      .map((name) => basename(name, EXTENSION))
      .filter((id) => PROJECT_ID.test(id))
      .map((id) => ({ id, at: statSync(this.path(id), { throwIfNoEntry: false })?.mtimeMs ?? 0 }))
      .sort((a, b) => b.at - a.at);
  }

  /**
   * Returns the path of a project's copy. Other names than ids of projects are refused, so that a name can't lead to
   * another folder or to a file of the user.
   */
  path(id: unknown): string {
    if (typeof id !== "string" || !PROJECT_ID.test(id)) throw new TypeError("Mã dự án không hợp lệ");
    return join(this.folder, id + EXTENSION);
  }

  forget(id: unknown): void {
    rmSync(this.path(id), { force: true });
  }
}
