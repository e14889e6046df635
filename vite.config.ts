import { join } from "node:path";
import { defineConfig } from "vite";
import { madeFiles } from "./scripts/lib/made-files.mjs";
import { findPages, findWorkers, offlineFiles, VERSION } from "./scripts/lib/pages.mjs";

/** Packages that load when they are first needed. Found out only then, each would reload the page. */
export const optimizeDeps = {
  include: ["acorn", "mediabunny", "@mediabunny/aac-encoder", "re2js", "ag-psd"],
};

/** For the texts of pages. */
process.env["VITE_VERSION"] = VERSION;

const WEB = join(import.meta.dirname, "web");

export default defineConfig({
  root: "web",
  base: "./",
  plugins: [madeFiles, offlineFiles],
  build: {
    outDir: "../dist/web",
    emptyOutDir: true,
    target: "chrome120",
    sourcemap: true,
    // The program and the packages for films come whole, and from this machine.
    chunkSizeWarningLimit: 2000,
    rolldownOptions: {
      input: [...findPages(WEB), ...findWorkers(WEB)],
      // Packages that the program begins with stay the same from version to version: the browser keeps them.
      output: {
        codeSplitting: { groups: [{ name: "packages", test: /node_modules\/(acorn|re2js)\// }] },
        entryFileNames: ({ name }) => (name === "sw" ? "sw.js" : "assets/[name]-[hash].js"),
      },
    },
  },
  optimizeDeps,
  server: { host: "127.0.0.1" },
});
