/*
 * Serves generated files during development and writes them into the output folder after a build.
 * Both ways call the same functions. Vite has to call configResolved first, because it stores the
 * folder from which the manifest is read.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { notices } from "./notices.mjs";
import { VERSION } from "./pages.mjs";

/** Files that are generated instead of copied, each with the function that returns its content. */
const GENERATED_FILES = {
  "manifest.webmanifest": (web) =>
    readFileSync(join(web, "public/manifest.webmanifest"), "utf8").replace("%VERSION%", VERSION),
  "notices.txt": notices,
};

let web = "";

export const madeFiles = {
  name: "made-files",
  configResolved({ root }) {
    web = root;
  },
  configureServer({ middlewares }) {
    for (const [name, make] of Object.entries(GENERATED_FILES)) {
      // Makes the content anew for each request, so a changed manifest needs no restart.
      middlewares.use(`/${name}`, (_request, response) => void response.end(make(web)));
    }
  },
  writeBundle({ dir }) {
    for (const [name, make] of Object.entries(GENERATED_FILES)) writeFileSync(join(dir, name), make(web));
  },
};
