/**
 * While the dialog is open, keys belong to it alone. `take` gets each press and answers undefined when there is no
 * dialog. Has to listen before the page does.
 */
export function keepKeys(take: (event: KeyboardEvent) => boolean | undefined): void {
  const keep = (event: KeyboardEvent) => {
    // The page could make up presses of its own.
    if (!event.isTrusted) return;
    const used = take(event);
    if (used === undefined) return;
    event.stopImmediatePropagation();
    if (used) event.preventDefault();
  };
  for (const type of ["keydown", "keypress", "keyup"] as const) window.addEventListener(type, keep, true);
}
