/** After a modal dialog of the host the field that has the focus again shows it, but takes no letters before it gets it anew. */
export function refocus(): void {
  const field = document.activeElement;
  if (!(field instanceof HTMLElement) || field === document.body) return;
  field.blur();
  field.focus();
}
