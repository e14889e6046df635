import { isTyping } from "../../ui/typing";
import { names } from "./names";

/**
 * On macOS, other keys lead to the previous or next page. In the names of these keys, "Ctrl" stands for the Command
 * key.
 */
const isMac = /Mac/.test(globalThis.navigator?.platform ?? "");
const PAGE_KEYS = isMac ? ["Ctrl+[", "Ctrl+]"] : ["Alt+Left", "Alt+Right", "BrowserBack", "BrowserForward"];
/** Keys that edit the text in a text field, but lead to another page elsewhere, depending on the browser. */
const PAGE_KEYS_OUTSIDE_TEXT = [
  "Backspace",
  "Shift+Backspace",
  ...(isMac ? ["Ctrl+Left", "Ctrl+Right"] : []),
];

/**
 * Shortcuts of the browser that would interrupt the user's work. They are suppressed everywhere, also in dialogs and
 * text fields, even if the editor has no use for the key.
 */
const SUPPRESSED = new Set([
  "F1", // opens the browser's help
  "Ctrl+S", // saves the page
  "Ctrl+O", // opens a file in place of the editor
  "Ctrl+P", // prints the page
  "Ctrl+D", // adds a bookmark
  "Ctrl+J", // lists downloads
  "Ctrl+R", // reloads
  "Ctrl+Shift+I", // opens the developer tools
  "Ctrl+Shift+C", // opens the developer tools too
  "Ctrl+Shift+J", // opens the console of the developer tools
]);

/**
 * Whether the Alt key was pressed or released outside a text field. The editor uses Alt to pick colours and to pan, so
 * the browser must not move the focus to its own menu when Alt is released.
 */
const isLoneAlt = (event: KeyboardEvent): boolean => event.key === "Alt" && !isTyping(event.target);

/** Keeps a key press from leading to the previous or next page. */
export function stayOnPage(event: KeyboardEvent): void {
  const combo = names.combo(event);
  if (PAGE_KEYS.includes(combo) || (PAGE_KEYS_OUTSIDE_TEXT.includes(combo) && !isTyping(event.target)))
    event.preventDefault();
}

export function suppressBrowserKeys(event: KeyboardEvent): void {
  if (isLoneAlt(event) || SUPPRESSED.has(names.combo(event))) event.preventDefault();
  stayOnPage(event);
}
