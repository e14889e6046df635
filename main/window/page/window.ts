import { call } from "./link";

type Listener<E extends Event> = (event: E) => void;

/** Calls `listener` after every listener of the page, for events that the page has left to the browser. */
function leftover<K extends keyof WindowEventMap>(type: K, listener: Listener<WindowEventMap[K]>): void {
  const last = (event: WindowEventMap[K]) => {
    if (!event.defaultPrevented) listener(event);
  };
  const queue = () => {
    // Joining anew on each event's way down puts it behind whatever the page has added since.
    window.removeEventListener(type, last as EventListener);
    window.addEventListener(type, last as EventListener, { passive: false });
  };
  window.addEventListener(type, queue, { capture: true, passive: true });
}

const editable = (event: Event) =>
  event
    .composedPath()
    .some((node) => node instanceof HTMLElement && node.matches("input,textarea,[contenteditable]"));

/** The window's title is the page's with the program's name before it; the page sees its own. */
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

const LEAST = { width: 900, height: 600 };
/** After the last motion of the edge that is being dragged. */
const SETTLED = 120;

/** The browser lets its windows shrink until nothing of the editor is left to work with. */
export function watchSize(): void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const grow = () => {
    const width = Math.max(outerWidth, Math.min(LEAST.width, screen.availWidth));
    const height = Math.max(outerHeight, Math.min(LEAST.height, screen.availHeight));
    if (width > outerWidth || height > outerHeight) resizeTo(width, height);
  };
  window.addEventListener("resize", () => {
    clearTimeout(timer);
    timer = setTimeout(grow, SETTLED);
  });
}

/** F11 belongs to the window. Reloading goes through the host, which has to know a reload from a close. */
export function watchKeys(): void {
  const fullscreen = (event: KeyboardEvent) => {
    if (event.key !== "F11") return;
    event.preventDefault();
    event.stopImmediatePropagation();
    if (event.type === "keydown" && !event.repeat) void call("svl:fullscreen");
  };
  window.addEventListener("keydown", fullscreen, true);
  window.addEventListener("keyup", fullscreen, true);
  leftover("keydown", (event) => {
    const control = event.ctrlKey || event.metaKey;
    if (event.key !== "F5" && !(control && event.key.toLowerCase() === "r")) return;
    event.preventDefault();
    void call("svl:reload");
  });
}

/** What a browser does with a file, a link or a right click that the page has left alone has no place here. */
export function watchBrowserHabits(): void {
  leftover("dragover", (event) => {
    if (editable(event) && !event.dataTransfer?.types.includes("Files")) return;
    event.preventDefault();
    if (event.dataTransfer) event.dataTransfer.dropEffect = "none";
  });
  leftover("contextmenu", (event) => {
    if (!editable(event)) event.preventDefault();
  });
}

interface NavigateEvent extends Event {
  navigationType: string;
  downloadRequest: string | null;
  destination: { url: string };
}

/** The window stays on the editor: web addresses open in the user's own browser, others nowhere. */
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

/** New windows are never opened, in frames neither. */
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
  leftover("click", follow);
  leftover("auxclick", follow);
}
