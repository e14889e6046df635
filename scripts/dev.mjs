import { needPackages, tool } from "./lib/setup.mjs";

needPackages();
tool("vite/bin/vite.js", ...process.argv.slice(2));
