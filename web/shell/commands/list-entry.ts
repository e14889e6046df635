import { App } from "../../core/app";
import { firstInput } from "../../ui/first-input";
import { type Actions, selectedKinds } from "./targets";

/** What keys can do with the entry that the user has clicked last in a list; null if something else was clicked since. */
let entry: Actions | null = null;
/** The panel in which the user has pressed last; null if it was elsewhere, for example in a menu. */
let pressedPanel: Element | null = null;

/**
 * Call this when the user clicks an entry of a list, such as a medium or a brush. Keys then act on this entry, and not
 * on the selected layers. Everything else stays selected: the user may be choosing a brush for the selected layer.
 *
 * `delete` does the same as the entry's own delete button. The entry may be gone when it is called.
 */
export function pickEntry(actions: Actions): void {
  entry = actions;
}

function leaveEntry(): void {
  entry = null;
}

selectedKinds.add({
  id: "list-entry",
  order: 0,
  name: "một mục trong danh sách",
  has: () => entry !== null,
  leave: leaveEntry,
  get delete() {
    return entry?.delete;
  },
  get copy() {
    return entry?.copy;
  },
  get cut() {
    return entry?.cut;
  },
  get duplicate() {
    return entry?.duplicate;
  },
});

App.on("selection:changed", leaveEntry);
// Whoever presses in another panel, for example to change the selected layer, no longer means the entry. Menus act on it.
firstInput.add({
  id: "list-entry",
  order: 50,
  events: ["pointerdown"],
  see({ target }) {
    const panel = target instanceof Element ? target.closest(".panel-body") : null;
    if (panel && panel !== pressedPanel) leaveEntry();
    pressedPanel = panel;
  },
});
