/**
 * Focuses the active field again after a dialog of the host has closed. Without this the browser shows the focus in
 * the field, but typed letters don't reach it.
 */
export function refocus(): void {
  const field = document.activeElement;
  if (!(field instanceof HTMLElement) || field === document.body) return;
  field.blur();
  field.focus();
}
