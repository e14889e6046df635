import { needBrowser, needScreen } from "./lib/browser.mjs";
import { needBuild, needPackages, tool } from "./lib/setup.mjs";

needPackages();
needBrowser();
needScreen();
tool("typescript/bin/tsc", "--noEmit");
tool("@biomejs/biome/bin/biome", "check", "--error-on-warnings");
needBuild();
tool("vitest/vitest.mjs", "run", ...process.argv.slice(2));
