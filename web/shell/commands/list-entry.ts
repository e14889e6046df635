import { App } from "../../core/app";
import { firstInput } from "../../ui/first-input";
import { type Actions, selectedKinds } from "./targets";

/**
 * The user has clicked an entry of a list, such as a medium or a brush. This object tells what keys such as Delete do
 * with the entry. Null if something else was clicked since.
 */
let entry: Actions | null = null;
/**
 * After a click on a list entry, keys such as Delete act on this entry until the user presses elsewhere. This is the
 * CSS selector of an area that doesn't count as elsewhere, such as the panel with a brush's settings. Null if the entry
 * has no such area.
 */
let areaSelector: string | null = null;
/** Whether the clicked list entry is something that the user applies to layers, such as a brush. */
let isTool = false;
/** Whether the user has pressed anything in the area of `areaSelector` since the click on the list entry. */
let isInUse = false;

/**
 * Call this when the user clicks an entry of a list, such as a medium or a brush. Keys then act on this entry, and not
 * on the selected layers. Everything else stays selected: the user may be choosing a brush for the selected layer.
 *
 * `actions.delete` does the same as the entry's own delete button, but asks first if Undo can't bring the entry back.
 * The entry may already be gone when `actions.delete` is called.
 *
 * After the next press elsewhere, keys act on the selected layers again. `ownArea` is a selector of elements in which
 * presses don't count, such as the panel with the entry's settings.
 */
export function pickEntry(actions: Actions, ownArea: string | null = null): void {
  entry = actions;
  areaSelector = ownArea;
  isTool = isInUse = false;
}

/**
 * Call this instead of `pickEntry` when the user clicks a list entry that can be applied to layers, such as a brush.
 * Once the user has pressed something in its panel, for example to set up the brush, only Delete still acts on the
 * entry. Other keys act on the selected layers.
 */
export function pickTool(remove: (() => unknown) | undefined, panel: string): void {
  pickEntry({ delete: remove }, panel);
  isTool = true;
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
  leaves: (action) => isTool && isInUse && action !== "delete",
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
// After a press elsewhere in the editor, keys no longer act on the list entry that was clicked last. Presses in
// menus, dialogs and the touch bar don't count, because these act on the entry. All of them except the menubar are
// outside the element `#app`.
firstInput.add({
  id: "list-entry",
  order: 50,
  events: ["pointerdown"],
  see({ target }) {
    if (!(target instanceof Element) || !target.closest("#app") || target.closest(".mb-item")) return;
    if (!areaSelector || !target.closest(areaSelector)) leaveEntry();
    isInUse = true;
  },
});
