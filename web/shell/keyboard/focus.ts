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

let pressed: Element | null = null;

/** A press outside the field in use ends its use, so that shortcuts work again at once. */
export function leaveFieldOnPress(target: EventTarget | null): void {
  pressed = target instanceof Element ? target : null;
  const active = document.activeElement;
  if (!(active instanceof HTMLElement) || !isField(active) || !pressed) return;
  if (!active.contains(pressed) && !editable(target) && !pressed.closest(KEEPS_FOCUS)) active.blur();
}

/** What was chosen with the pointer is done; who came by keyboard may want the next value of the same field. */
export function leaveChosen({ target }: Event): void {
  if (!(target instanceof HTMLElement) || isTyping(target) || dialogOpen()) return;
  if (pressed === target || pressed?.closest("label")?.control === target) target.blur();
}

/** Dialogs, and whatever else covers the window. */
export const dialogOpen = (): boolean =>
  topModal() !== undefined || document.getElementsByClassName("dlg-overlay").length > 0;
