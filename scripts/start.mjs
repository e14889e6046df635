import { spawn } from "node:child_process";
import { join, resolve } from "node:path";
import { needBrowser } from "./lib/browser.mjs";
import { dataFolder, instanceAddress, sendFiles } from "./lib/instance.mjs";
import { serve } from "./lib/serve.mjs";
import { prepareStart, ROOT } from "./lib/setup.mjs";

/** The folder in which the user ran the command. File names on the command line are relative to it. */
const folder = process.env.INIT_CWD ?? process.cwd();

/** Passes the files on the command line to the editor's window, if one is open. Returns whether there is one. */
async function useOpenWindow() {
  const files = process.argv.slice(2).map((name) => resolve(folder, name));
  return (await sendFiles(instanceAddress(dataFolder()), files)) === "taken";
}

function openWindow() {
  needBrowser();
  const host = spawn(process.execPath, [join(ROOT, "dist/main/index.js"), ...process.argv.slice(2)], {
    cwd: folder,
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
// Nothing is installed or built below an open window.
if (display && (await useOpenWindow()))
  console.log("The editor is already open. To get a newer version, close it and start again.");
else {
  await prepareStart();
  if (display) openWindow();
  else await servePage();
}
