import { type ChildProcess, spawn } from "node:child_process";
import { existsSync } from "node:fs";
import { join } from "node:path";
import type { Readable, Writable } from "node:stream";
import { readRecord, writeRecord } from "../settings";
import { startFolder } from "./folders";
import { Pipe } from "./pipe";
import { HOST, ORIGIN } from "./server";

export interface Browser {
  pipe: Pipe;
  /** Resolves when the browser's process has ended. */
  ended: Promise<void>;
  stop(): Promise<void>;
  kill(): void;
}

/**
 * Switches for speed: hardware video decoding, and no slowing down of pages that are covered or in the background.
 */
const SPEED_SWITCHES = [
  "--enable-accelerated-video-decode",
  "--enable-features=PlatformHEVCDecoderSupport,MediaFoundationD3D11VideoCapture",
  "--autoplay-policy=no-user-gesture-required",
  "--disable-renderer-backgrounding",
  "--disable-background-timer-throttling",
  "--disable-backgrounding-occluded-windows",
];

const QUIET_SWITCHES = [
  "--no-first-run",
  "--no-default-browser-check",
  "--password-store=basic",
  "--disable-background-networking",
  "--disable-component-update",
  "--disable-sync",
  "--force-dark-mode",
  "--lang=vi",
  "--class=kivrel",
];

/**
 * Switches that keep Windows browsers from restarting themselves, because the restarted browser would lose its
 * connection to the host. Some browsers restart to drop administrator rights, others to leave a compatibility mode.
 */
const NO_RESTART_SWITCHES = ["--do-not-de-elevate", "--edge-skip-compat-layer-relaunch"];

/** Preferences for which there is no command line switch: no translation, no password manager, no spell checking. */
const PREFERENCES = {
  translate: { enabled: false },
  credentials_enable_service: false,
  browser: { enable_spellchecking: false },
};

/**
 * Name of the permission for persistent storage in the browser's profile. When the disk is nearly full, browsers
 * delete the data of pages that lack this permission. The browser checks only its profile for that, so granting the
 * permission at run time isn't enough.
 */
const PERSISTENT_STORAGE = "durable_storage";

type Tree = { [name: string]: Tree | undefined };

function prepareProfile(folder: string): void {
  const file = join(folder, "Default", "Preferences");
  const exists = existsSync(file);
  const all = (exists ? readRecord(file) : PREFERENCES) as Tree;
  const exceptions = all.profile?.content_settings?.exceptions ?? {};
  const page = `${ORIGIN}:80,*`;
  // If the profile's preferences can't be read, the browser has to repair them.
  if (exceptions[PERSISTENT_STORAGE]?.[page] || !Object.keys(all).length) return;
  const lasting = { ...exceptions[PERSISTENT_STORAGE], [page]: { setting: 1 } };
  const settings = {
    ...all.profile?.content_settings,
    exceptions: { ...exceptions, [PERSISTENT_STORAGE]: lasting },
  };
  writeRecord(file, { ...all, profile: { ...all.profile, content_settings: settings } });
}

/**
 * How the browser finds the editor's server. "proxy" sets the server as the browser's proxy. Company policies may
 * forbid that; "map" then maps the host name to the server, but the browser shows a warning bar about this switch.
 */
export type Route = "proxy" | "map";

function routeSwitches(kind: Route, port: number): string[] {
  return kind === "proxy"
    ? [`--proxy-server=http=127.0.0.1:${port}`, "--proxy-bypass-list=<-loopback>"]
    : [`--host-resolver-rules=MAP ${HOST}:80 127.0.0.1:${port}`];
}

export function startBrowser(
  program: string,
  profile: string,
  port: number,
  kind: Route,
  graphics: readonly string[],
): Browser {
  prepareProfile(profile);
  // Chromium refuses to start as root with its sandbox, so the sandbox is turned off for root only. `--test-type`
  // hides the warning bar about the missing sandbox.
  const root = process.platform === "linux" && process.getuid?.() === 0;
  const child = spawn(
    program,
    [
      "--remote-debugging-pipe",
      `--user-data-dir=${profile}`,
      ...routeSwitches(kind, port),
      ...SPEED_SWITCHES,
      ...graphics,
      ...QUIET_SWITCHES,
      ...(root ? ["--no-sandbox", "--test-type"] : []),
      ...(process.platform === "win32" ? NO_RESTART_SWITCHES : []),
      "--window-size=1600,950",
      `--app=${ORIGIN}/boot`,
    ],
    {
      cwd: startFolder(),
      stdio: ["ignore", "ignore", "ignore", "pipe", "pipe"],
      env: { ...process.env, LANGUAGE: "vi" },
      // In a process group of its own, the browser isn't ended by Ctrl+C in the terminal. The signal reaches only the
      // host, and the page can still save its work.
      detached: process.platform !== "win32",
    },
  );
  const pipe = new Pipe(child.stdio[3] as Writable, child.stdio[4] as Readable);
  const ended = end(child);
  return {
    pipe,
    ended,
    kill: () => void child.kill(),
    stop: async () => {
      // The browser may end before it has answered the command.
      await Promise.race([pipe.send("Browser.close").catch(() => {}), ended]);
      const timeout = setTimeout(() => child.kill(), 5000);
      await ended;
      clearTimeout(timeout);
    },
  };
}

function end(child: ChildProcess): Promise<void> {
  return new Promise((done) => {
    child.once("exit", () => done());
    child.once("error", () => done());
  });
}
