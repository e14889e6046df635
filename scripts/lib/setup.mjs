import { spawnSync } from "node:child_process";
import { existsSync, readdirSync, rmSync, statSync } from "node:fs";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";

export const ROOT = join(dirname(fileURLToPath(import.meta.url)), "../..");

const modifiedAt = (file) => (existsSync(join(ROOT, file)) ? statSync(join(ROOT, file)).mtimeMs : 0);

function newestChange(path) {
  const full = join(ROOT, path);
  if (!existsSync(full)) return 0;
  const stat = statSync(full);
  if (!stat.isDirectory()) return stat.mtimeMs;
  return Math.max(stat.mtimeMs, ...readdirSync(full).map((name) => newestChange(join(path, name))));
}

function run(command, args, options = {}) {
  const result = spawnSync(command, args, { cwd: ROOT, stdio: "inherit", ...options });
  if (result.status !== 0) process.exit(result.status ?? 1);
}

/** Runs a script from node_modules with this version of Node.js. Ends this process if the script fails. */
export function tool(script, ...args) {
  run(process.execPath, [join(ROOT, "node_modules", script), ...args]);
}

/**
 * Runs npm. On Windows npm is a batch file, which only a shell can run; it is called without its path, because the
 * shell would split the path at spaces.
 */
function npm(...args) {
  const self = process.env.npm_execpath ?? "";
  if (self.endsWith("npm-cli.js")) run(process.execPath, [self, ...args]);
  else run("npm", args, { shell: process.platform === "win32" });
}

/** Installs the packages if they are missing or older than the lock file. */
export function needPackages() {
  if (modifiedAt("node_modules/.package-lock.json") >= modifiedAt("package-lock.json")) return;
  console.log("Installing packages …");
  npm("ci", "--no-audit", "--no-fund");
}

/** The file of a build that is written last. */
const LAST_FILE = "dist/web/offline-files.js";

export function build() {
  // If the build breaks off, for example because another program uses one of the old files, some of them are gone. The
  // next start must notice that.
  rmSync(join(ROOT, LAST_FILE), { force: true });
  tool("vite/bin/vite.js", "build", "--logLevel", "warn");
  if (existsSync(join(ROOT, "main/index.ts"))) {
    tool("vite/bin/vite.js", "build", "--config", "vite.main.config.ts", "--logLevel", "warn");
  }
}

/** Builds the program if a source file is newer than the last build. */
export function needBuild() {
  const sources = [
    "web",
    "main",
    "scripts/lib",
    "package-lock.json",
    "vite.config.ts",
    "vite.main.config.ts",
  ];
  const built = Math.min(
    modifiedAt(LAST_FILE),
    existsSync(join(ROOT, "main/index.ts")) ? modifiedAt("dist/main/index.js") : Infinity,
  );
  if (built > Math.max(...sources.map(newestChange))) return;
  console.log("Building …");
  build();
}
