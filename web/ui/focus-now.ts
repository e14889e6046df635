import { firstInput } from "./first-input";

/** The element to which `focusNow` has moved the focus. The focus stays there until the next press. */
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

/** The field from which `applyTyped` is taking the focus for a moment. */
let applying: HTMLElement | null = null;

/**
 * Makes a text field apply what was typed so far, although the user goes on typing. Many fields apply their text only
 * when they lose the focus, so this function takes the focus away for a moment.
 */
export function applyTyped(field: HTMLElement): void {
  applying = field;
  field.blur();
  applying = null;
  if (field.isConnected) field.focus({ preventScroll: true });
}

/**
 * Returns the element that has the focus. If `applyTyped` has just taken the focus from an element and will give it
 * back, returns this element.
 */
export const focusedNow = (): Element | null => applying ?? document.activeElement;

/**
 * For a text field that closes when the user leaves it. Calls `apply` each time the field loses the focus. `stays` is
 * true if the field must stay open, because it gets the focus back: the user has only turned to another window, such as
 * the dialog for saving, or `applyTyped` has taken the focus for a moment.
 */
export function onLeave(field: HTMLElement, apply: (stays: boolean) => void): void {
  field.addEventListener("blur", () => {
    const isInOtherWindow = field === document.activeElement;
    apply(isInOtherWindow || field === applying);
    // While the user is in another window, the focus can move without a `blur` event, for example because files are
    // dropped on the page. So check the focus when the user returns.
    const returned = () => field === document.activeElement || apply(false);
    if (isInOtherWindow) window.addEventListener("focus", returned, { once: true });
  });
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
