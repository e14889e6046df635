import { App } from "../../../core/app";
import type { PopupMenuItem } from "../../../core/defs";
import { menuItems } from "../../../core/registry";
import { rowMenus } from "../../../panels/timeline/api";
import { findKey, refresh } from "../../../panels/timeline/keys/find";
import { deleteOnly, markKeys, pick, pickKeys } from "../../../shell/commands/targets";
import { UI } from "../../../ui/api";
import { MODES } from "./modes";
import { announce } from "./pick";

const LINE: PopupMenuItem = { separator: true };
const items = (...ids: string[]) => ids.map((id) => UI.commandItem(id));

const keyMenu = (): PopupMenuItem[] => [
  ...MODES.map(({ mode, label }) => UI.commandItem(`keys.${mode}`, { label })),
  LINE,
  ...items("keys.reverse", "keys.selBefore", "keys.selAfter", "keys.selSame"),
  LINE,
  ...items("keys.copy", "keys.cut", "keys.paste", "keys.duplicate"),
  LINE,
  UI.commandItem("edit.delete", { label: "Xóa keyframe đã chọn", run: () => deleteOnly("keys") }),
];

const editMenu = (): PopupMenuItem[] => [
  ...items("keys.selectAll", "keys.copy", "keys.paste"),
  LINE,
  ...items(...MODES.map(({ mode }) => `keys.${mode}`)),
];

export function emptyMenu(x: number, y: number): void {
  const deselect: PopupMenuItem = {
    label: "Bỏ chọn keyframe",
    enabled: () => App.state.selectedKeys.length > 0,
    run() {
      pickKeys([]);
      announce();
      refresh();
    },
  };
  const selectAll = UI.commandItem("keys.selectAll", { label: "Chọn tất cả keyframe" });
  UI.popupMenu([UI.commandItem("keys.paste"), selectAll, deselect], x, y);
}

rowMenus.add({
  id: "keyframe",
  order: 10,
  open(_, { target, clientX, clientY }) {
    const id = (target as Element).closest<HTMLElement>(".kf")?.dataset.kid;
    // A timeline that isn't active shows another composition. Its keyframes can't be edited before this composition
    // is open.
    if (!id || !findKey(id)) return false;
    if (!App.state.selectedKeys.includes(id)) {
      pick("keys");
      markKeys([id]);
      refresh();
    }
    UI.popupMenu(keyMenu(), clientX, clientY);
    return true;
  },
});
rowMenus.add({
  id: "property-track",
  order: 20,
  open(_, { target, clientX, clientY }) {
    if (!(target as Element).matches(".tl-row.prop > .tl-track")) return false;
    App.KeySel?.emptyMenu(clientX, clientY);
    return true;
  },
});

menuItems.add({
  id: "keyframes",
  menu: "edit",
  order: 70,
  label: "Keyframe",
  separatorBefore: true,
  submenu: editMenu,
});
