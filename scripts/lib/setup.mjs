import { spawn } from "node:child_process";
import { createHash } from "node:crypto";
import { existsSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { cp, rename, rm } from "node:fs/promises";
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

/** Runs a script from node_modules with this version of Node.js. Resolves with its exit status. */
const runScript = (script, ...args) => run(process.execPath, [join(ROOT, "node_modules", script), ...args]);

/** Runs a script from node_modules with this version of Node.js. Ends this process if the script fails. */
export async function tool(script, ...args) {
  const status = await runScript(script, ...args);
  if (status !== 0) process.exit(status);
}

/** Waits for the work. Ends this process with a message if the work fails. */
async function orExit(work) {
  try {
    await work;
  } catch (error) {
    console.error(error.message);
    process.exit(1);
  }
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
 * Runs `work` if `isNeeded` returns true. If another start of the program is already doing this work, waits for it
 * instead. If nothing is to be done, no lock file is written, so the program also starts from a read-only folder.
 */
async function onceIfNeeded(isNeeded, work) {
  if (isNeeded()) await alone(LOCK_FILE, async () => isNeeded() && (await work()));
}

const packagesIn = (list) => JSON.parse(readFileSync(join(ROOT, list), "utf8")).packages;

/** Returns the installed packages. There are none if npm was interrupted or its list is damaged. */
function installedPackages() {
  try {
    return packagesIn(INSTALLED_PACKAGES) ?? {};
  } catch {
    return {};
  }
}

/** Whether packages are missing or have another version. Packages for other operating systems aren't installed. */
function arePackagesOutdated() {
  const installed = installedPackages();
  return Object.entries(packagesIn("package-lock.json")).some(
    ([path, { version, optional }]) =>
      path && installed[path]?.version !== version && !(optional && !installed[path]),
  );
}

/**
 * Options for npm if an earlier build of the program exists. Without a network, npm would try again for almost two
 * minutes. The user can start the earlier build at once, and the next start installs the missing packages.
 */
const NO_RETRIES = ["--fetch-retries=0"];

/** Installs the packages that the program needs, unless they are there. Rejects if that fails. */
async function installPackages(...options) {
  await onceIfNeeded(arePackagesOutdated, () => {
    console.log("Installing packages …");
    return npm("ci", "--no-audit", "--no-fund", ...options);
  });
  if (arePackagesOutdated()) throw new Error("The packages could not be installed.");
}

/** Installs the packages that the program needs, unless they are there. Ends this process if that fails. */
export const needPackages = () => orExit(installPackages());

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
 * This file tells from which sources the last build was made. The times alone don't tell whether a build is outdated:
 * unpacked files of a new version may be older than the last build, and the clock may have been set back.
 */
const BUILT_FROM = join(ROOT, "dist/built-from.txt");
const BUILT_FILES = ["dist/web/offline-files.js", "dist/main/index.js"].map((file) => join(ROOT, file));

/** Builds one part of the program into a new folder beside its last build. */
async function buildBeside(target, ...config) {
  const folder = join(ROOT, `dist/${target}-new`);
  const options = [...config, "--outDir", folder, "--emptyOutDir", "--logLevel", "warn"];
  const status = await runScript("vite/bin/vite.js", "build", ...options);
  if (status !== 0) throw new Error("The program could not be built.");
}

async function replaceLastBuild(target) {
  const folder = join(ROOT, "dist", target);
  await rm(folder, { recursive: true, force: true, maxRetries: 10 });
  // Windows doesn't rename a folder while a virus scanner reads one of its files.
  await rename(`${folder}-new`, folder).catch(() => cp(`${folder}-new`, folder, { recursive: true }));
  await rm(`${folder}-new`, { recursive: true, force: true }).catch(() => {});
}

/** Builds the program. If that fails, for example because the disk is full, the last build stays. */
async function buildAll() {
  const sources = describeSources();
  await buildBeside("web");
  await buildBeside("main", "--config", "vite.main.config.ts");
  // If replacing the last build fails halfway, for example because another program uses one of its files, the next
  // start must notice that the build is incomplete. So this file is deleted first, and written again at the end.
  rmSync(BUILT_FROM, { force: true });
  await replaceLastBuild("web");
  await replaceLastBuild("main");
  writeFileSync(BUILT_FROM, sources);
}

export const build = () => orExit(alone(LOCK_FILE, buildAll));

const isBuilt = () => [BUILT_FROM, ...BUILT_FILES].every(existsSync);
const isBuildOutdated = () => !isBuilt() || readFileSync(BUILT_FROM, "utf8") !== describeSources();

const buildIfNeeded = () =>
  onceIfNeeded(isBuildOutdated, async () => {
    console.log("Building …");
    await buildAll();
  });

/** Builds the program if a source file has changed since the last build. */
export const needBuild = () => orExit(buildIfNeeded());

/**
 * Makes the program ready to start. If a new version can't be installed or built, for example without a network or in a
 * folder that is read-only, the last build stays, so that the users can still work.
 */
export async function prepareStart() {
  try {
    await installPackages(...(isBuilt() ? NO_RETRIES : []));
    await buildIfNeeded();
  } catch (error) {
    console.error(error.message);
    if (!isBuilt()) process.exit(1);
    console.log("The new version can't be built now. The last one starts.");
  }
}
