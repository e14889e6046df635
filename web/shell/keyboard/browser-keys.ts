import { isTyping } from "./focus";
import { names } from "./names";

/**
 * Keys whose own action in the browser would tear the user out of the work, whatever the editor does with
 * them: also while a dialog is open, in a text field, or when the command declines.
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
  "Ctrl+Shift+C", // opens them as well
  "Ctrl+Shift+J", // opens their console
]);

/** Alt picks colours and pans; released alone it would put the focus into the window's menu. */
const isLoneAlt = (event: KeyboardEvent): boolean => event.key === "Alt" && !isTyping(event.target);

export function suppressBrowserKeys(event: KeyboardEvent): void {
  if (isLoneAlt(event) || SUPPRESSED.has(names.combo(event))) event.preventDefault();
}
