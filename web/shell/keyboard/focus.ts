import { topModal } from "../../ui/modal";
import { isEditable, isTyping } from "../../ui/typing";

const PRESSABLE = "button, input, select, a, summary";
const KEEPS_FOCUS = "input, textarea, select, label, [data-keepfocus]";

/** Whether the element is an input, a list or editable text, and may need a key for itself. */
export function isField(target: EventTarget | null): boolean {
  return (target instanceof Element && target.matches("input, textarea, select")) || isEditable(target);
}

export function unfocus(element: EventTarget | null): void {
  if (element instanceof HTMLElement && element.matches(PRESSABLE)) element.blur();
}

/** Removes the focus from a button. After a click the button would otherwise react to Space and Enter. */
export function leaveButton(): void {
  if (document.activeElement instanceof HTMLButtonElement) document.activeElement.blur();
}

let lastPressed: Element | null = null;

/**
 * Removes the focus from a field or an entry of a list when the user presses elsewhere, so that shortcuts work again at
 * once. The browser doesn't do this itself where a press starts a drag, as in the timeline.
 */
export function leaveFieldOnPress(target: EventTarget | null): void {
  lastPressed = target instanceof Element ? target : null;
  const active = document.activeElement;
  if (!(active instanceof HTMLElement) || !lastPressed || active.contains(lastPressed)) return;
  if (!isField(active) || !(isEditable(target) || lastPressed.closest(KEEPS_FOCUS))) active.blur();
}

/** Removes the focus from a field when something is dropped elsewhere: the user has finished typing. */
export function leaveFieldOnDrop({ target }: Event): void {
  const active = document.activeElement;
  if (active instanceof HTMLElement && target !== active) active.blur();
}

/**
 * Removes the focus from a list or check box after the user has chosen a value with the pointer. Keyboard users stay
 * in the field, because they may want to choose again.
 */
export function leaveChosen({ target }: Event): void {
  if (!(target instanceof HTMLElement) || isTyping(target) || dialogOpen()) return;
  if (lastPressed === target || lastPressed?.closest("label")?.control === target) target.blur();
}

/**
 * Whether the user has opened this list with the pointer and closed it again, maybe without a choice. The list still
 * has the focus, but the next key is meant as a shortcut. An open list doesn't matter here, because the browser then
 * keeps all keys to itself.
 */
export const isClosedList = (target: EventTarget | null): target is HTMLSelectElement =>
  target instanceof HTMLSelectElement && target === lastPressed && !dialogOpen();

/** Whether a dialog or another overlay covers the window. */
export const dialogOpen = (): boolean =>
  topModal() !== undefined || document.getElementsByClassName("dlg-overlay").length > 0;
