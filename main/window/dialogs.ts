import { basename, dirname, join } from "node:path";
import type { DialogFilter } from "../bridge-types";
import type { PathChoice } from "./api";
import { nearestFolder } from "./folders";
import { isInstalled, runProgram } from "./system";

/**
 * Milliseconds. A dialog that ends without an answer sooner than this was not closed by the user: the program failed
 * to show it.
 */
const MIN_DIALOG_MS = 300;

/** Titles of the dialogs. Systems that choose the titles themselves use similar ones. */
export const TITLES = { open: "Mở tệp", save: "Lưu thành", folder: "Chọn thư mục" };

async function runDialog(program: string, args: string[], ended?: AbortSignal): Promise<string | null> {
  const start = performance.now();
  const answer = await runProgram(program, args, { ended });
  if (answer === null && !ended?.aborted && performance.now() - start < MIN_DIALOG_MS)
    throw new Error(`${program} shows no dialog`);
  return answer;
}

/** File dialogs of the operating system. The browser's own dialogs can't choose a path for saving. */
export interface PathDialogs {
  /**
   * Missing where the browser's own Open dialog works well. On Linux the browser's dialog treats a double click on a
   * file, or Enter, as a cancel.
   */
  open?(choice: PathChoice, multiple: boolean): Promise<string[]>;
  save(choice: PathChoice): Promise<string | null>;
  folder(choice: PathChoice): Promise<string | null>;
}

const nonEmptyFilters = (filters: DialogFilter[]) =>
  filters.filter(({ extensions }) => extensions.length > 0);

function patterns({ extensions }: DialogFilter, anyCase: boolean): string[] {
  return extensions.flatMap((ext) => {
    if (ext === "*") return ["*"];
    return anyCase ? [`*.${ext}`] : [`*.${ext.toLowerCase()}`, `*.${ext.toUpperCase()}`];
  });
}

/**
 * Separator between the paths that zenity prints. File names may contain spaces and "|", but practically never this
 * control character.
 */
const SEPARATOR = "\u001f";

const zenityFilters = (filters: DialogFilter[]) =>
  nonEmptyFilters(filters).map(
    (filter) => `--file-filter=${filter.name.replaceAll("|", " ")} | ${patterns(filter, false).join(" ")}`,
  );

const zenity: PathDialogs = {
  open: async ({ start, filters, ended }, multiple) => {
    const answer = await runDialog(
      "zenity",
      [
        "--file-selection",
        `--title=${TITLES.open}`,
        ...(multiple ? ["--multiple", `--separator=${SEPARATOR}`] : []),
        `--filename=${join(start, "/")}`,
        ...zenityFilters(filters),
      ],
      ended,
    );
    return answer?.split(SEPARATOR) ?? [];
  },
  save: ({ start, filters, ended }) =>
    runDialog(
      "zenity",
      [
        "--file-selection",
        "--save",
        "--confirm-overwrite",
        `--title=${TITLES.save}`,
        `--filename=${start}`,
        ...zenityFilters(filters),
      ],
      ended,
    ),
  folder: ({ start, ended }) =>
    runDialog(
      "zenity",
      ["--file-selection", "--directory", `--title=${TITLES.folder}`, `--filename=${join(start, "/")}`],
      ended,
    ),
};

const kdeFilters = (filters: DialogFilter[]) =>
  nonEmptyFilters(filters)
    .map((filter) => `${patterns(filter, false).join(" ")}|${filter.name}`)
    .join("\n");

const kdialog: PathDialogs = {
  open: async ({ start, filters, ended }, multiple) => {
    const several = multiple ? ["--multiple", "--separate-output"] : [];
    const args = ["--title", TITLES.open, ...several, "--getopenfilename", start, kdeFilters(filters)];
    return (await runDialog("kdialog", args, ended))?.split("\n") ?? [];
  },
  save: ({ start, filters, ended }) =>
    runDialog("kdialog", ["--title", TITLES.save, "--getsavefilename", start, kdeFilters(filters)], ended),
  folder: ({ start, ended }) =>
    runDialog("kdialog", ["--title", TITLES.folder, "--getexistingdirectory", start], ended),
};

