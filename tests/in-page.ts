/**
 * Functions that tests run inside the page, some of them before the program starts. Each function is sent to the page
 * as text, so it must not use anything outside its own body.
 */

interface Press {
  x: number;
  y: number;
  time: number;
}

/**
 * Remembers when and where the left mouse button was pressed. The program treats two quick presses at about the same
 * position as a double press, even with another press between them, which tests often have to avoid.
 */
export function notePresses(): void {
  const presses: Press[] = [];
  Object.assign(window, { presses });
  const note = ({ button, clientX: x, clientY: y, timeStamp: time }: PointerEvent) => {
    if (button === 0) presses.unshift({ x, y, time });
  };
  window.addEventListener("pointerdown", note, true);
}

/** Waits until a press at this position can no longer be the second half of a double press. */
export async function untilNoDoublePress({ x, y }: { x: number; y: number }): Promise<void> {
  // Slightly more than the program's own limits for a double press.
  const [LONGEST_MS, FARTHEST_PX] = [510, 30];
  const { presses = [] } = window as { presses?: Press[] };
  const latest = presses.find((press) => Math.hypot(x - press.x, y - press.y) <= FARTHEST_PX);
  if (!latest) return;
  const left = latest.time + LONGEST_MS - performance.now();
  if (left > 0) await new Promise((done) => setTimeout(done, left));
}

/**
 * Waits until the program shows what the last action has changed. A menu entry starts its work only after the menu has
 * closed, and panels are drawn anew with the next frame, for which a busy computer needs a while. Hidden pages have no
 * frames.
 */
export async function untilShown(): Promise<void> {
  await new Promise((next) => setTimeout(next));
  if (!document.hidden) await new Promise(requestAnimationFrame);
}

/** Records the program's messages, because they may disappear before a busy test reads them. */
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

/** Returns whether the program has shown this text since the last call. Removes the message and all earlier ones. */
export function hasSaid(text: string | RegExp): boolean {
  const { said = [] } = window as { said?: string[] };
  const at = said.findLastIndex((one) => (typeof text === "string" ? one.includes(text) : text.test(one)));
  return said.splice(0, at + 1).length > 0;
}

/** Hides the name of the emulated graphics card. The program doesn't use a card that it recognises as emulated. */
export function hideCardName(): void {
  const { prototype } = WebGLRenderingContext;
  const { getParameter } = prototype;
  const NAME = 0x9246;
  prototype.getParameter = function (name) {
    return name === NAME ? "Card 3000" : getParameter.call(this, name);
  };
}

/**
 * Replaces the browser's file pickers, which tests can't control. The replacements return files of the page's private
 * folder and record their options in `pickerCalls`. Like the real ones, they only open during a click or key press.
 */
export function usePrivateFolderForPickers(): void {
  const folder = () => navigator.storage.getDirectory();
  const page = window as { openNext?: string; pickerCalls?: object[] };
  const asked = (options: object = {}) => {
    if (!navigator.userActivation.isActive)
      throw new DOMException("Must be handling a user gesture to show a file picker.", "SecurityError");
    (page.pickerCalls ??= []).push({ ...options });
  };
  // The program opens no pickers in automated browsers, so the page must not look automated.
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
