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
