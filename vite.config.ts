import { defineConfig } from "vite";

/** Packages that load when they are first needed. Found out only then, each would reload the page. */
export const optimizeDeps = { include: ["mediabunny", "@mediabunny/aac-encoder"] };

export default defineConfig({
  root: "web",
  base: "./",
  build: {
    outDir: "../dist/web",
    emptyOutDir: true,
    target: "chrome120",
    sourcemap: true,
    // The packages for films come whole, and from this machine.
    chunkSizeWarningLimit: 1100,
  },
  optimizeDeps,
  server: { host: "127.0.0.1" },
});
