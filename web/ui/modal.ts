/**
 * Everything that covers the page (dialogs, progress boxes, full-window overlays) stands on one stack.
 * Keys belong to the top one only. Give the covering element the class `dlg-overlay`.
 */
export interface Modal {
  el: HTMLElement;
  /** What Escape does here. Without it the key does nothing, also not to what lies below. */
  escape?(): void;
}

const stack: Modal[] = [];

/** Puts a modal on top; returns its removal. */
export function pushModal(modal: Modal): () => void {
  stack.push(modal);
  return () => {
    const index = stack.indexOf(modal);
    if (index >= 0) stack.splice(index, 1);
  };
}

export function topModal(): Modal | undefined {
  return stack.at(-1);
}
