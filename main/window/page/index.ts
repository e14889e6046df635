/**
 * The script that the host runs in each page before the page's own scripts. It is built into a separate file. The
 * host wraps it into a function that defines `hostConfig`.
 */
import { makeBridge } from "./bridge";
import { openOwnWindow, regionBridge } from "./capture";
import type { PageConfig, Receiver } from "./config";
import { mayLeave, saveChanges } from "./leave";
import { call, connect, receive } from "./link";
import { cover, keepKeys, uncover } from "./question";
import { watchBrowserHabits, watchKeys, watchLinks, watchNavigation, watchSize, watchTitle } from "./window";

declare const hostConfig: PageConfig;

// The browser sets `navigator.webdriver` because the host controls it like a test program. The page would turn off
// its file functions for a test program.
Object.defineProperty(Navigator.prototype, "webdriver", { get: () => false, configurable: true });

function openLink(url: string): void {
  if (/^https?:/i.test(url)) void call("svl:open-external", url);
}

/**
 * Opens a link of an embedded frame. A frame can't call the host itself, so the link is opened through the top page.
 */
function openLinkFromFrame(url: string): void {
  try {
    if (/^https?:/i.test(url)) void (window.top as typeof window | null)?.svlNative?.openExternal(url);
  } catch {
    // A frame from another origin can't access the top page; its link isn't opened.
  }
}

if (connect(hostConfig)) {
  const openWindow = window.open;
  const open = (address: string, features: string) => void openWindow(address, "_blank", features);
  const leaving = { ask: mayLeave, settle: saveChanges };
  const receiver: Receiver = { receive, ...leaving, cover, uncover, open, openOwn: openOwnWindow };
  Object.defineProperty(globalThis, Symbol.for(hostConfig.receiver), { value: receiver });
  const editor = hostConfig.kind === "editor";
  const value = editor
    ? makeBridge(hostConfig.absent)
    : Object.freeze({ isDesktopHost: true, ...regionBridge });
  Object.defineProperty(globalThis, "svlNative", { value, enumerable: true });
  watchTitle(hostConfig.titlePrefix);
  if (editor) {
    watchSize();
    watchKeys();
    keepKeys();
  }
  watchBrowserHabits();
  watchNavigation(hostConfig.origin, openLink);
  watchLinks(openLink);
} else {
  watchLinks(openLinkFromFrame);
}
