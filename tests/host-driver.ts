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

/** Runs the pieces of code that the test lays beside the page, and leaves each result in the host's settings. */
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

/** The page in place of the editor. */
const PAGE = `<!doctype html><meta charset="utf-8"><meta name="google" content="notranslate"><title>Kivrel</title>
<body style="background:#223;color:#fff"><h1>Trang thử</h1><script>document.title = "Phim"</script>${RUNNER}`;

/** Stands in for the system's dialog program: notes its arguments and answers what the test has laid down. */
const DIALOG = `#!/bin/sh
for value in "$@"; do printf '%s\\n' "$value"; done > "$HOME/dialog-arguments"
cat "$HOME/dialog-answer" 2>/dev/null && exit
# As long as a hand needs.
sleep 0.4; exit 1
`;
/** The browser with further switches. */
const browserWith = (switches: string) => `#!/bin/sh
exec "${findBrowser()}" ${switches} "$@"
`;
/** Whoever asks for a screen gets all of it. */
const SHARING = `"--auto-select-desktop-capture-source=Entire screen"`;
/** Canvases lie in the graphics process, as they do on machines with a graphics card. */
const CARD = "--ignore-gpu-blocklist --enable-gpu-rasterization";
const OPENER = `#!/bin/sh
printf '%s\\n' "$@" >> "$HOME/opened-links"
`;

const PATIENCE = 100_000;

/** Waits until the value is there. */
export async function until<T>(
  read: () => T | Promise<T>,
  patience = PATIENCE,
): Promise<Exclude<T, false | null | undefined>> {
  for (const start = Date.now(); Date.now() - start < patience; await pause(40)) {
    const value = await read();
    if (value) return value as Exclude<T, false | null | undefined>;
  }
  throw new Error(`Waited in vain for ${read}`);
}

/** A screen of its own with a small window manager. */
export async function startScreen(): Promise<{ display: string; close(): void }> {
  const args = ["-displayfd", "3", "-screen", "0", "1400x900x24", "-nolisten", "tcp"];
  const screen = spawn("Xvfb", args, { stdio: ["ignore", "ignore", "ignore", "pipe"] });
  const number = await new Promise<string>((done) =>
    screen.stdio[3]?.once("data", (text) => done(`${text}`)),
  );
  const display = `:${number.trim()}`;
  let manager: ChildProcess | undefined;
  // On a busy computer it may come before the screen can take it.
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

/** The built host as a user of its own runs it: own home folder, own screen, real keys. */
export class HostDriver {
  readonly home = mkdtempSync(join(tmpdir(), "kivrel-host-"));
  readonly data = join(this.home, ".config/Kivrel");
  private readonly program = join(this.home, "program");
  private readonly env: NodeJS.ProcessEnv;
  private tasks = 0;
  host!: ChildProcess;

  /**
   * `editor`: with the editor itself and not a small page in its place. `zenity`: the system has a file dialog.
   * `sharing`: the browser's own question which screen to share is answered. `card`: it draws on a graphics card, if
   * only on an imitated one.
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
    // The editor allows no scripts but its own files.
    const own =
      editor && readFileSync(page, "utf8").replace("script-src", "script-src 'unsafe-inline' 'unsafe-eval'");
    writeFileSync(page, own ? own + RUNNER : PAGE);
    this.lay("");
    this.env = {
      ...process.env,
      HOME: this.home,
      XDG_CONFIG_HOME: join(this.home, ".config"),
      PATH: bin + delimiter + process.env.PATH,
      DISPLAY: display,
      ...(switches && { KIVREL_BROWSER: browser }),
    };
  }

  /** Starts the program; the first start is the host, a later one hands over to it. */
  start(args: string[] = [], cwd = this.home): ChildProcess {
    const host = spawn(process.execPath, [join(this.program, "index.js"), ...args], {
      cwd,
      env: this.env,
      stdio: "inherit",
    });
    if (!this.host || this.host.exitCode !== null || this.host.signalCode) this.host = host;
    return host;
  }

  /** Runs code in the page and gives what it returns. A page that is being left may take the code with it. */
  async run<T = unknown>(code: string, patience?: number): Promise<T> {
    const id = this.lay(code);
    const result = await until(() => {
      const found = this.settings().result as { id: string; value?: T; error?: string } | undefined;
      return found?.id === id && found;
    }, patience);
    if (result.error) throw new Error(result.error);
    return result.value as T;
  }

  /** Code that takes the page away or waits for the test leaves no result. */
  lay(code: string): string {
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

  /** What the next dialog answers; null stands for the user's cancel. */
  answerDialog(path: string | null): void {
    const file = join(this.home, "dialog-answer");
    if (path === null) rmSync(file, { force: true });
    else writeFileSync(file, `${path}\n`);
  }

  read(name: string): string {
    const file = join(this.home, name);
    return existsSync(file) ? readFileSync(file, "utf8") : "";
  }

  /** Real keys, mouse and questions to the window manager. */
  x(...args: string[]): string {
    try {
      return execFileSync("xdotool", args, { env: this.env, encoding: "utf8", stdio: "pipe" }).trim();
    } catch {
      return "";
    }
  }

  window(title: string): Promise<string> {
    return until(() => this.x("search", "--onlyvisible", "--name", title).split("\n")[0]);
  }

  async key(keys: string): Promise<void> {
    await until(() => this.x("getactivewindow", "getwindowname").startsWith("Kivrel — "));
    await until(() => this.run("return document.hasFocus()"));
    this.x("key", keys);
  }

  /** Browsers ask only about pages that the user has touched. The key takes its time to reach the page. */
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

  /** The host and its browser's processes, or those whose command line holds the text. */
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
