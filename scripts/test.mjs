/*
 * Runs type check, linter, build and tests in this order; `tool` ends the process at the first
 * failure.
 */
import { needBrowser, needScreen } from "./lib/browser.mjs";
import { needBuild, needPackages, tool } from "./lib/setup.mjs";

await needPackages();
needBrowser();
needScreen();
await tool("typescript/bin/tsc", "--noEmit");
await tool("@biomejs/biome/bin/biome", "check", "--error-on-warnings");
await needBuild();
await tool("vitest/vitest.mjs", "run", ...process.argv.slice(2));
