import { isBusy } from "../../ui/input-order";
import { isTyping } from "../../ui/typing";
import { Keyboard } from "./api";

/** Names of the browser's editing commands for keys that type no character. */
const EDIT_COMMANDS: Readonly<Record<string, string>> = {
  Backspace: "delete",
  Delete: "forwardDelete",
  Enter: "insertLineBreak",
};

/** Types a key into a text field that got the focus only after the key was pressed. */
function typeIn(field: Element, { key, code, ctrlKey, metaKey, shiftKey, altKey }: KeyboardEvent): void {
  const keys = { key, code, ctrlKey, metaKey, shiftKey, altKey };
  const isAllowed = field.dispatchEvent(
    new KeyboardEvent("keydown", { ...keys, bubbles: true, cancelable: true }),
  );
  if (!isAllowed || document.activeElement !== field) return;
  if (ctrlKey || metaKey) {
    if (key.toLowerCase() === "a") document.execCommand("selectAll");
  } else if (key.length === 1) document.execCommand("insertText", false, key);
  else if (EDIT_COMMANDS[key]) document.execCommand(EDIT_COMMANDS[key]);
}

/**
 * The element that the user has focused while the editor was still handling earlier input; null if there is none. Keys
 * that were pressed before aren't meant for this element.
 */
let focusedWhileBusy: EventTarget | null = null;

/** Call this when an element gets the focus. */
export function trackFocus({ target }: FocusEvent): void {
  focusedWhileBusy = isBusy() ? target : null;
}

/**
 * Handles a key press that had to wait until earlier input was handled. If the earlier input has opened a text field,
 * such as that of a new title, the key is typed into the field.
 */
export function pressLate(event: KeyboardEvent): void {
  const field = document.activeElement;
  const isOpenedByInput = field !== event.target && field !== focusedWhileBusy;
  if (field && isOpenedByInput && isTyping(field)) typeIn(field, event);
  else Keyboard.onKey(event);
}
