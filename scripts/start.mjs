import { spawn } from "node:child_process";
import { join } from "node:path";
import { needBrowser } from "./lib/browser.mjs";
import { serve } from "./lib/serve.mjs";
import { needBuild, needPackages, ROOT } from "./lib/setup.mjs";

needPackages();
needBuild();

/**
 * Opens the desktop window. Relative file names on the command line are resolved in the folder in which the user ran
 * the command.
 */
function openWindow() {
  needBrowser();
  const host = spawn(process.execPath, [join(ROOT, "dist/main/index.js"), ...process.argv.slice(2)], {
    cwd: process.env.INIT_CWD ?? process.cwd(),
    stdio: "inherit",
  });
  // On Windows, Ctrl+C and closing the console end this process and with it the host. The signals are ignored here,
  // so that the host can save the user's work first.
  if (process.platform === "win32")
    for (const signal of ["SIGINT", "SIGBREAK", "SIGHUP"]) process.on(signal, () => {});
  host.on("exit", (code) => {
    process.exitCode = code ?? 1;
  });
}

async function servePage() {
  const { url } = await serve(join(ROOT, "dist/web"), Number(process.env.PORT ?? 0));
  console.log(`There is no display here. Open ${url} in a Chromium-family browser.`);
}

const display = process.platform !== "linux" || process.env.DISPLAY || process.env.WAYLAND_DISPLAY;
if (display) openWindow();
else await servePage();
