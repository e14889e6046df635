const TYPED = new Set(
  "text search email url password tel number date time datetime-local month week".split(" "),
);

export const isEditable = (target: EventTarget | null): boolean =>
  target instanceof HTMLElement && target.isContentEditable;

/** Whether the user types text in this element. Sliders, check boxes, lists and buttons don't count. */
export function isTyping(element: EventTarget | null): boolean {
  if (element instanceof HTMLInputElement) {
    return TYPED.has((element.getAttribute("type") || "text").toLowerCase());
  }
  return element instanceof HTMLTextAreaElement || isEditable(element);
}

/** Whether the cursor is in a text field, so that the next letters belong there. */
export const isTypingNow = (): boolean => typeof document !== "undefined" && isTyping(document.activeElement);
