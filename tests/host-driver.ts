import { type ChildProcess, execFileSync, spawn } from "node:child_process";
import {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { delimiter, dirname, join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { fileURLToPath } from "node:url";
import { findBrowser } from "../scripts/lib/browser.mjs";

const BUILT = join(dirname(fileURLToPath(import.meta.url)), "../dist/main");

const EDITOR = join(BUILT, "../web");

/**
 * Script that runs the test's code in the page. It reads the code from task.json and writes the result to the host's
 * settings.
 */
const RUNNER = `<script type="module">
const run = Object.getPrototypeOf(async () => {}).constructor;
for (;;) {
  // The network may be gone for a moment.
  const task = await fetch("task.json").then((reply) => reply.json()).catch(() => ({ id: sessionStorage.done }));
  if (task.id === sessionStorage.done) { await new Promise((done) => setTimeout(done, 30)); continue; }
  sessionStorage.done = task.id;
  let result;
  try { result = { value: await run(task.code)() }; } catch (e) { result = { error: e.name + ": " + e.message }; }
  await svlNative.setSetting("result", { id: task.id, ...result });
}
</script>`;

/** Small page that is shown in place of the editor. */
const PAGE = `<!doctype html><meta charset="utf-8"><meta name="google" content="notranslate"><title>Kivrel</title>
<body style="background:#223;color:#fff"><h1>Trang thử</h1><script>document.title = "Phim"</script>${RUNNER}`;

/** Fake file dialog program. It records its arguments and its folder, and prints the answer that the test has prepared. */
const DIALOG = `#!/bin/sh
for value in "$@"; do printf '%s\\n' "$value"; done > "$HOME/dialog-arguments"
pwd > "$HOME/dialog-folder"
cat "$HOME/dialog-answer" 2>/dev/null && exit
# The user leaves the dialog open.
[ -e "$HOME/dialog-stays" ] && exec sleep 600
# A user needs a moment to answer.
sleep 0.4; exit 1
`;
/** Returns a script that starts the browser with more switches. */
const browserWith = (switches: string) => `#!/bin/sh
exec "${findBrowser()}" ${switches} "$@"
`;
/** Answers every request to share a screen with the whole screen. */
const SHARING = `"--auto-select-desktop-capture-source=Entire screen"`;
/** Draws canvases in the browser's graphics process, as machines with a graphics card do. */
const CARD = "--ignore-gpu-blocklist --enable-gpu-rasterization";
const OPENER = `#!/bin/sh
printf '%s\\n' "$@" >> "$HOME/opened-links"
`;

const DEFAULT_TIMEOUT_MS = 100_000;

/** Calls `read` until it returns a truthy value, and returns that value. */
export async function until<T>(
  read: () => T | Promise<T>,
  patience = DEFAULT_TIMEOUT_MS,
): Promise<Exclude<T, false | null | undefined>> {
  for (const start = Date.now(); Date.now() - start < patience; await pause(40)) {
    const value = await read();
    if (value) return value as Exclude<T, false | null | undefined>;
  }
  throw new Error(`Waited in vain for ${read}`);
}

/** Starts a virtual screen with a small window manager. */
export async function startScreen(): Promise<{ display: string; close(): void }> {
  const args = ["-displayfd", "3", "-screen", "0", "1400x900x24", "-nolisten", "tcp"];
  const screen = spawn("Xvfb", args, { stdio: ["ignore", "ignore", "ignore", "pipe"] });
  const number = await new Promise<string>((done) =>
    screen.stdio[3]?.once("data", (text) => done(`${text}`)),
  );
  const display = `:${number.trim()}`;
  let manager: ChildProcess | undefined;
  // On a busy computer the window manager may start before the screen is ready, and exit. It is started again then.
  const manage = () => {
    manager = spawn("openbox", { env: { ...process.env, DISPLAY: display }, stdio: "ignore" });
    manager.once("exit", () => manager && setTimeout(manage, 200));
  };
  manage();
  return {
    display,
    close: () => {
      const last = manager;
      manager = undefined;
      last?.kill();
      screen.kill();
    },
  };
}

/**
 * The built desktop program, as a user runs it. It gets its own home folder and its own screen, and tests control it
 * with real key presses.
 */
export class HostDriver {
  readonly home = mkdtempSync(join(tmpdir(), "kivrel-host-"));
  readonly data = join(this.home, ".config/Kivrel");
  private readonly program = join(this.home, "program");
  private readonly env: NodeJS.ProcessEnv;
  private tasks = 0;
  host!: ChildProcess;

  /**
   * `editor`: load the editor itself instead of a small test page. `zenity`: the system has a file dialog program.
   * `sharing`: requests to share a screen are accepted. `card`: draw on an emulated graphics card.
   */
  constructor(display: string, { editor = false, zenity = true, sharing = false, card = false } = {}) {
    const bin = join(this.home, "bin");
    mkdirSync(bin);
    if (zenity) writeFileSync(join(bin, "zenity"), DIALOG, { mode: 0o755 });
    writeFileSync(join(bin, "xdg-open"), OPENER, { mode: 0o755 });
    const browser = join(bin, "own-browser");
    const switches = [sharing && SHARING, card && CARD].filter(Boolean).join(" ");
    if (switches) writeFileSync(browser, browserWith(switches), { mode: 0o755 });
    cpSync(BUILT, this.program, { recursive: true });
    if (editor) cpSync(EDITOR, join(this.program, "web"), { recursive: true });
    else mkdirSync(join(this.program, "web"));
    writeFileSync(join(this.program, "package.json"), `{ "type": "module" }`);
    const page = join(this.program, "web/index.html");
    // The editor's security policy allows only its own script files. The test's inline script needs more rights.
    const own =
      editor && readFileSync(page, "utf8").replace("script-src", "script-src 'unsafe-inline' 'unsafe-eval'");
    writeFileSync(page, own ? own + RUNNER : PAGE);
    this.postCode("");
    this.env = {
      ...process.env,
      HOME: this.home,
      XDG_CONFIG_HOME: join(this.home, ".config"),
      PATH: bin + delimiter + process.env.PATH,
      DISPLAY: display,
      ...(switches && { KIVREL_BROWSER: browser }),
    };
  }

  /** Starts the program. The first process becomes the host; later ones hand their arguments to it and exit. */
  start(args: string[] = [], cwd = this.home): ChildProcess {
    const host = spawn(process.execPath, [join(this.program, "index.js"), ...args], {
      cwd,
      env: this.env,
      stdio: "inherit",
    });
    if (!this.host || this.host.exitCode !== null || this.host.signalCode) this.host = host;
    return host;
  }

  /** Runs code in the page and returns its result. If the page is left meanwhile, the code may never finish. */
  async run<T = unknown>(code: string, patience?: number): Promise<T> {
    const id = this.postCode(code);
    const result = await until(() => {
      const found = this.settings().result as { id: string; value?: T; error?: string } | undefined;
      return found?.id === id && found;
    }, patience);
    if (result.error) throw new Error(result.error);
    return result.value as T;
  }

  /** Runs code in the page without waiting for a result, for code that closes the page or runs on. */
  postCode(code: string): string {
    const id = `${++this.tasks}`;
    const file = join(this.program, "web/task.json");
    writeFileSync(`${file}.new`, JSON.stringify({ id, code }));
    renameSync(`${file}.new`, file);
    return id;
  }

  settings(): Record<string, unknown> {
    const file = join(this.data, "settings.json");
    return existsSync(file) ? JSON.parse(readFileSync(file, "utf8")) : {};
  }

  /** Sets the answer of the next file dialog. Null means that the user cancels. */
  answerDialog(path: string | null): void {
    const file = join(this.home, "dialog-answer");
    if (path === null) rmSync(file, { force: true });
    else writeFileSync(file, `${path}\n`);
  }

  read(name: string): string {
    const file = join(this.home, name);
    return existsSync(file) ? readFileSync(file, "utf8") : "";
  }

  /** Runs xdotool: real keys, real mouse, and queries to the window manager. */
  xdotool(...args: string[]): string {
    try {
      return execFileSync("xdotool", args, { env: this.env, encoding: "utf8", stdio: "pipe" }).trim();
    } catch {
      return "";
    }
  }

  window(title: string): Promise<string> {
    return until(() => this.xdotool("search", "--onlyvisible", "--name", title).split("\n")[0]);
  }

  async key(keys: string): Promise<void> {
    await until(() => this.xdotool("getactivewindow", "getwindowname").startsWith("Kivrel — "));
    await until(() => this.run("return document.hasFocus()"));
    this.xdotool("key", keys);
  }

  /** Presses a key, because browsers ask before closing a page only after the user has interacted with it. */
  async touch(): Promise<void> {
    await this.key("a");
    await until(() => this.run("return navigator.userActivation.hasBeenActive"));
  }

  async ended(process = this.host): Promise<number | null> {
    await until(() => process.exitCode !== null || process.signalCode);
    return process.exitCode;
  }

  async close(): Promise<void> {
    this.host.kill("SIGKILL");
    await this.ended();
    await until(() => this.browserGone());
    rmSync(this.home, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 });
  }

  /** Returns the process ids of the host and its browser, or only of those whose command line contains the text. */
  processes(text = ""): number[] {
    const all = execFileSync("ps", ["-eo", "pid,args"], { encoding: "utf8" }).split("\n");
    const own = all.filter(
      (line) => line.includes(this.home) && !line.includes("zygote") && line.includes(text),
    );
    return own.map((line) => Number.parseInt(line, 10));
  }

  browserGone(): boolean {
    const all = execFileSync("ps", ["-eo", "args"], { encoding: "utf8" });
    return !all.includes(`--user-data-dir=${this.data}`);
  }
}
