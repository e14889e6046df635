import { topModal } from "../../ui/modal";

const TYPED = new Set(
  "text search email url password tel number date time datetime-local month week".split(" "),
);

const PRESSABLE = "button, input, select, a, summary";
const KEEPS_FOCUS = "input, textarea, select, label, [data-keepfocus]";

const editable = (target: EventTarget | null): boolean =>
  target instanceof HTMLElement && target.isContentEditable;

/** Inputs of every kind, lists and texts: whatever may want a key for itself. */
export function isField(target: EventTarget | null): boolean {
  return (target instanceof Element && target.matches("input, textarea, select")) || editable(target);
}

/** The user writes text there; sliders, check boxes, lists and buttons don't count. */
export function isTyping(element: EventTarget | null): boolean {
  if (element instanceof HTMLInputElement) {
    return TYPED.has((element.getAttribute("type") || "text").toLowerCase());
  }
  return element instanceof HTMLTextAreaElement || editable(element);
}

export function unfocus(element: EventTarget | null): void {
  if (element instanceof HTMLElement && element.matches(PRESSABLE)) element.blur();
}

/** A button that keeps the focus after a click would take the next Space or Enter. */
export function leaveButton(): void {
  if (document.activeElement instanceof HTMLButtonElement) document.activeElement.blur();
}

/** A press outside the text being written ends the writing, so that shortcuts work again at once. */
export function leaveTextOnPress(target: EventTarget | null): void {
  const active = document.activeElement;
  if (!(active instanceof HTMLElement) || !isTyping(active) || !(target instanceof Element)) return;
  if (!active.contains(target) && !editable(target) && !target.closest(KEEPS_FOCUS)) active.blur();
}

/** Dialogs, and whatever else covers the window. */
export const dialogOpen = (): boolean =>
  topModal() !== undefined || document.getElementsByClassName("dlg-overlay").length > 0;
