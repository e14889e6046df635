import { call } from "./link";

type Listener<E extends Event> = (event: E) => void;

/** Calls `listener` after all listeners of the page, and only if none of them has called `preventDefault`. */
function onUnhandled<K extends keyof WindowEventMap>(type: K, listener: Listener<WindowEventMap[K]>): void {
  const last = (event: WindowEventMap[K]) => {
    if (!event.defaultPrevented) listener(event);
  };
  const queue = () => {
    // Adding the listener again for each event moves it behind the listeners that the page has added in the meantime.
    window.removeEventListener(type, last as EventListener);
    window.addEventListener(type, last as EventListener, { passive: false });
  };
  window.addEventListener(type, queue, { capture: true, passive: true });
}

const editable = (event: Event) =>
  event
    .composedPath()
    .some((node) => node instanceof HTMLElement && node.matches("input,textarea,[contenteditable]"));

/** Adds the program's name to the window's title. `document.title` still returns the page's own title. */
export function watchTitle(prefix: string): void {
  const own = Object.getOwnPropertyDescriptor(Document.prototype, "title");
  if (!own?.get || !own.set) return;
  const { get, set } = own;
  Object.defineProperty(document, "title", {
    configurable: true,
    get(): string {
      const full = get.call(document) as string;
      return full.startsWith(prefix) ? full.slice(prefix.length) : full;
    },
    set: (text: unknown) => set.call(document, prefix + String(text)),
  });
}

const MIN_WINDOW_SIZE = { width: 900, height: 600 };
/** If the window's size doesn't change for this many milliseconds, the user has probably finished resizing it. */
const RESIZE_END_MS = 120;

/**
 * Enlarges the window if the user makes it too small for the editor. Browsers have no setting for a minimum window
 * size.
 */
export function watchSize(): void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const grow = () => {
    const width = Math.max(outerWidth, Math.min(MIN_WINDOW_SIZE.width, screen.availWidth));
    const height = Math.max(outerHeight, Math.min(MIN_WINDOW_SIZE.height, screen.availHeight));
    if (width > outerWidth || height > outerHeight) resizeTo(width, height);
  };
  window.addEventListener("resize", () => {
    clearTimeout(timer);
    timer = setTimeout(grow, RESIZE_END_MS);
  });
}

/**
 * Handles F11 and the keys for reloading. Reloading goes through the host, which can't tell a reload by the browser
 * from closing the window.
 */
export function watchKeys(): void {
  const fullscreen = (event: KeyboardEvent) => {
    if (event.key !== "F11") return;
    event.preventDefault();
    event.stopImmediatePropagation();
    if (event.type === "keydown" && !event.repeat) void call("svl:fullscreen");
  };
  window.addEventListener("keydown", fullscreen, true);
  window.addEventListener("keyup", fullscreen, true);
  onUnhandled("keydown", (event) => {
    const control = event.ctrlKey || event.metaKey;
    if (event.key !== "F5" && !(control && event.key.toLowerCase() === "r")) return;
    event.preventDefault();
    void call("svl:reload");
  });
}

/** Turns off the browser's own drag and drop and its context menu wherever the page doesn't handle them. */
export function watchBrowserHabits(): void {
  onUnhandled("dragover", (event) => {
    if (editable(event) && !event.dataTransfer?.types.includes("Files")) return;
    event.preventDefault();
    if (event.dataTransfer) event.dataTransfer.dropEffect = "none";
  });
  onUnhandled("contextmenu", (event) => {
    if (!editable(event)) event.preventDefault();
  });
}

interface NavigateEvent extends Event {
  navigationType: string;
  downloadRequest: string | null;
  destination: { url: string };
}

/** Keeps the window on the editor's page. Links to other addresses open in the user's default browser. */
export function watchNavigation(origin: string, openLink: (url: string) => void): void {
  const navigation = (globalThis as { navigation?: EventTarget }).navigation;
  navigation?.addEventListener("navigate", (event) => {
    const { navigationType, downloadRequest, destination } = event as NavigateEvent;
    if (downloadRequest !== null || !event.cancelable) return;
    if (navigationType === "reload") {
      event.preventDefault();
      void call("svl:reload");
    } else if (new URL(destination.url).origin !== origin) {
      event.preventDefault();
      openLink(destination.url);
    }
  });
}

/** Opens links in the user's default browser instead of a new window, in frames too. */
export function watchLinks(openLink: (url: string) => void): void {
  window.open = (url) => {
    if (url) openLink(new URL(url, document.baseURI).href);
    return null;
  };
  const follow = (event: MouseEvent) => {
    const link = event.composedPath().find((node) => node instanceof HTMLAnchorElement);
    if (!link?.href || link.hasAttribute("download") || event.button === 2) return;
    const here = !link.target || /^_(self|parent|top)$/i.test(link.target);
    if (here && event.button === 0 && !event.ctrlKey && !event.metaKey && !event.shiftKey) return;
    event.preventDefault();
    openLink(link.href);
  };
  onUnhandled("click", follow);
  onUnhandled("auxclick", follow);
}
