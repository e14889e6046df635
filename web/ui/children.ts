/**
 * Makes `wanted` the only children of `parent`, in this order. Elements that are already in the right place aren't
 * moved, because a moved element loses its focus and hover state, and closes its open list.
 */
export function setChildren(parent: Element, wanted: readonly Element[]): void {
  const keep = new Set(wanted);
  for (const child of [...parent.children]) if (!keep.has(child)) child.remove();
  let next = parent.firstElementChild;
  for (const element of wanted) {
    if (element === next) next = next.nextElementSibling;
    else parent.insertBefore(element, next);
  }
}
