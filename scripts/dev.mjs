/*
 * Waits for needPackages, then runs Vite with this script's own arguments.
 */
import { needPackages, tool } from "./lib/setup.mjs";

await needPackages();
await tool("vite/bin/vite.js", ...process.argv.slice(2));
