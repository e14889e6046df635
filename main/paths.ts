import { dirname, isAbsolute, join, normalize } from "node:path";
import { readRecord, writeRecord } from "./settings";

const MAX_PATHS = 2000;

/**
 * The paths that the page may read and write: those that the user chose in a dialog or passed to the program. The
 * list is stored on disk, because the page remembers the paths of its projects and recordings between runs.
 */
export class KnownPaths {
  private readonly file: string;
  private readonly known: Set<string>;

  constructor(dataFolder: string) {
    this.file = join(dataFolder, "paths.json");
    const { paths } = readRecord(this.file);
    this.known = new Set(Array.isArray(paths) ? paths.filter((path) => typeof path === "string") : []);
  }

  /**
   * Allows the page to read and write a file. If the path is a folder, the page may also use the files directly
   * inside the folder.
   */
  add(path: string): void {
    const clean = normalize(path);
    this.known.delete(clean);
    this.known.add(clean);
    const paths = [...this.known].slice(-MAX_PATHS);
    writeRecord(this.file, { paths });
  }

  /** Returns the folders of the allowed paths, most recent first. */
  folders(): string[] {
    return [...this.known].reverse().map((path) => dirname(path));
  }

  /** Returns the path in normalised form. Throws if the user has not chosen the path. */
  check(path: unknown): string {
    const clean = typeof path === "string" && isAbsolute(path) && !path.includes("\0") ? normalize(path) : "";
    if (clean && (this.known.has(clean) || this.known.has(dirname(clean)))) return clean;
    throw new DOMException("Tệp này chưa được chọn trong hộp thoại", "NotAllowedError");
  }
}
