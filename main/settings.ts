import { mkdirSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import type { HostSettings } from "./bridge-types";

/** Reads a JSON object from a file. Returns an empty object if the file is missing or damaged. */
export function readRecord(file: string): Record<string, unknown> {
  try {
    const value: unknown = JSON.parse(readFileSync(file, "utf8"));
    return value && typeof value === "object" && !Array.isArray(value)
      ? (value as Record<string, unknown>)
      : {};
  } catch {
    return {};
  }
}

/**
 * Writes a JSON object to a file. The file is replaced in one step, so the old content survives a crash. Errors are
 * ignored, because these files only store conveniences such as the last folder.
 */
export function writeRecord(file: string, record: object): void {
  try {
    mkdirSync(dirname(file), { recursive: true, mode: 0o700 });
    writeFileSync(`${file}.new`, JSON.stringify(record, null, 2));
    renameSync(`${file}.new`, file);
  } catch {
    // If the file can't be written, the program only forgets conveniences such as the last folder.
  }
}

/**
 * The names of the settings that contain the last folder of each kind of dialog. In an "output" dialog, the
 * user chooses a folder to which the program may write, for example for recordings.
 */
const FOLDERS = { import: "lastImportDir", export: "lastExportDir", output: "lastOutputDir" } as const;
type FolderKind = keyof typeof FOLDERS;

/** The host's settings. The file is read again on each access. */
export class Settings {
  private readonly file: string;

  constructor(dataFolder: string) {
    this.file = join(dataFolder, "settings.json");
  }

  all(): HostSettings {
    return readRecord(this.file);
  }

  set(key: string, value: unknown): HostSettings {
    writeRecord(this.file, { ...this.all(), [key]: value });
    return this.all();
  }

  /** Returns the last folder of this kind, or undefined if none is stored. */
  folder(kind: FolderKind): string | undefined {
    const value = this.all()[FOLDERS[kind]];
    return typeof value === "string" && value ? value : undefined;
  }

  /** Remembers the folder of the chosen file `path`. For "output", `path` is the chosen folder itself. */
  rememberFolder(kind: FolderKind, path: string): void {
    if (path) this.set(FOLDERS[kind], kind === "output" ? path : dirname(path));
  }
}
