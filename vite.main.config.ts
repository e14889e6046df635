import { defineConfig, type Plugin } from "vite";

/** The page's scripts run as bodies of functions, where the mark of a module is an error. */
const plainScript: Plugin = {
  name: "plain-script",
  renderChunk: (code, chunk) =>
    chunk.name !== "index" ? { code: code.replace(/\nexport \{\s*\};/, ""), map: null } : null,
};

/** The host itself and the scripts that it puts into its pages, each in one file: they share types, but no code. */
export default defineConfig({
  plugins: [plainScript],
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
