import { execFile, spawn } from "node:child_process";
import { accessSync, constants } from "node:fs";
import { delimiter, join } from "node:path";
import { startFolder } from "./folders";

interface RunOptions {
  env?: NodeJS.ProcessEnv;
  /**
   * Some dialog programs exit with code 1 both when the user cancels and when they fail. This function tells the two
   * cases apart by the program's error output.
   */
  cancelled?(errorOutput: string): boolean;
  /** Ends the program when it is aborted. This counts as cancelled by the user. */
  ended?: AbortSignal;
}

/**
 * Runs a program of the system and returns its output, or null if the user cancelled. Values are passed as separate
 * arguments, so they can't be run as commands.
 */
export function runProgram(
  program: string,
  args: string[],
  { env, cancelled = () => true, ended }: RunOptions = {},
): Promise<string | null> {
  const options = {
    cwd: startFolder(),
    env: { ...process.env, LANGUAGE: "vi", ...env },
    maxBuffer: 1 << 20,
    signal: ended,
  };
  return new Promise((done, fail) => {
    execFile(program, args, options, (error, output, errorOutput) => {
      if (!error) done(output.replace(/\r?\n$/, "") || null);
      else if (ended?.aborted || (error.code === 1 && cancelled(errorOutput))) done(null);
      else fail(error);
    });
  });
}

export function isInstalled(program: string): boolean {
  return (process.env.PATH ?? "").split(delimiter).some((folder) => {
    try {
      accessSync(join(folder, program), constants.X_OK);
      return folder !== "";
    } catch {
      return false;
    }
  });
}

const OPENERS: Partial<Record<NodeJS.Platform, string[]>> = {
  darwin: ["open"],
  win32: ["rundll32.exe", "url.dll,FileProtocolHandler"],
};

/**
 * Milliseconds after which a link counts as opened, even if the program that opens links is still running. If no
 * browser was open, this program may start one and run until the user closes that browser.
 */
const OPENER_TIMEOUT_MS = 3000;

export function openLink(url: string): Promise<void> {
  const [program = "", ...args] = OPENERS[process.platform] ?? ["xdg-open"];
  return new Promise((done, fail) => {
    const child = spawn(program, [...args, url], { cwd: startFolder(), stdio: "ignore", detached: true });
    child.unref();
    child.once("error", fail);
    child.once("exit", (code) => (code ? fail(new Error(`${program}: ${code}`)) : done()));
    setTimeout(done, OPENER_TIMEOUT_MS).unref();
  });
}
