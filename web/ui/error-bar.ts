import type { AppObject } from "../core/app";

/**
 * The last resort when an error escapes every handler: a bar that reports the error and offers to save and
 * reload.
 *
 * This module loads before everything else and imports nothing, so that errors while the program loads are
 * shown too. `error-guard` passes in the application object once it exists.
 */
export interface ErrorGuardApi {
  show(message?: string): void;
  emergencySave(): Promise<unknown>;
  lastMessage(): string;
  shown(): boolean;
}

const MAX_MESSAGE_CHARS = 400;
const HEADLINE = "Đã xảy ra lỗi — Kivrel vẫn chạy, bạn có thể lưu dự án rồi tải lại.";

/** Parts of error messages that browsers report although nothing is wrong for the user. */
const HARMLESS_ERRORS = [
  "Failed to load resource",
  "ServiceWorker",
  "service worker",
  "URL scheme",
  "IndexedDB",
  "ResizeObserver loop",
  "Loading CSS chunk",
  "net::ERR_FILE_NOT_FOUND",
  "SecurityError: Failed to register",
].map((text) => text.toLowerCase());

/** The bar's CSS is kept here, so that the bar looks right even if the style sheets failed to load. */
const CSS = `
#kivrel-error-bar { position: fixed; z-index: 100000; top: 0; left: 0; right: 0; display: flex; flex-wrap: wrap;
  align-items: center; gap: 10px; padding: 8px 12px; background: #7a1f1f; color: #fff;
  box-shadow: 0 2px 12px rgb(0 0 0 / 50%); font: 13px/1.45 "Segoe UI", "Noto Sans", Arial, sans-serif; }
#kivrel-error-bar[hidden] { display: none; }
#kivrel-error-bar .eg-msg { flex: 1; min-width: 200px; user-select: text; }
#kivrel-error-bar .eg-msg div { font-size: 12px; opacity: 0.9; overflow-wrap: anywhere; }
#kivrel-error-bar button { height: 28px; padding: 0 12px; border: 1px solid #fff; border-radius: 4px;
  background: #fff; color: #7a1f1f; font: inherit; font-weight: 700; }
#kivrel-error-bar button:hover { background: #f3dcdc; }
#kivrel-error-bar button:focus-visible { outline: 2px solid #fff; outline-offset: 2px; }
#kivrel-error-bar button[data-act="hide"] { background: transparent; color: #fff; }
#kivrel-error-bar button[data-act="hide"]:hover { background: #933; }
body.kivrel-has-error-bar { padding-top: max(46px, var(--error-bar, 0px)); }
`;

let app: AppObject | undefined;
let reasonOf = (reason: unknown): string => (reason as Error | null)?.message || String(reason);
let bar: HTMLElement | undefined;
let shown = false;
let lastMsg = "";

function make<K extends keyof HTMLElementTagNameMap>(tag: K, text: string): HTMLElementTagNameMap[K] {
  const element = document.createElement(tag);
  element.textContent = text;
  return element;
}

function installStyle(): void {
  if (document.getElementById("kivrel-eg-css")) return;
  const style = make("style", CSS);
  style.id = "kivrel-eg-css";
  document.head.append(style);
}

function action(name: string, label: string): HTMLElement {
  const button = make("button", label);
  button.type = "button";
  button.dataset.act = name;
  return button;
}

function makeBar(): HTMLElement {
  const element = make("div", "");
  element.id = "kivrel-error-bar";
  element.role = "alert";
  const message = make("div", "");
  message.className = "eg-msg";
  message.append(make("b", HEADLINE), make("div", ""));
  element.append(message, action("save", "Lưu khẩn dự án (.kivrel)"));
  element.append(action("reload", "Tải lại"), action("hide", "Ẩn"));
  element.addEventListener("click", (event) => {
    const act = (event.target as Element).closest<HTMLElement>("[data-act]")?.dataset.act;
    if (act === "save") ErrorGuard.emergencySave();
    else if (act === "reload") location.reload();
    else if (act === "hide") setVisible(element, false);
  });
  // A long message makes the bar higher. The page below moves down by the same height.
  new ResizeObserver(() => {
    document.body?.style.setProperty("--error-bar", `${element.offsetHeight}px`);
  }).observe(element);
  return element;
}

function setVisible(element: HTMLElement, visible: boolean): void {
  element.hidden = !visible;
  document.body?.classList.toggle("kivrel-has-error-bar", visible);
}

function mount(element: HTMLElement): void {
  document.body.append(element);
  setVisible(element, !element.hidden);
}

function alertFailure(reason: unknown): void {
  alert(`Không lưu được: ${reasonOf(reason)}`);
}

export const ErrorGuard: ErrorGuardApi = {
  show(message) {
    if (typeof document === "undefined") return;
    installStyle();
    if (!bar) {
      const made = makeBar();
      bar = made;
      if (document.body) mount(made);
      else document.addEventListener("DOMContentLoaded", () => mount(made), { once: true });
    }
    setVisible(bar, true);
    bar.querySelector(".eg-msg div")!.textContent = message || lastMsg;
    shown = true;
  },

  emergencySave() {
    try {
      if (app?.ProjectFile) {
        // Always save to a new file. The project may be damaged after an error and must not replace the last
        // good file.
        const saving = Promise.resolve(app.ProjectFile.save(true));
        saving.catch(alertFailure);
        return saving;
      }
      if (typeof app?.Project?.toJSON === "function" && app.util) {
        const json = JSON.stringify(app.Project.toJSON());
        const stamp = new Date().toISOString().slice(0, 19).replace(/[T:]/g, "-");
        const file = new Blob([json], { type: "application/json" });
        const saving = app.util.download(file, `khoi-phuc-khan-${stamp}.kivrel`).then(Boolean);
        saving.catch(alertFailure);
        return saving;
      }
    } catch (error) {
      alertFailure(error);
    }
    return Promise.resolve(false);
  },

  lastMessage: () => lastMsg,
  shown: () => shown,
};

function handle(event: Event, given: string): void {
  const message = given || "Lỗi không xác định";
  const lower = message.toLowerCase();
  if (HARMLESS_ERRORS.some((text) => lower.includes(text))) return;
  lastMsg = message.slice(0, MAX_MESSAGE_CHARS);
  event.preventDefault();
  ErrorGuard.show(lastMsg);
  app?.emit("app:error", { message: lastMsg });
}

function reasonText(reason: unknown): string {
  if (reason === undefined || reason === null || reason === "") return "Promise bị từ chối";
  const { message, stack } = reason as Partial<Error>;
  return message || stack || String(reason);
}

/**
 * Called once the application object exists. The error bar needs it for saving the project and for explaining errors.
 * Until then, the bar's functions are only available as a global variable, which is deleted here.
 */
export function connect(to: AppObject, reasons: typeof reasonOf): void {
  app = to;
  reasonOf = reasons;
  delete page.__kivrelErrorGuard;
}

const page = globalThis as { __kivrelErrorGuard?: ErrorGuardApi };
if (typeof window !== "undefined") {
  page.__kivrelErrorGuard = ErrorGuard;
  window.addEventListener("error", (event) => {
    handle(event, event.message || event.error?.message || "Lỗi script");
  });
  window.addEventListener("unhandledrejection", (event) => handle(event, reasonText(event.reason)));
}
