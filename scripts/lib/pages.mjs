import { createHash } from "node:crypto";
import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join, sep } from "node:path";

const filesIn = (folder) =>
  readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => join(entry.parentPath, entry.name).slice(folder.length + 1))
    .map((path) => path.split(sep).join("/"))
    .sort();

/**
 * Returns the HTML pages to build: the editor's page and all pages in subfolders. Other pages beside the editor's
 * page are used only in development.
 */
export function findPages(root) {
  const pages = filesIn(root).filter((path) => path.endsWith(".html") && !path.startsWith("public/"));
  return pages.filter((path) => path === "index.html" || path.includes("/")).map((path) => join(root, path));
}

/**
 * Returns the service workers. They are built under fixed names in the root folder, because browsers find an
 * installed worker by its address.
 */
export const findWorkers = (root) =>
  filesIn(root)
    .filter((path) => path.endsWith("/sw.ts"))
    .map((path) => join(root, path));

const LIST_FILE = "offline-files.js";
const WORKER_FILE = "sw.js";
export const { version: VERSION } = JSON.parse(
  readFileSync(new URL("../../package.json", import.meta.url), "utf8"),
);

const isPage = (path) => path.endsWith(".html");

/**
 * Build plugin that writes a list of all built files as a script for the service worker, which stores them for
 * offline use. `build` is a hash of the files' contents, so it changes when any file changes.
 *
 * While a server is being updated, it may send some files of the old build. The service worker recognises them by the
 * hashes in the list. Some servers add scripts to pages or remove comments, so pages have no hash. They end with an
 * invisible element that names their build.
 */
export const offlineFiles = {
  name: "offline-files",
  apply: "build",
  writeBundle({ dir }) {
    const contents = new Map(
      filesIn(dir)
        .filter((path) => path !== LIST_FILE && !path.endsWith(".map"))
        .map((path) => [path, readFileSync(join(dir, path))]),
    );
    const sum = createHash("sha256");
    for (const [path, content] of contents) sum.update(`${path}\0`).update(content);
    const build = sum.digest("hex").slice(0, 8);
    for (const path of [...contents.keys()].filter(isPage)) {
      const page = contents.get(path).toString();
      writeFileSync(join(dir, path), page.replace(/(?=<\/body>)|$/, `<data value="${build}" hidden></data>`));
    }
    const hash = (content) => `sha256-${createHash("sha256").update(content).digest("base64")}`;
    contents.delete(WORKER_FILE);
    const files = Object.fromEntries(
      [...contents].map(([path, content]) => [`./${path}`, isPage(path) ? "" : hash(content)]),
    );
    const list = { version: VERSION, build, files };
    writeFileSync(join(dir, LIST_FILE), `self.offlineFiles = ${JSON.stringify(list, null, 1)};\n`);
  },
};
