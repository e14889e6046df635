/**
 * Keeps key events from the page while the dialog is open. `take` handles a key event and returns true to prevent the
 * browser's default action, false to allow it, or undefined if no dialog is open. Call this function before the page
 * adds its own listeners.
 */
export function keepKeys(take: (event: KeyboardEvent) => boolean | undefined): void {
  const keep = (event: KeyboardEvent) => {
    // Ignores key events that the page's scripts have created.
    if (!event.isTrusted) return;
    const used = take(event);
    if (used === undefined) return;
    event.stopImmediatePropagation();
    if (used) event.preventDefault();
  };
  for (const type of ["keydown", "keypress", "keyup"] as const) window.addEventListener(type, keep, true);
}
