import { existsSync, readFileSync, realpathSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { findBrowsers } from "../../scripts/lib/browser.mjs";
import { remove } from "../disk";
import { type Browser, type Route, startBrowser } from "./browser";
import { Graphics } from "./graphics";
import type { EditorServer } from "./server";
import { attach, type Session } from "./session";

export interface Started {
  browser: Browser;
  session: Session;
}

/**
 * Milliseconds after which a browser that has shown no page is ended. A first start from a slow disk may take long.
 */
const START_TIMEOUT_MS = 120_000;

/**
 * Script that tells whether the browser has loaded its first page. This may also be a wrong page, such as the error
 * page of a company's proxy server.
 */
const PAGE_LOADED = `location.protocol !== "about:" && document.readyState === "complete"`;

/**
 * Script that tells whether the browser can encode H.264 video, which exports need. Some builds of the same browser
 * lack the encoder.
 */
const CAN_ENCODE = `VideoEncoder.isConfigSupported({codec: "avc1.640028", width: 1920, height: 1080})
  .then((answer) => answer.supported, () => false)`;

async function canEncode({ session }: Started): Promise<boolean> {
  // The blank page at the start has no `VideoEncoder`.
  while (!(await session.evaluate<boolean>(PAGE_LOADED))) await pause(20);
  return session.evaluate<boolean>(CAN_ENCODE);
}

function distinct(programs: string[]): string[] {
  const seen = new Set<string>();
  return programs.filter((program) => {
    const real = realpathSync(program);
    return !seen.has(real) && seen.add(real);
  });
}

async function tryStart(
  program: string,
  profile: string,
  server: EditorServer,
  kind: Route,
  graphics: Graphics,
): Promise<Started | null> {
  server.booted = false;
  const browser = startBrowser(program, profile, server.port, kind, graphics.switches);
  const timeout = setTimeout(() => browser.kill(), START_TIMEOUT_MS);
  try {
    const session = await attach(browser.pipe);
    while (!server.booted && !(await session.evaluate<boolean>(PAGE_LOADED))) await pause(20);
    if (server.booted) return { browser, session };
  } catch {
    // The browser has ended, by itself or because the timeout killed it.
  } finally {
    clearTimeout(timeout);
  }
  await browser.stop();
  return null;
}

async function start(
  program: string,
  profile: string,
  server: EditorServer,
  graphics: Graphics,
): Promise<Started | null> {
  const begun = performance.now();
  const startBy = (kind: Route) => tryStart(program, profile, server, kind, graphics);
  // `Route` explains the two ways in which the browser finds the editor's server. If the browser shows a wrong page
  // with "proxy", for example because a company forbids this setting, it is started again with "map". A browser that
  // showed no page until the timeout isn't started again, because it would only hang again.
  const started =
    (await startBy("proxy")) ?? (performance.now() - begun < START_TIMEOUT_MS ? await startBy("map") : null);
  if (!started || (await graphics.checkSwitches(started.browser.pipe))) return started;
  await started.browser.stop();
  return start(program, profile, server, graphics);
}

/**
 * Starts the browser that shows the editor's window. The choice is remembered and kept while that browser is
 * installed, because another browser may not be able to read the profile with the user's data.
 */
export async function chooseBrowser(dataFolder: string, server: EditorServer): Promise<Started> {
  const profile = join(dataFolder, "browser");
  const choiceFile = join(dataFolder, "browser.txt");
  const rememberedProgram = existsSync(choiceFile) ? readFileSync(choiceFile, "utf8") : "";
  const found = distinct(findBrowsers());
  const programs =
    !process.env.KIVREL_BROWSER && found.includes(rememberedProgram) ? [rememberedProgram] : found;
  if (programs.length === 0) throw new Error(NO_BROWSER_FOUND);
  const isNewProfile = !existsSync(profile);
  const graphics = new Graphics(dataFolder);
  let best: string | undefined;
  for (const program of programs) {
    const started = await start(program, profile, server, graphics);
    if (!started) continue;
    const choose = !isNewProfile || programs.length === 1 || process.env.KIVREL_BROWSER === program;
    if (choose || (await canEncode(started))) {
      writeFileSync(choiceFile, program);
      return started;
    }
    best ??= program;
    await started.browser.stop();
    // The next browser may not be able to read this browser's profile.
    await remove(profile).catch(() => {});
  }
  const last = best && (await start(best, profile, server, graphics));
  if (!last) throw new Error(START_FAILED);
  writeFileSync(choiceFile, best ?? "");
  return last;
}

const NO_BROWSER_FOUND =
  "Kivrel cần một trình duyệt nhân Chromium (Chrome, Edge, Brave, Vivaldi hoặc Chromium). " +
  "Hãy cài một trình duyệt như vậy rồi mở lại.";
const START_FAILED = "Không khởi động được trình duyệt cho cửa sổ Kivrel.";
