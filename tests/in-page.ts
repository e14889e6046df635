/** Functions that run inside the page, before the program or beside it: keep each one self-contained. */

interface Press {
  x: number;
  y: number;
  time: number;
}

/** Remembers the latest press: the program takes another one soon after it, on the same place, for a double press. */
export function notePresses(): void {
  const page = window as { latestPress?: Press };
  const note = ({ button, clientX: x, clientY: y, timeStamp: time }: PointerEvent) => {
    if (button === 0) page.latestPress = { x, y, time };
  };
  window.addEventListener("pointerdown", note, true);
}

/** Waits until a press on that place can no longer be the second half of a double press. */
export async function untilSingle({ x, y }: { x: number; y: number }): Promise<void> {
  // A little more than the program allows between the two.
  const [LONGEST_MS, FARTHEST_PX] = [510, 30];
  const { latestPress: latest } = window as { latestPress?: Press };
  if (!latest || Math.hypot(x - latest.x, y - latest.y) > FARTHEST_PX) return;
  const left = latest.time + LONGEST_MS - performance.now();
  if (left > 0) await new Promise((done) => setTimeout(done, left));
}

/** Keeps what the program says: its messages go after moments, before a busy machine comes to read them. */
export function noteMessages(): void {
  const said: string[] = [];
  Object.assign(window, { said });
  const messages = new MutationObserver((changes) => {
    for (const { addedNodes } of changes) for (const node of addedNodes) said.push(node.textContent ?? "");
  });
  const list = new MutationObserver(() => {
    const found = document.getElementById("toasts");
    if (!found) return;
    list.disconnect();
    said.push(...[...found.children].map(({ textContent }) => textContent ?? ""));
    messages.observe(found, { childList: true });
  });
  document.addEventListener("DOMContentLoaded", () => list.observe(document.body, { childList: true }));
}

/** Whether the program has said this since it was asked last. */
export function hasSaid(text: string | RegExp): boolean {
  const { said = [] } = window as { said?: string[] };
  const at = said.findLastIndex((one) => (typeof text === "string" ? one.includes(text) : text.test(one)));
  return said.splice(0, at + 1).length > 0;
}

/** The program leaves an imitated card alone where it knows its name. */
export function nameCard(): void {
  const { prototype } = WebGLRenderingContext;
  const { getParameter } = prototype;
  const NAME = 0x9246;
  prototype.getParameter = function (name) {
    return name === NAME ? "Card 3000" : getParameter.call(this, name);
  };
}

/**
 * The browser's own dialogs cannot be driven: the pickers answer with files of the page's private folder. Like
 * the real ones they open only inside a click or key press. What they were asked is kept in `pickerCalls`.
 */
export function usePrivateFolderForPickers(): void {
  const folder = () => navigator.storage.getDirectory();
  const page = window as { openNext?: string; pickerCalls?: object[] };
  const asked = (options: object = {}) => {
    if (!navigator.userActivation.isActive)
      throw new DOMException("Must be handling a user gesture to show a file picker.", "SecurityError");
    (page.pickerCalls ??= []).push({ ...options });
  };
  // The program shows no pickers to machines.
  Object.defineProperty(Navigator.prototype, "webdriver", { get: () => false });
  Object.assign(window, {
    showSaveFilePicker: async (options?: { suggestedName?: string }) => {
      asked(options);
      return (await folder()).getFileHandle(options?.suggestedName ?? "tep", { create: true });
    },
    showDirectoryPicker: async (options?: object) => {
      asked(options);
      return folder();
    },
    showOpenFilePicker: async (options?: object) => {
      asked(options);
      if (!page.openNext) throw new DOMException("The user aborted a request.", "AbortError");
      return [await (await folder()).getFileHandle(page.openNext)];
    },
  });
}
