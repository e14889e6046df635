import type { RecBarAction, RecBarState } from "../../../../main/bridge-types";
import { App } from "../../../core/app";
import { reasonOf } from "../../../core/reasons";
import { setTitlePrefix } from "../../../shell/title";
import { UI } from "../../../ui/api";
import { type Notice, showNotice } from "../../../ui/notice";
import { type RecordApi, Recorder } from "../screen-api";
import { BarView, followDrag } from "./bar-view";
import { barPlace, fillsScreen } from "./display";

const REFRESH_MS = 200;
const FLASH_MS = 1800;
const PIP_SIZE = { width: 420, height: 64 };

interface PictureInPicture {
  requestWindow(options: { width: number; height: number }): Promise<Window>;
}

/**
 * Where the recording bar is shown: in a window of the desktop app, in the browser's picture-in-picture window, or in
 * the page.
 *
 * "title" is for captures of a whole screen, where every bar would be recorded. Then the editor's title shows the
 * time, and the bar appears when the user opens the editor.
 */
type BarPlace = "host" | "pip" | "page" | "title";

let shownIn: BarPlace | null = null;
let refreshTimer: ReturnType<typeof setInterval> | undefined;
let pipWindow: Window | null = null;
let barView: BarView | null = null;
let flash = "";
/**
 * An error that happened while the editor's window was hidden. The recording bar shows the error until the user has
 * seen it.
 */
let unseenError = "";
let notice: Notice | undefined;

const pipMaker = () =>
  (globalThis as { documentPictureInPicture?: PictureInPicture }).documentPictureInPicture;

export function refreshBar(): void {
  if (!Recorder.busy) return;
  const state = Recorder._barState();
  if (shownIn === "host") void updateHost(state);
  else barView?.show(state);
  if (shownIn === "title")
    setTitlePrefix(`${state.paused ? "❚❚" : "●"} ${state.time} ${unseenError && `⚠ ${unseenError} — `}`);
}

export function tellInBar(text: string): void {
  unseenError = text;
  refreshBar();
}

/**
 * Updates the recording bar, which the desktop app shows in a window of its own. If the user has closed this window,
 * it opens again, since there would be no other way to stop the recording.
 */
async function updateHost(state: RecBarState): Promise<void> {
  const reply = await globalThis.svlNative?.updateRecBar?.(state).catch(() => null);
  if (reply?.open === false && shownIn === "host") await showInHost();
}

async function showInHost(): Promise<void> {
  shownIn = "host";
  try {
    const reply = await globalThis.svlNative!.openRecBar!(Recorder._barState());
    if (!reply?.ok) throw new Error("Không mở được thanh quay");
    if (!Recorder.busy) void globalThis.svlNative?.closeRecBar?.().catch(() => {});
  } catch (error) {
    console.warn("[Quay màn hình] thanh điều khiển:", error);
    await showInPage();
  }
}

function copyStyles(from: Document, to: Document): void {
  for (const sheet of from.querySelectorAll('style, link[rel="stylesheet"]')) {
    const copy = to.importNode(sheet, true);
    // Use the style sheet's absolute address. Relative addresses don't work in the picture-in-picture window, because
    // it has no address of its own.
    if (sheet instanceof HTMLLinkElement) (copy as HTMLLinkElement).href = sheet.href;
    to.head.append(copy);
  }
}

/**
 * Opens a picture-in-picture window for the recording bar. Browsers allow this only in response to a click in this
 * page.
 */
async function openPip(): Promise<Window> {
  const maker = pipMaker();
  const { current } = Recorder;
  if (!maker || !current) throw new Error("Không có cửa sổ nổi");
  const host = globalThis.svlNative?.openBarWindow;
  if (!host) return maker.requestWindow(PIP_SIZE);
  let opened: Window | undefined;
  const open = async () => {
    opened = await maker.requestWindow(PIP_SIZE);
  };
  try {
    await host(open, await barPlace(current.video, current.region));
  } catch (error) {
    if (!opened) throw error;
  }
  return opened!;
}

async function showInPip(): Promise<void> {
  const opened = await openPip();
  if (!Recorder.busy) {
    opened.close();
    return;
  }
  shownIn = "pip";
  pipWindow = opened;
  const { document: inside } = opened;
  copyStyles(document, inside);
  inside.documentElement.lang = "vi";
  inside.title = "Đang quay";
  inside.body.classList.add("svl-rec-pip");
  Recorder._mountBar(inside.body);
  refreshBar();
  opened.addEventListener("pagehide", () => {
    if (shownIn !== "pip" || pipWindow !== opened) return;
    pipWindow = null;
    barView = null;
    void showInPage();
  });
}

