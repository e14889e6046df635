import { realpathSync } from "node:fs";
import { dirname, isAbsolute, join, normalize, relative, sep } from "node:path";
import { readRecord, writeRecord } from "./settings";
import { nearestFolder } from "./window/folders";

const MAX_PATHS = 2000;

/** Why nothing may be saved in the program's data folder. */
export const OWN_FOLDER_REFUSED =
  "Thư mục này chứa dữ liệu riêng của Kivrel, tệp lưu ở đây có thể bị mất. Hãy chọn thư mục khác.";

/**
 * Replaces links and short names such as "PROGRA~1" in a path, so that it can be compared with others.
 * Windows can't do this on some drives, such as RAM disks and network drives. Then at least links are
 * replaced if possible.
 */
function realPath(path: string): string {
  for (const resolve of [realpathSync.native, realpathSync])
    try {
      return resolve(path);
    } catch {
      // If Node.js's native function fails, its other function may still work.
    }
  return path;
}

/**
 * The paths that the page may read and write: those that the user chose in a dialog or passed to the program. The
 * list is stored on disk, because the page remembers the paths of its projects and recordings between runs.
 */
export class KnownPaths {
  private readonly file: string;
  private readonly known: Set<string>;

  constructor(private readonly dataFolder: string) {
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

  /**
   * Whether the path is the program's data folder or inside it. The user mustn't save there: the program tidies the
   * folder, and whoever removes the program may delete it.
   */
  isOwn(path: string): boolean {
    const fromData = relative(realPath(this.dataFolder), realPath(nearestFolder(path)));
    return fromData.split(sep)[0] !== ".." && !isAbsolute(fromData);
  }

  /**
   * Returns the path in normalised form. Throws if the user has not chosen the path, or if the path lies in the
   * program's data folder, where the page mustn't write.
   */
  checkWritable(path: unknown): string {
    const clean = this.check(path);
    if (this.isOwn(clean)) throw new DOMException(OWN_FOLDER_REFUSED, "InvalidModificationError");
    return clean;
  }

  /** Returns the path in normalised form. Throws if the user has not chosen the path. */
  check(path: unknown): string {
    const clean = typeof path === "string" && isAbsolute(path) && !path.includes("\0") ? normalize(path) : "";
    if (clean && (this.known.has(clean) || this.known.has(dirname(clean)))) return clean;
    throw new DOMException("Tệp này chưa được chọn trong hộp thoại", "NotAllowedError");
  }
}
