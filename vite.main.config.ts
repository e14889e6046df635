import { defineConfig, type Plugin } from "vite";

/** The page's scripts run as bodies of functions, where the mark of a module is an error. */
const plainScript: Plugin = {
  name: "plain-script",
  renderChunk: (code, chunk) =>
    chunk.name !== "index" ? { code: code.replace(/\nexport \{\s*\};/, ""), map: null } : null,
};

const FILES = /\/main\/window\/page\/files\/|\?files$/;

/** Scripts in pages can't load others: what the file dialog has in common with the page's is there twice. */
const ownCopies: Plugin = {
  name: "own-copies",
  enforce: "pre",
  async resolveId(source, importer, options) {
    if (!importer || !FILES.test(importer)) return null;
    const found = await this.resolve(source, importer.replace(/\?files$/, ""), {
      ...options,
      skipSelf: true,
    });
    return found && /\.ts$/.test(found.id) && !FILES.test(found.id) ? `${found.id}?files` : found;
  },
};

/** The host itself and the scripts that it puts into its pages, each in one file. */
export default defineConfig({
  plugins: [ownCopies, plainScript],
  build: {
    ssr: true,
    outDir: "dist/main",
    emptyOutDir: true,
    target: "node20",
    sourcemap: true,
    rollupOptions: {
      input: {
        index: "main/index.ts",
        page: "main/window/page/index.ts",
        files: "main/window/page/files/index.ts",
      },
      output: { entryFileNames: "[name].js" },
    },
  },
});
