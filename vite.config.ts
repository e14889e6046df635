import { defineConfig } from "vite";

export default defineConfig({
  root: "web",
  base: "./",
  build: { outDir: "../dist/web", emptyOutDir: true, target: "chrome120", sourcemap: true },
  server: { host: "127.0.0.1" },
});
