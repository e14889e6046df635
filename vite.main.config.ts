import { defineConfig, type Plugin } from "vite";

/** The page's script runs as the body of a function, where the mark of a module is an error. */
const plainScript: Plugin = {
  name: "plain-script",
  renderChunk: (code, chunk) =>
    chunk.name === "page" ? { code: code.replace(/\nexport \{\s*\};/, ""), map: null } : null,
};

/** The host itself and the script that it puts into its pages, each in one file. */
export default defineConfig({
  plugins: [plainScript],
  build: {
    ssr: true,
    outDir: "dist/main",
    emptyOutDir: true,
    target: "node20",
    sourcemap: true,
    rollupOptions: {
      input: { index: "main/index.ts", page: "main/window/page/index.ts" },
      output: { entryFileNames: "[name].js" },
    },
  },
});
