import { execFile, spawn } from "node:child_process";
import { accessSync, constants } from "node:fs";
import { delimiter, join } from "node:path";

/**
 * Programs of the system get every value as an argument of its own: nothing is ever read as a command. Null: the user
 * has cancelled. These programs then end with 1, as some do when they fail; `cancelled` tells it by what they say.
 */
export function run(
  program: string,
  args: string[],
  env: NodeJS.ProcessEnv = {},
  cancelled: (said: string) => boolean = () => true,
): Promise<string | null> {
  const options = { env: { ...process.env, LANGUAGE: "vi", ...env }, maxBuffer: 1 << 20 };
  return new Promise((done, fail) => {
    execFile(program, args, options, (error, output, said) => {
      if (!error) done(output.replace(/\r?\n$/, "") || null);
      else if (error.code === 1 && cancelled(said)) done(null);
      else fail(error);
    });
  });
}

export function installed(program: string): boolean {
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

/** An opener that is still running after this long has become the browser itself. */
const OPENER_LIMIT = 3000;

export function openLink(url: string): Promise<void> {
  const [program = "", ...args] = OPENERS[process.platform] ?? ["xdg-open"];
  return new Promise((done, fail) => {
    const child = spawn(program, [...args, url], { stdio: "ignore", detached: true });
    child.unref();
    child.once("error", fail);
    child.once("exit", (code) => (code ? fail(new Error(`${program}: ${code}`)) : done()));
    setTimeout(done, OPENER_LIMIT).unref();
  });
}
