import { mkdirSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import type { HostSettings } from "./bridge-types";

/** A small JSON object on disk; missing or damaged it reads as empty. */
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

/** Replaces the file in one step, so that a crash leaves the old one. What it holds is a convenience: a failed
 *  write is no reason to disturb the user. */
export function writeRecord(file: string, record: object): void {
  try {
    mkdirSync(dirname(file), { recursive: true, mode: 0o700 });
    writeFileSync(`${file}.new`, JSON.stringify(record, null, 2));
    renameSync(`${file}.new`, file);
  } catch {
    // The folders remembered are lost, nothing else.
  }
}

/** The host's settings file, read anew at each access. */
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

  /** An absolute folder, or undefined when there is none or it has been damaged. */
  folder(kind: "import" | "export"): string | undefined {
    const value = this.all()[kind === "import" ? "lastImportDir" : "lastExportDir"];
    return typeof value === "string" && value ? value : undefined;
  }

  rememberFolder(kind: "import" | "export", path: string): void {
    if (path) this.set(kind === "import" ? "lastImportDir" : "lastExportDir", dirname(path));
  }
}
