import { isBusy } from "../../ui/input-order";
import { isTyping } from "../../ui/typing";
import { Keyboard } from "./api";

/** What the browser does in a text field for keys that type no character. */
const EDITING: Readonly<Record<string, string>> = {
  Backspace: "delete",
  Delete: "forwardDelete",
  Enter: "insertLineBreak",
};

/** Does in the text field what the browser would have done if the key had been pressed there. */
function typeIn(field: Element, { key, code, ctrlKey, metaKey, shiftKey, altKey }: KeyboardEvent): void {
  const keys = { key, code, ctrlKey, metaKey, shiftKey, altKey };
  const isOpen = field.dispatchEvent(
    new KeyboardEvent("keydown", { ...keys, bubbles: true, cancelable: true }),
  );
  if (!isOpen || document.activeElement !== field) return;
  if (ctrlKey || metaKey) {
    if (key.toLowerCase() === "a") document.execCommand("selectAll");
  } else if (key.length === 1) document.execCommand("insertText", false, key);
  else if (EDITING[key]) document.execCommand(EDITING[key]);
}

/**
 * The element that the user has focused while earlier input was still being worked on. Key presses that wait since then
 * weren't meant for it.
 */
let enteredLater: EventTarget | null = null;

/** Call this when an element gets the focus. */
export function trackFocus({ target }: FocusEvent): void {
  enteredLater = isBusy() ? target : null;
}

/**
 * Handles a key press that had to wait until earlier input was finished. If this input has opened a text field, such as
 * that of a new title, the key belongs to the field.
 */
export function pressLate(event: KeyboardEvent): void {
  const field = document.activeElement;
  const isOpenedByInput = field !== event.target && field !== enteredLater;
  if (field && isOpenedByInput && isTyping(field)) typeIn(field, event);
  else Keyboard.onKey(event);
}
