/**
 * A dialog, progress box or overlay that covers the page. Modals form a stack, and only the top one receives
 * keys.
 *
 * The covering element must carry the class `dlg-overlay`.
 */
export interface Modal {
  el: HTMLElement;
  /**
   * What Escape does while this modal is on top. If omitted, Escape does nothing, not even in the modals
   * below.
   */
  escape?(): void;
  /**
   * Set for dialogs that Escape closes. If several of them are neighbours at the top of the stack, one press of Escape
   * goes to all of them, the lowest first.
   */
  together?: boolean;
  /** Commands whose shortcuts also work while this modal is on top, and what they do then, by the command's id. */
  shortcuts?: Record<string, () => void>;
}

/** Marks a control that handles Escape itself, for example to give up typing. */
export const OWN_ESCAPE = "data-own-escape";
/** Marks a text field in which Alt with a letter types a character and runs no shortcut. */
export const OWN_ALT = "data-own-alt";

const FOCUSABLE = "button, input, select, textarea, a[href], [tabindex]";
const stack: Modal[] = [];

/** Puts a modal on top of the stack. Returns a function that removes it. */
export function pushModal(modal: Modal): () => void {
  // The listener for keys is added when the first modal opens. Listeners that record shortcuts were added earlier and
  // therefore run first.
  if (!stack.length) document.addEventListener("keydown", onKey, true);
  stack.push(modal);
  return () => {
    const index = stack.indexOf(modal);
    if (index < 0) return;
    stack.splice(index, 1);
    if (!stack.length) document.removeEventListener("keydown", onKey, true);
  };
}

export function topModal(): Modal | undefined {
  return stack.at(-1);
}

function onKey(event: KeyboardEvent): void {
  const top = topModal();
  if (!top || event.defaultPrevented || event.isComposing) return;
  const target = event.target as Element;
  if (event.key === "Escape") {
    if (target.closest(`[${OWN_ESCAPE}]`)) return;
    if (top.escape) event.stopPropagation();
    pressEscape();
  } else if (event.key === "Tab") keepTabInside(event, top.el, target);
  else if (isBehind(target) && !/^F\d/.test(event.key) && !event.ctrlKey && !event.metaKey) {
    // A button or field below the dialog may still have the focus. Keys must neither press it nor type into
    // it.
    event.preventDefault();
  }
}

function pressEscape(): void {
  let from = stack.length - 1;
  while (stack[from].together && stack[from - 1]?.together) from--;
  for (const modal of stack.slice(from)) modal.escape?.();
}

function isBehind(target: Element): boolean {
  if (topModal()?.el.contains(target)) return false;
  const page = document.getElementById("app");
  return !!page?.contains(target) || stack.some((modal) => modal.el.contains(target));
}

/** Keeps the Tab key from moving the focus out of the top modal, even if the focus was still on the page below. */
function keepTabInside(event: KeyboardEvent, box: HTMLElement, target: Element): void {
  const stops = [...box.querySelectorAll<HTMLElement>(FOCUSABLE)].filter(
    (el) => el.tabIndex >= 0 && !el.matches(":disabled") && el.checkVisibility({ visibilityProperty: true }),
  );
  const edge = event.shiftKey ? stops[0] : stops.at(-1);
  const inside = box.contains(target);
  if (inside && target !== edge) return;
  if (!inside && target !== document.body && !isBehind(target)) return;
  event.preventDefault();
  (event.shiftKey ? stops.at(-1) : stops[0])?.focus();
}
