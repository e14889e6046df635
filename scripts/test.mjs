import { needBrowser, needScreen } from "./lib/browser.mjs";
import { needBuild, needPackages, run, tool } from "./lib/setup.mjs";

needPackages();
needBrowser();
needScreen();
run("npx", ["--no-install", "tsc", "--noEmit"]);
run("npx", ["--no-install", "biome", "check", "--error-on-warnings"]);
needBuild();
tool("vitest/vitest.mjs", "run", ...process.argv.slice(2));
