import { spawn } from "node:child_process";
import { createHash } from "node:crypto";
import { existsSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";
import { alone } from "./alone.mjs";

export const ROOT = join(dirname(fileURLToPath(import.meta.url)), "../..");

/** While this file exists, another start of the program installs packages or builds. */
const LOCK_FILE = join(ROOT, ".cache/setup.lock");

/** List of the installed packages, which npm writes when it has finished. */
const INSTALLED_PACKAGES = "node_modules/.package-lock.json";

/** Runs a program and resolves with its exit status. */
function run(command, args, options = {}) {
  const child = spawn(command, args, { cwd: ROOT, stdio: "inherit", ...options });
  return new Promise((done) => {
    child.once("error", (error) => {
      console.error(error.message);
      done(1);
    });
    child.once("exit", (code) => done(code ?? 1));
  });
}

/** Runs a script from node_modules with this version of Node.js. Ends this process if the script fails. */
export async function tool(script, ...args) {
  const status = await run(process.execPath, [join(ROOT, "node_modules", script), ...args]);
  if (status !== 0) process.exit(status);
}

/**
 * Runs npm. On Windows npm is a batch file, which only a shell can run; it is called without its path, because the
 * shell would split the path at spaces.
 */
function npm(...args) {
  const self = process.env.npm_execpath ?? "";
  if (self.endsWith("npm-cli.js")) return run(process.execPath, [self, ...args]);
  return run("npm", args, { shell: process.platform === "win32" });
}

/**
 * Does the work if it is needed. Another start of the program may be doing it already: then waits for it. The program
 * also starts from a folder in which it can't write, if nothing is to be done.
 */
async function onceIfNeeded(isNeeded, work) {
  if (isNeeded()) await alone(LOCK_FILE, async () => isNeeded() && (await work()));
}

const packagesIn = (list) => JSON.parse(readFileSync(join(ROOT, list), "utf8")).packages;

/** Whether packages are missing or have another version. Packages for other operating systems aren't installed. */
function arePackagesOutdated() {
  if (!existsSync(join(ROOT, INSTALLED_PACKAGES))) return true;
  const installed = packagesIn(INSTALLED_PACKAGES);
  return Object.entries(packagesIn("package-lock.json")).some(
    ([path, { version, optional }]) =>
      path && installed[path]?.version !== version && !(optional && !installed[path]),
  );
}

/** Installs the packages that the program needs, unless they are there. Resolves with false if that fails. */
async function installPackages() {
  await onceIfNeeded(arePackagesOutdated, () => {
    console.log("Installing packages …");
    return npm("ci", "--no-audit", "--no-fund");
  });
  return !arePackagesOutdated();
}

/** Installs the packages that the program needs, unless they are there. Ends this process if that fails. */
export async function needPackages() {
  if (!(await installPackages())) process.exit(1);
}

const SOURCES = [
  "web",
  "main",
  "scripts/lib",
  "package-lock.json",
  "package.json",
  "vite.config.ts",
  "vite.main.config.ts",
];

/** Returns a line for each source file with its size and time. */
function describe(path) {
  const full = join(ROOT, path);
  if (!existsSync(full)) return [];
  const stat = statSync(full);
  if (stat.isDirectory())
    return readdirSync(full)
      .sort()
      .flatMap((name) => describe(`${path}/${name}`));
  return [`${path} ${stat.size} ${Math.floor(stat.mtimeMs / 1000)}`];
}

const describeSources = () => createHash("sha256").update(SOURCES.flatMap(describe).join("\n")).digest("hex");

/**
 * Tells from which sources the last build was made. The times alone don't tell whether a build is outdated: unpacked
 * files of a new version may be older than the last build, and the clock may have been set back.
 */
const BUILT_FROM = join(ROOT, "dist/built-from.txt");
const BUILT_FILES = ["dist/web/offline-files.js", "dist/main/index.js"].map((file) => join(ROOT, file));

async function buildAll() {
  const sources = describeSources();
  // If the build breaks off, for example because another program uses one of the old files, some of them are gone. The
  // next start must notice that.
  rmSync(BUILT_FROM, { force: true });
  await tool("vite/bin/vite.js", "build", "--logLevel", "warn");
  if (existsSync(join(ROOT, "main/index.ts")))
    await tool("vite/bin/vite.js", "build", "--config", "vite.main.config.ts", "--logLevel", "warn");
  writeFileSync(BUILT_FROM, sources);
}

export const build = () => alone(LOCK_FILE, buildAll);

const isBuilt = () => [BUILT_FROM, ...BUILT_FILES].every(existsSync);
const isBuildOutdated = () => !isBuilt() || readFileSync(BUILT_FROM, "utf8") !== describeSources();

/** Builds the program if a source file has changed since the last build. */
export const needBuild = () =>
  onceIfNeeded(isBuildOutdated, async () => {
    console.log("Building …");
    await buildAll();
  });

/**
 * Makes the program ready to start. If the packages of a new version can't be installed, for example without a network,
 * the last build stays: the users still get to their work.
 */
export async function prepareStart() {
  if (await installPackages()) await needBuild();
  else if (isBuilt()) console.log("The new version can't be built now. The last one starts.");
  else process.exit(1);
}
