import { spawnSync } from "node:child_process";
import { accessSync, constants, existsSync } from "node:fs";
import { homedir } from "node:os";
import { delimiter, join } from "node:path";

const LINUX_PROGRAMS = [
  "google-chrome-stable",
  "google-chrome",
  "microsoft-edge-stable",
  "brave-browser",
  "vivaldi-stable",
  "chromium",
  "chromium-browser",
];
const MAC_APPS = ["Google Chrome", "Microsoft Edge", "Brave Browser", "Vivaldi", "Chromium"];
const WINDOWS_PATHS = [
  "Google\\Chrome\\Application\\chrome.exe",
  "Microsoft\\Edge\\Application\\msedge.exe",
  "BraveSoftware\\Brave-Browser\\Application\\brave.exe",
  "Vivaldi\\Application\\vivaldi.exe",
  "Chromium\\Application\\chrome.exe",
];

function candidates() {
  if (process.platform === "darwin") {
    const folders = ["/Applications", join(homedir(), "Applications")];
    return MAC_APPS.flatMap((name) => folders.map((dir) => join(dir, `${name}.app`, "Contents/MacOS", name)));
  }
  if (process.platform === "win32") {
    const env = process.env;
    const folders = [env.ProgramFiles, env["ProgramFiles(x86)"], env.LOCALAPPDATA].filter(Boolean);
    return WINDOWS_PATHS.flatMap((tail) => folders.map((dir) => join(dir, tail)));
  }
  const path = (process.env.PATH ?? "").split(delimiter).filter(Boolean);
  return snapLast(LINUX_PROGRAMS.flatMap((name) => path.map((dir) => join(dir, name))));
}

/** Moves Snap packages to the end. Their sandbox may block access to the folder with the desktop window's data. */
const snapLast = (files) => [
  ...files.filter((file) => !file.startsWith("/snap/")),
  ...files.filter((file) => file.startsWith("/snap/")),
];

function runnable(file) {
  try {
    accessSync(file, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}

/** Returns the installed Chromium-family browsers in order of preference, starting with the one in KIVREL_BROWSER. */
export function findBrowsers() {
  const own = process.env.KIVREL_BROWSER;
  return [...(own ? [own] : []), ...candidates()].filter(runnable);
}

/** Returns the preferred browser, or undefined if none is installed. */
export function findBrowser() {
  return findBrowsers()[0];
}

/**
 * Installs Debian packages. Returns false if the system isn't Debian, or this process isn't root, or the installation
 * fails.
 */
function installDebianPackages(...names) {
  if (process.platform !== "linux" || process.getuid?.() !== 0 || !existsSync("/usr/bin/apt-get"))
    return false;
  console.log(`Installing ${names.join(", ")} …`);
  const env = { ...process.env, DEBIAN_FRONTEND: "noninteractive" };
  const apt = (...args) =>
    spawnSync("apt-get", args, { stdio: ["ignore", "ignore", "inherit"], env }).status === 0;
  return apt("update", "-qq") && apt("install", "-y", "-qq", "--no-install-recommends", ...names);
}

/**
 * Returns the path of a browser. If none is found, tries to install one, and otherwise ends the process with a
 * message.
 */
export function needBrowser() {
  const found = findBrowser() ?? (installDebianPackages("chromium") ? findBrowser() : undefined);
  if (found) return found;
  console.error(
    "Please install a Chromium-family browser (for example Chromium, Chrome or Edge) and try again.",
  );
  process.exit(1);
}

/**
 * The Debian packages that provide a virtual screen, by the program that each contains. Tests of the desktop window
 * use them on Linux, where no monitor is needed.
 */
const SCREEN_PACKAGES = { Xvfb: "xvfb", openbox: "openbox", xdotool: "xdotool" };

/**
 * Installs the programs for the virtual screen if they are missing. Ends the process with a message if that isn't
 * possible.
 */
export function needScreen() {
  if (process.platform !== "linux") return;
  const path = (process.env.PATH ?? "").split(delimiter).filter(Boolean);
  const missing = () =>
    Object.keys(SCREEN_PACKAGES).filter((program) => !path.some((dir) => runnable(join(dir, program))));
  if (missing().length === 0) return;
  installDebianPackages(...missing().map((program) => SCREEN_PACKAGES[program]));
  if (missing().length === 0) return;
  console.error(`Please install ${missing().join(", ")} and try again.`);
  process.exit(1);
}
