/**
 * The script that the host puts into its pages before their own scripts run. It is built into a file of its
 * own, which the host wraps into a function together with `hostConfig`.
 */
import { makeBridge } from "./bridge";
import { openOwnWindow, regionBridge } from "./capture";
import type { PageConfig, Receiver } from "./config";
import { mayLeave, settled } from "./leave";
import { call, connect, receive } from "./link";
import { keepKeys } from "./question";
import { watchBrowserHabits, watchKeys, watchLinks, watchNavigation, watchSize, watchTitle } from "./window";

declare const hostConfig: PageConfig;

// The channel to the host makes the browser report automation, which turns off its file functions.
Object.defineProperty(Navigator.prototype, "webdriver", { get: () => false, configurable: true });

function openLink(url: string): void {
  if (/^https?:/i.test(url)) void call("svl:open-external", url);
}

/** A frame has no channel of its own; its links leave through the page around it. */
function openLinkFromFrame(url: string): void {
  try {
    if (/^https?:/i.test(url)) void (window.top as typeof window | null)?.svlNative?.openExternal(url);
  } catch {
    // A frame of another origin reaches nobody.
  }
}

if (connect(hostConfig)) {
  const openWindow = window.open;
  const open = (address: string, features: string) => void openWindow(address, "_blank", features);
  const receiver: Receiver = { receive, ask: mayLeave, settle: settled, open, openOwn: openOwnWindow };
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
