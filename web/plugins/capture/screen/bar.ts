import type { RecBarAction, RecBarState } from "../../../../main/bridge-types";
import { App } from "../../../core/app";
import { reasonOf } from "../../../core/reasons";
import { setTitlePrefix } from "../../../shell/title";
import { UI } from "../../../ui/api";
import { type Notice, showNotice } from "../../../ui/notice";
import { type RecordApi, Recorder } from "../screen-api";
import { BarView, followDrag } from "./bar-view";
import { barPlace, fillsScreen } from "./display";

const REFRESH = 200;
const FLASH = 1800;
const SIZE = { width: 420, height: 64 };

interface PictureInPicture {
  requestWindow(options: { width: number; height: number }): Promise<Window>;
}

/**
 * The bar's own window, the browser's small one on top of all others, or the page. "title": on a screen that is
 * captured as a whole every bar would be recorded; the editor's title tells the time, and whoever opens the editor
 * finds the bar there.
 */
type Place = "host" | "pip" | "page" | "title";

let place: Place | null = null;
let tick: ReturnType<typeof setInterval> | undefined;
let pip: Window | null = null;
let view: BarView | null = null;
let flash = "";
/** Something went wrong while nobody looked at the editor. It stays until it was seen. */
let trouble = "";
let notice: Notice | undefined;

const pipMaker = () =>
  (globalThis as { documentPictureInPicture?: PictureInPicture }).documentPictureInPicture;

export function refreshBar(): void {
  if (!Recorder.busy) return;
  const state = Recorder._barState();
  if (place === "host") void updateHost(state);
  else view?.show(state);
  if (place === "title")
    setTitlePrefix(`${state.paused ? "❚❚" : "●"} ${state.time} ${trouble && `⚠ ${trouble} — `}`);
}

export function tellInBar(text: string): void {
  trouble = text;
  refreshBar();
}

/** Somebody may have closed the host's bar: without one the recording could not be ended. */
async function updateHost(state: RecBarState): Promise<void> {
  const reply = await globalThis.svlNative?.updateRecBar?.(state).catch(() => null);
  if (reply?.open === false && place === "host") await showInHost();
}

async function showInHost(): Promise<void> {
  place = "host";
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
    // The small window has no address of its own by which it could find them.
    if (sheet instanceof HTMLLinkElement) (copy as HTMLLinkElement).href = sheet.href;
    to.head.append(copy);
  }
}

/** Browsers open the small window only in answer to a press in this page. */
async function openPip(): Promise<Window> {
  const maker = pipMaker();
  const { current } = Recorder;
  if (!maker || !current) throw new Error("Không có cửa sổ nổi");
  const host = globalThis.svlNative?.openBarWindow;
  if (!host) return maker.requestWindow(SIZE);
  let opened: Window | undefined;
  const open = async () => {
    opened = await maker.requestWindow(SIZE);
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
  place = "pip";
  pip = opened;
  const { document: inside } = opened;
  copyStyles(document, inside);
  inside.documentElement.lang = "vi";
  inside.title = "Đang quay";
  inside.body.classList.add("svl-rec-pip");
  Recorder._mountBar(inside.body);
  refreshBar();
  opened.addEventListener("pagehide", () => {
    if (place !== "pip" || pip !== opened) return;
    pip = null;
    view = null;
    void showInPage();
  });
}

/** The page's own bar serves nobody while the editor's window is out of sight. */
async function showInPage(): Promise<void> {
  if (!Recorder.busy || document.getElementById("svl-rec-bar")) return;
  place = "page";
  Recorder._mountBar(document.body);
  refreshBar();
  await Recorder.restoreMain();
}

/** The editor was opened from the taskbar: it must not be recorded, and is the place to go on or to stop. */
async function pauseWhenOpened(): Promise<void> {
  if (place !== "title" || document.hidden) return;
  Recorder.pause();
  await Recorder.restoreMain();
}

function showInTitle(): void {
  place = "title";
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
  tick ??= setInterval(refreshBar, REFRESH);
  void showBest();
}

export function hideBar(): void {
  clearInterval(tick);
  tick = undefined;
  if (place === "title") setTitlePrefix("");
  document.removeEventListener("visibilitychange", pauseWhenOpened);
  place = null;
  // The editor's window may take a while to come back.
  if (trouble) notice = showNotice(trouble);
  trouble = "";
  globalThis.svlNative?.closeRecBar?.().catch(() => {});
  pip?.close();
  pip = null;
  view?.remove();
  view = null;
}

function flashBar(text: string): void {
  flash = text;
  refreshBar();
  setTimeout(() => {
    if (flash !== text) return;
    flash = "";
    refreshBar();
  }, FLASH);
}

/** Long enough for the system to take the editor's window off the screen. */
const GONE = 400;

async function resume(): Promise<void> {
  if (place === "title") {
    await Recorder.hideMain();
    await new Promise((done) => setTimeout(done, GONE));
  }
  Recorder.resume();
}

const ACTIONS: Record<RecBarAction["action"], () => unknown> = {
  stop: () => Recorder.stop(),
  pause: () => Recorder.pause(),
  resume,
  shot: () => Recorder.snapshotDuring(),
};

/** The small bar that shows and steers a recording. */
export const bar = {
  _showBar: showBar,
  _showBarPip: showInPip,
  _showBarInApp: showInPage,
  _refreshBar: refreshBar,
  _hideBar: hideBar,
  _flashBar: flashBar,
  _bindBarDrag: followDrag,

  _mountBar(root) {
    view = new BarView(root);
    return view.el;
  },

  _barState() {
    const { current } = Recorder;
    if (!current) return { time: "00:00", paused: false, label: "Đang quay" };
    const { paused, region } = current;
    const label = flash || trouble || (paused ? "Tạm dừng" : "Đang quay");
    return { time: Recorder.formatTime(Recorder.elapsed()), paused, label, flash, region };
  },

  _onBarAction(given) {
    const action = typeof given === "string" ? given : given?.action;
    // Who stops the recording is told in the editor once more.
    if (action !== "stop") trouble = "";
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
