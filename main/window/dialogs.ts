import { dirname, join } from "node:path";
import type { DialogFilter } from "../bridge-types";
import type { PathChoice } from "./api";
import { installed, run } from "./system";

/** The system's own dialogs for a place to write to, which a browser cannot give with its path. */
export interface PathDialogs {
  save(choice: PathChoice): Promise<string | null>;
  folder(choice: PathChoice): Promise<string | null>;
}

const named = (filters: DialogFilter[]) => filters.filter(({ extensions }) => extensions.length > 0);

function patterns({ extensions }: DialogFilter, anyCase: boolean): string[] {
  return extensions.flatMap((ext) => {
    if (ext === "*") return ["*"];
    return anyCase ? [`*.${ext}`] : [`*.${ext.toLowerCase()}`, `*.${ext.toUpperCase()}`];
  });
}

const zenity: PathDialogs = {
  save: ({ start, filters }) =>
    run("zenity", [
      "--file-selection",
      "--save",
      "--confirm-overwrite",
      "--title=Lưu thành",
      `--filename=${start}`,
      ...named(filters).map(
        (filter) =>
          `--file-filter=${filter.name.replaceAll("|", " ")} | ${patterns(filter, false).join(" ")}`,
      ),
    ]),
  folder: ({ start }) =>
    run("zenity", [
      "--file-selection",
      "--directory",
      "--title=Chọn thư mục",
      `--filename=${join(start, "/")}`,
    ]),
};

const kdialog: PathDialogs = {
  save: ({ start, filters }) => {
    const lines = named(filters).map((filter) => `${patterns(filter, false).join(" ")}|${filter.name}`);
    return run("kdialog", ["--title", "Lưu thành", "--getsavefilename", start, lines.join("\n")]);
  },
  folder: ({ start }) => run("kdialog", ["--title", "Chọn thư mục", "--getexistingdirectory", start]),
};

const SAVE_MAC = `on run argv
  set chosen to choose file name default name (item 1 of argv) default location (POSIX file (item 2 of argv))
  return POSIX path of chosen
end run`;
const FOLDER_MAC = `on run argv
  return POSIX path of (choose folder default location (POSIX file (item 1 of argv)))
end run`;

const mac: PathDialogs = {
  save: ({ start }) =>
    run("osascript", ["-e", SAVE_MAC, start.slice(dirname(start).length + 1), dirname(start)]),
  folder: async ({ start }) =>
    (await run("osascript", ["-e", FOLDER_MAC, start]))?.replace(/\/$/, "") ?? null,
};

/** Reads what it needs from the environment; the text itself never changes. */
const SAVE_WINDOWS = `Add-Type -AssemblyName System.Windows.Forms
[Console]::OutputEncoding = [Text.Encoding]::UTF8
$owner = New-Object System.Windows.Forms.Form -Property @{ TopMost = $true }
$dialog = New-Object System.Windows.Forms.SaveFileDialog
$dialog.InitialDirectory = [IO.Path]::GetDirectoryName($env:KIVREL_START)
$dialog.FileName = [IO.Path]::GetFileName($env:KIVREL_START)
$dialog.Filter = $env:KIVREL_FILTER
if ($dialog.ShowDialog($owner) -ne "OK") { exit 1 }
[Console]::Write($dialog.FileName)`;
const FOLDER_WINDOWS = `Add-Type -AssemblyName System.Windows.Forms
[Console]::OutputEncoding = [Text.Encoding]::UTF8
$owner = New-Object System.Windows.Forms.Form -Property @{ TopMost = $true }
$dialog = New-Object System.Windows.Forms.FolderBrowserDialog -Property @{ SelectedPath = $env:KIVREL_START }
if ($dialog.ShowDialog($owner) -ne "OK") { exit 1 }
[Console]::Write($dialog.SelectedPath)`;

function powershell(script: string, env: Record<string, string>): Promise<string | null> {
  const code = Buffer.from(script, "utf16le").toString("base64");
  return run("powershell.exe", ["-NoProfile", "-STA", "-EncodedCommand", code], env);
}

const windows: PathDialogs = {
  save: ({ start, filters }) => {
    const filter = named(filters).flatMap((one) => [
      one.name.replaceAll("|", " "),
      patterns(one, true).join(";"),
    ]);
    return powershell(SAVE_WINDOWS, { KIVREL_START: start, KIVREL_FILTER: filter.join("|") });
  },
  folder: ({ start }) => powershell(FOLDER_WINDOWS, { KIVREL_START: start }),
};

/** Undefined where no known program can ask; the page then uses the browser's own way of saving. */
export function findPathDialogs(): PathDialogs | undefined {
  if (process.platform === "win32") return windows;
  if (process.platform === "darwin") return mac;
  if (installed("zenity")) return zenity;
  return installed("kdialog") ? kdialog : undefined;
}
