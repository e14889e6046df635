import { defineConfig } from "vite";

export default defineConfig({
  build: {
    ssr: "main/index.ts",
    outDir: "dist/main",
    emptyOutDir: true,
    target: "node20",
    sourcemap: true,
    rollupOptions: { output: { entryFileNames: "index.js" } },
  },
});
