import { spawn } from "node:child_process";
import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join, resolve } from "node:path";
import { needBrowser } from "./lib/browser.mjs";
import { dataFolder, instanceAddress, sendFiles } from "./lib/instance.mjs";
import { serveOrFind } from "./lib/serve.mjs";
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

/** Browsers keep the user's projects for each address, so the port must not change from start to start. */
const USUAL_PORT = 24817;

/** Stores the port for the next start, and returns the port that the previous start used. */
function replaceLastPort(port) {
  const file = join(dataFolder(), "port.txt");
  const last = existsSync(file) && Number(readFileSync(file, "utf8"));
  try {
    mkdirSync(dataFolder(), { recursive: true, mode: 0o700 });
    writeFileSync(file, `${port}`);
  } catch {
    // Without this file, the next start can't tell the user about projects at this address.
  }
  return last || USUAL_PORT;
}

/** Says at which addresses the user may have projects that aren't shown at this port, and how to get at them. */
function tellMissingProjects(port) {
  const last = replaceLastPort(port);
  if (port !== USUAL_PORT)
    console.log(
      `Another program uses port ${USUAL_PORT}, so your projects from http://127.0.0.1:${USUAL_PORT}/ aren't shown here. ` +
        "They aren't lost: end that program and start again.",
    );
  if (last !== port && last !== USUAL_PORT)
    console.log(
      `Last time the address was http://127.0.0.1:${last}/. Projects that you made there aren't shown here. To get them, ` +
        `run "PORT=${last} npm start", save them as files, and open the files here.`,
    );
}

async function servePage() {
  const page = join(ROOT, "dist/web");
  const ownPort = process.env.PORT;
  let port = Number(ownPort || USUAL_PORT);
  let found = await serveOrFind(page, port);
  while (!found && !ownPort) found = await serveOrFind(page, ++port);
  if (!found) {
    console.error(`Another program uses port ${port}. Please choose another one with PORT.`);
    process.exitCode = 1;
    return;
  }
  const state = found.server ? "There is no display here." : "The editor is already running.";
  console.log(`${state} Open ${found.url} in a Chromium-family browser.`);
  if (!ownPort) tellMissingProjects(port);
}

const display = process.platform !== "linux" || process.env.DISPLAY || process.env.WAYLAND_DISPLAY;
// Don't install or build anything while the editor's window is open, because the window still uses the old files.
if (display && (await useOpenWindow()))
  console.log("The editor is already open. To get a newer version, close it and start again.");
else {
  await prepareStart();
  if (display) openWindow();
  else await servePage();
}