const SAVE_MAC = `on run argv
  set chosen to choose file name default name (item 1 of argv) default location (POSIX file (item 2 of argv))
  return POSIX path of chosen
end run`;
const FOLDER_MAC = `on run argv
  return POSIX path of (choose folder default location (POSIX file (item 1 of argv)))
end run`;

const appleScript = (ended: AbortSignal | undefined, script: string, ...args: string[]) =>
  runProgram("osascript", ["-e", script, ...args], {
    ended,
    cancelled: (errorOutput) => errorOutput.includes("(-128)"),
  });

const mac: PathDialogs = {
  save: ({ start, ended }) => appleScript(ended, SAVE_MAC, basename(start), nearestFolder(dirname(start))),
  folder: async ({ start, ended }) =>
    (await appleScript(ended, FOLDER_MAC, nearestFolder(start)))?.replace(/\/$/, "") ?? null,
};

/** Without this first line PowerShell continues after an error and exits as if the user had cancelled. */
const BEGIN_WINDOWS = `$ErrorActionPreference = "Stop"
Add-Type -AssemblyName System.Windows.Forms`;
/**
 * Prints the path that the user chose (`$answer`) as UTF-8 bytes. Printed as text, its Vietnamese letters could be
 * lost, because PowerShell can't set the encoding of its output when it runs without a console window.
 */
const ANSWER_WINDOWS = `$bytes = [Text.Encoding]::UTF8.GetBytes($answer)
[Console]::OpenStandardOutput().Write($bytes, 0, $bytes.Length)`;

/**
 * PowerShell script for the Save dialog. Values are passed in environment variables and never inserted into the
 * script, so they can't be run as code.
 */
const SAVE_WINDOWS = `${BEGIN_WINDOWS}
$owner = New-Object System.Windows.Forms.Form -Property @{ TopMost = $true }
$dialog = New-Object System.Windows.Forms.SaveFileDialog
$dialog.InitialDirectory = [IO.Path]::GetDirectoryName($env:KIVREL_START)
$dialog.FileName = [IO.Path]::GetFileName($env:KIVREL_START)
$dialog.Filter = $env:KIVREL_FILTER
if ($dialog.ShowDialog($owner) -ne "OK") { exit 1 }
$answer = $dialog.FileName
${ANSWER_WINDOWS}`;
const FOLDER_WINDOWS = `${BEGIN_WINDOWS}
$owner = New-Object System.Windows.Forms.Form -Property @{ TopMost = $true }
$dialog = New-Object System.Windows.Forms.FolderBrowserDialog -Property @{ SelectedPath = $env:KIVREL_START }
if ($dialog.ShowDialog($owner) -ne "OK") { exit 1 }
$answer = $dialog.SelectedPath
${ANSWER_WINDOWS}`;

function powershell(
  script: string,
  env: Record<string, string>,
  ended?: AbortSignal,
): Promise<string | null> {
  const code = Buffer.from(script, "utf16le").toString("base64");
  const args = ["-NoProfile", "-STA", "-OutputFormat", "Text", "-EncodedCommand", code];
  return runProgram("powershell.exe", args, { env, ended, cancelled: (errorOutput) => !errorOutput.trim() });
}

const windows: PathDialogs = {
  save: ({ start, filters, ended }) => {
    const filter = nonEmptyFilters(filters).flatMap((one) => [
      one.name.replaceAll("|", " "),
      patterns(one, true).join(";"),
    ]);
    const there = join(nearestFolder(dirname(start)), basename(start));
    return powershell(SAVE_WINDOWS, { KIVREL_START: there, KIVREL_FILTER: filter.join("|") }, ended);
  },
  folder: ({ start, ended }) => powershell(FOLDER_WINDOWS, { KIVREL_START: nearestFolder(start) }, ended),
};

/** Returns the system's file dialogs, or undefined if no program to show them is installed. */
export function findPathDialogs(): PathDialogs | undefined {
  if (process.platform === "win32") return windows;
  if (process.platform === "darwin") return mac;
  if (isInstalled("zenity")) return zenity;
  return isInstalled("kdialog") ? kdialog : undefined;
}
