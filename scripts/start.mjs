import { spawn } from "node:child_process";
import { join } from "node:path";
import { needBrowser } from "./lib/browser.mjs";
import { serve } from "./lib/serve.mjs";
import { needBuild, needPackages, ROOT } from "./lib/setup.mjs";

needPackages();
needBuild();

/** Opens the desktop window. File names on the command line belong to the folder that the user stands in. */
function openWindow() {
  needBrowser();
  const host = spawn(process.execPath, [join(ROOT, "dist/main/index.js"), ...process.argv.slice(2)], {
    cwd: process.env.INIT_CWD ?? process.cwd(),
    stdio: "inherit",
  });
  // Windows ends the host together with this process, which Ctrl+C or closing the console must not end first: the host
  // stores the user's work.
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
