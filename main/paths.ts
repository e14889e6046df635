import { dirname, isAbsolute, join, normalize } from "node:path";
import { readRecord, writeRecord } from "./settings";

const LIMIT = 2000;

/**
 * The paths that the page may read and write: those that the user chose in a dialog or handed to the program.
 * The list is kept between runs, because the page remembers the targets of its projects and recordings.
 */
export class KnownPaths {
  private readonly file: string;
  private readonly known: Set<string>;

  constructor(dataFolder: string) {
    this.file = join(dataFolder, "paths.json");
    const { paths } = readRecord(this.file);
    this.known = new Set(Array.isArray(paths) ? paths.filter((path) => typeof path === "string") : []);
  }

  /** A folder stands for the files directly inside it. */
  add(path: string): void {
    const clean = normalize(path);
    this.known.delete(clean);
    this.known.add(clean);
    const paths = [...this.known].slice(-LIMIT);
    writeRecord(this.file, { paths });
  }

  /** The folders of the paths, the last one first. */
  folders(): string[] {
    return [...this.known].reverse().map((path) => dirname(path));
  }

  /** The path made plain, or a refusal. */
  check(path: unknown): string {
    const clean = typeof path === "string" && isAbsolute(path) && !path.includes("\0") ? normalize(path) : "";
    if (clean && (this.known.has(clean) || this.known.has(dirname(clean)))) return clean;
    throw new DOMException("Tệp này chưa được chọn trong hộp thoại", "NotAllowedError");
  }
}
