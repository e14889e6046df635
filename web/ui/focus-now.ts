import { firstInput } from "./first-input";

/** The element that has the focus until the next press. */
let kept: HTMLElement | null = null;

/**
 * Moves the focus to an element at once, also while a press is handled. After `pointerdown`, the browser would move the
 * focus to the pressed element: for a mouse immediately, for a finger after it is lifted. This is prevented.
 *
 * Never focus a text field later, for example in a timeout: on a busy computer, the user's first letters would be
 * handled before, and run shortcuts.
 */
export function focusNow(element: HTMLElement, options?: FocusOptions): void {
  kept = element;
  element.focus(options);
}

/** Puts the cursor into a text field at once, as `focusNow` does, and selects its text. */
export function typeNow(field: HTMLInputElement | HTMLTextAreaElement): void {
  focusNow(field);
  field.select();
}

let applying: HTMLElement | null = null;

/**
 * Makes a text field apply what was typed so far, although the user goes on typing. Many fields only do this when they
 * lose the focus, so it is taken away for a moment.
 */
export function applyTyped(field: HTMLElement): void {
  applying = field;
  field.blur();
  applying = null;
  if (field.isConnected) field.focus({ preventScroll: true });
}

/**
 * Whether a text field that loses the focus will get it back, so that it must stay open: it only applies what was typed,
 * or the user has turned to another window, for example to the dialog for saving.
 */
export const staysOpen = (field: HTMLElement): boolean =>
  field === applying || field === document.activeElement;

if (typeof window !== "undefined") {
  firstInput.add({
    id: "kept-focus",
    order: -190,
    events: ["pointerdown", "mousedown"],
    see(event) {
      if (event.type === "pointerdown") kept = null;
      else if (kept && document.activeElement === kept) event.preventDefault();
    },
  });
}