/** Shows the recording bar in the page. The editor's window must then be visible, so it is restored. */
async function showInPage(): Promise<void> {
  if (!Recorder.busy || document.getElementById("svl-rec-bar")) return;
  shownIn = "page";
  Recorder._mountBar(document.body);
  refreshBar();
  await Recorder.restoreMain();
}

/**
 * If the computer's only screen is recorded, the editor's window is hidden, and its title shows the recording's time.
 * When the user opens this window, the recording pauses, so that the editor isn't recorded.
 */
async function pauseWhenOpened(): Promise<void> {
  if (shownIn !== "title" || document.hidden) return;
  Recorder.pause();
  await Recorder.restoreMain();
}

function showInTitle(): void {
  shownIn = "title";
  Recorder._mountBar(document.body);
  refreshBar();
  if (App.env.kind === "desktop") document.addEventListener("visibilitychange", pauseWhenOpened);
}

async function showBest(): Promise<void> {
  const { current } = Recorder;
  if (App.env.kind === "desktop" && globalThis.svlNative?.openRecBar) await showInHost();
  else if (current && (await fillsScreen(current))) showInTitle();
  else await showInPip().catch(showInPage);
}

export function showBar(): void {
  if (!Recorder.busy) return;
  flash = "";
  notice?.close();
  refreshTimer ??= setInterval(refreshBar, REFRESH_MS);
  void showBest();
}

export function hideBar(): void {
  clearInterval(refreshTimer);
  refreshTimer = undefined;
  if (shownIn === "title") setTitlePrefix("");
  document.removeEventListener("visibilitychange", pauseWhenOpened);
  shownIn = null;
  // An error happened while the editor's window was hidden for the recording. Keep the message open until the user
  // closes it, because the window may take a while to appear again.
  if (unseenError) notice = showNotice(unseenError);
  unseenError = "";
  globalThis.svlNative?.closeRecBar?.().catch(() => {});
  pipWindow?.close();
  pipWindow = null;
  barView?.remove();
  barView = null;
}

function flashBar(text: string): void {
  flash = text;
  refreshBar();
  setTimeout(() => {
    if (flash !== text) return;
    flash = "";
    refreshBar();
  }, FLASH_MS);
}

/**
 * If the whole screen is recorded, the editor's window is hidden, and only its title shows the recording's state
 * (`shownIn` is "title"). The system needs this many milliseconds to hide the window.
 */
const WINDOW_HIDING_MS = 400;

async function resume(): Promise<void> {
  if (shownIn === "title") {
    await Recorder.hideMain();
    await new Promise((done) => setTimeout(done, WINDOW_HIDING_MS));
  }
  Recorder.resume();
}

const ACTIONS: Record<RecBarAction["action"], () => unknown> = {
  stop: () => Recorder.stop(),
  pause: () => Recorder.pause(),
  resume,
  shot: () => Recorder.snapshotDuring(),
};

/** The small bar that shows whether a recording is running, and lets the user control it. */
export const bar = {
  _showBar: showBar,
  _showBarPip: showInPip,
  _showBarInApp: showInPage,
  _refreshBar: refreshBar,
  _hideBar: hideBar,
  _flashBar: flashBar,
  _bindBarDrag: followDrag,

  _mountBar(root) {
    barView = new BarView(root);
    return barView.el;
  },

  _barState() {
    const { current } = Recorder;
    if (!current) return { time: "00:00", paused: false, label: "Đang quay" };
    const { paused, region } = current;
    const label = flash || unseenError || (paused ? "Tạm dừng" : "Đang quay");
    return { time: Recorder.formatTime(Recorder.elapsed()), paused, label, flash, region };
  },

  _onBarAction(given) {
    const action = typeof given === "string" ? given : given?.action;
    // A click in the recording bar shows that the user has seen the error. When the recording stops, the bar
    // disappears, so the error is shown again in the editor.
    if (action !== "stop") unseenError = "";
    if (Object.hasOwn(ACTIONS, action)) ACTIONS[action]();
  },

  async snapshotDuring() {
    const { current } = Recorder;
    if (!current?.video) {
      UI.toast("Không chụp được: chưa có phiên quay.", "warn");
      return null;
    }
    try {
      const item = await Recorder.grabFrame(current.video, current.region, current.opts);
      flashBar("Đã chụp");
      return item;
    } catch (error) {
      UI.toast(`Lỗi khi chụp: ${reasonOf(error)}`, "error");
      return null;
    }
  },
} satisfies Partial<RecordApi>;
