import { type ChildProcess, spawn } from "node:child_process";
import { existsSync } from "node:fs";
import { join } from "node:path";
import type { Readable, Writable } from "node:stream";
import { readRecord, writeRecord } from "../settings";
import { Pipe } from "./pipe";
import { HOST, ORIGIN } from "./server";

export interface Browser {
  pipe: Pipe;
  /** Resolves when the browser's process has ended. */
  ended: Promise<void>;
  stop(): Promise<void>;
  kill(): void;
}

/** Hardware for films; pages that are covered or in the background run at full speed. */
const SPEED = [
  "--enable-accelerated-video-decode",
  "--enable-features=PlatformHEVCDecoderSupport,MediaFoundationD3D11VideoCapture",
  "--autoplay-policy=no-user-gesture-required",
  "--disable-renderer-backgrounding",
  "--disable-background-timer-throttling",
  "--disable-backgrounding-occluded-windows",
];

const QUIET = [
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
 * On Windows browsers may start themselves anew, without the channel to the host: with fewer rights when an
 * administrator's console has started them, or, of one vendor, without a compatibility mode.
 */
const SAME_PROCESS = ["--do-not-de-elevate", "--edge-skip-compat-layer-relaunch"];

/** What has no switch: no offers to translate or to keep passwords, no spell checking. */
const PREFERENCES = {
  translate: { enabled: false },
  credentials_enable_service: false,
  browser: { enable_spellchecking: false },
};

/**
 * Some minutes after its start a browser whose disk is nearly full deletes what pages have stored. It spares those that
 * may store for good, and looks for that in its profile only: a permission given by command doesn't count.
 */
const LASTING = "durable_storage";

type Tree = { [name: string]: Tree | undefined };

function prepareProfile(folder: string): void {
  const file = join(folder, "Default", "Preferences");
  const known = existsSync(file);
  const all = (known ? readRecord(file) : PREFERENCES) as Tree;
  const exceptions = all.profile?.content_settings?.exceptions ?? {};
  const page = `${ORIGIN}:80,*`;
  // A profile that can't be read is the browser's own business.
  if (exceptions[LASTING]?.[page] || !Object.keys(all).length) return;
  const lasting = { ...exceptions[LASTING], [page]: { setting: 1 } };
  const settings = { ...all.profile?.content_settings, exceptions: { ...exceptions, [LASTING]: lasting } };
  writeRecord(file, { ...all, profile: { ...all.profile, content_settings: settings } });
}

/**
 * How the editor's address reaches our server. As a proxy the server is found without any warning bar; where
 * a company's policy fixes the proxy, the address is mapped instead, which shows one.
 */
export type Route = "proxy" | "map";

function route(kind: Route, port: number): string[] {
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
  // The browser refuses to run its sandbox as root, and only then is it left out. The second switch keeps the bar
  // about it from covering the editor.
  const root = process.platform === "linux" && process.getuid?.() === 0;
  const child = spawn(
    program,
    [
      "--remote-debugging-pipe",
      `--user-data-dir=${profile}`,
      ...route(kind, port),
      ...SPEED,
      ...graphics,
      ...QUIET,
      ...(root ? ["--no-sandbox", "--test-type"] : []),
      ...(process.platform === "win32" ? SAME_PROCESS : []),
      "--window-size=1600,950",
      `--app=${ORIGIN}/boot`,
    ],
    {
      stdio: ["ignore", "ignore", "ignore", "pipe", "pipe"],
      env: { ...process.env, LANGUAGE: "vi" },
      // What ends a terminal reaches the host alone, so that the page is still there to store its work.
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
      // The reply may be lost when the browser goes first.
      await Promise.race([pipe.send("Browser.close").catch(() => {}), ended]);
      const late = setTimeout(() => child.kill(), 5000);
      await ended;
      clearTimeout(late);
    },
  };
}

function end(child: ChildProcess): Promise<void> {
  return new Promise((done) => {
    child.once("exit", () => done());
    child.once("error", () => done());
  });
}
