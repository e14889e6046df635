import { existsSync, readdirSync, readFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";

const HERE = dirname(fileURLToPath(import.meta.url));
const ROOT = join(HERE, "../..");
const SEPARATOR_LINE = "=".repeat(80);

const read = (...path) => readFileSync(join(...path), "utf8").trim();
const about = (folder) => JSON.parse(read(folder, "package.json"));

/** Licence texts of code that a package contains but doesn't mention in its own licence files. */
const EMBEDDED_LICENCES = {
  "@mediabunny/aac-encoder": () =>
    [
      "Contains the AAC encoder of FFmpeg (https://ffmpeg.org), compiled to WebAssembly without its GPL parts,",
      "under the GNU Lesser General Public License, version 2.1 or later, which follows. Its source, and how it is",
      "compiled so that another build can take its place, are told by the package's README at the address above.",
      "",
      read(HERE, "notices/LGPL-2.1.txt"),
    ].join("\n"),
  pako: (folder) => read(folder, "lib/zlib/README"),
};

/** Returns the folder of a package that `from` depends on, found in the same way as Node.js finds it. */
function folderOf(name, from) {
  for (let at = from; at.length >= ROOT.length; at = dirname(at)) {
    const folder = join(at, "node_modules", name);
    if (existsSync(join(folder, "package.json"))) return folder;
  }
  throw new Error(`${name} is not installed.`);
}

/**
 * Returns the folders of all packages that are part of the program, by name. Packages with types only are left out.
 */
function packages(from = ROOT, found = new Map()) {
  for (const name of Object.keys(about(from).dependencies ?? {})) {
    if (name.startsWith("@types/") || found.has(name)) continue;
    const folder = folderOf(name, from);
    found.set(name, folder);
    packages(folder, found);
  }
  return found;
}

const sourceOf = ({ repository, homepage }) => {
  const place = repository?.url ?? repository ?? homepage ?? "";
  return place
    .replace(/^git(\+|(?=:))/, "")
    .replace(/\.git$/, "")
    .replace(/^(?=[\w-]+\/[\w-]+$)/, "https://github.com/");
};

function noticeOf([name, folder]) {
  const info = about(folder);
  const files = readdirSync(folder).filter((file) => /^(licen[cs]e|notice|copying)/i.test(file));
  if (!files.length) throw new Error(`${name} says nothing of its licence.`);
  const texts = files.map((file) => read(folder, file));
  const more = EMBEDDED_LICENCES[name]?.(folder);
  const head = [
    SEPARATOR_LINE,
    `${name} ${info.version}`,
    `${info.license}; ${sourceOf(info)}`,
    SEPARATOR_LINE,
  ].join("\n");
  return [head, ...texts, ...(more ? [more] : [])];
}

/** Returns the text with the licences of all packages in the program. */
export const notices = () =>
  `${["Kivrel contains these packages of others.", ...[...packages()].flatMap(noticeOf)].join("\n\n")}\n`;
