import { App } from "../../core/app";
import { selectedKinds } from "./targets";

/** Deletes the entry that the user has clicked last in a list; null if something else was clicked since. */
let removeEntry: (() => unknown) | null = null;

/**
 * Call this when the user clicks an entry of a list, such as a medium or a brush. The Delete key then belongs to the
 * list, and doesn't delete the selected layers.
 *
 * `remove` does the same as the entry's own delete button. The entry may be gone when it is called.
 */
export function pickEntry(remove: () => unknown = () => {}): void {
  removeEntry = remove;
}

export function leaveEntry(): void {
  removeEntry = null;
}

selectedKinds.add({
  id: "list-entry",
  order: 0,
  name: "một mục trong danh sách",
  has: () => removeEntry !== null,
  leave: leaveEntry,
  delete: () => removeEntry?.(),
});

App.on("selection:changed", leaveEntry);
