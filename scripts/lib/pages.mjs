import { createHash } from "node:crypto";
import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join, sep } from "node:path";

const filesIn = (folder) =>
  readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => join(entry.parentPath, entry.name).slice(folder.length + 1))
    .map((path) => path.split(sep).join("/"))
    .sort();

/** The editor and every page that lies in a folder of its own; others beside the editor serve development only. */
export function findPages(root) {
  const pages = filesIn(root).filter((path) => path.endsWith(".html") && !path.startsWith("public/"));
  return pages.filter((path) => path === "index.html" || path.includes("/")).map((path) => join(root, path));
}

/** Scripts that the browser runs beside the pages. Their addresses have to stay the same, at the root. */
export const findWorkers = (root) =>
  filesIn(root)
    .filter((path) => path.endsWith("/sw.ts"))
    .map((path) => join(root, path));

const LIST = "offline-files.js";
const WORKER = "sw.js";
export const { version: VERSION } = JSON.parse(
  readFileSync(new URL("../../package.json", import.meta.url), "utf8"),
);

/**
 * Lays a list of everything that the built pages can ask for beside them, as a script that a service worker can load.
 * `build` is another one whenever any of the files is.
 */
export const offlineFiles = {
  name: "offline-files",
  apply: "build",
  writeBundle({ dir }) {
    const paths = filesIn(dir).filter((path) => path !== LIST && !path.endsWith(".map"));
    const sum = createHash("sha256");
    for (const path of paths) sum.update(`${path}\0`).update(readFileSync(join(dir, path)));
    const files = paths.filter((path) => path !== WORKER).map((path) => `./${path}`);
    const list = { version: VERSION, build: sum.digest("hex").slice(0, 8), files };
    writeFileSync(join(dir, LIST), `self.offlineFiles = ${JSON.stringify(list, null, 1)};\n`);
  },
};
