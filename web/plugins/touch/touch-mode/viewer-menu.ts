import { App } from "../../../core/app";
import type { PopupMenuItem } from "../../../core/defs";
import { commands } from "../../../core/registry";
import { UI } from "../../../ui/api";

const GROUPS = [
  ["edit.undo", "edit.redo"],
  ["sel.copyToLayer", "sel.cutToLayer", "sel.copy", "sel.paste", "sel.deselect", "sel.invert", "sel.all"],
  ["edit.duplicate", "edit.delete", "layer.split", "layer.freeze"],
  ["view.fit"],
];

/** Returns the menu items for the selected layer that aren't in the main part of the menu. */
function layerItems(): PopupMenuItem[] {
  const shown = GROUPS.flat();
  return commands
    .registered()
    .filter(({ id, contexts }) => contexts?.includes("layer") && !shown.includes(id))
    .map(({ id }) => UI.commandItem(id));
}

/** Opens the context menu for a finger that rests on the picture. */
export function openViewerMenu(x: number, y: number): void {
  const groups: PopupMenuItem[][] = GROUPS.map((ids) =>
    ids.filter((id) => commands.has(id)).map((id) => UI.commandItem(id)),
  );
  const own = App.state.selection.length ? layerItems() : [];
  if (own.length) groups.push([{ label: "Lớp đang chọn", submenu: own }]);
  const items = groups.filter((group) => group.length).flatMap((group) => [{ separator: true }, ...group]);
  UI.popupMenu(items.slice(1), x, y);
}
