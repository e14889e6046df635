/*
 * Adds the workspace submenu to the window menu, together with commands that save or reset a
 * workspace and lock the viewer. The submenu is made by a function that reads the current name and
 * the list of workspaces at each call. Saving goes from the command through a dialog to `saveAs`,
 * whose result decides whether the dialog closes. Removal is offered only for workspaces other
 * than the default one.
 */
import { App } from "../core/app";
import type { PopupMenuItem } from "../core/defs";
import { commands, menuItems } from "../core/registry";
import { util } from "../core/util";
import { Inplace } from "../model/inplace/api";
import { UI } from "../ui/api";
import { typeFirst } from "../ui/dialog";

const NO_PANELS = "Chưa có bảng nào để lưu: hãy mở ít nhất một bảng";
const NOT_STORED = "Không lưu được: bộ nhớ của trình duyệt đã đầy hoặc bị chặn";

/** Saves the current layout as a workspace. Returns false and shows the reason if the name isn't possible. */
function saveAs(typed: string): boolean {
  const { Workspace } = UI;
  const name = typed.trim();
  // A name of spaces only is empty after trimming. The default name is reserved.
  if (!name || name === Workspace.DEFAULT) {
    UI.toast(`Hãy nhập một tên khác "${Workspace.DEFAULT}"`, "warn");
    return false;
  }
  if (!Workspace.save(name)) {
    // `save` reports only failure, so the reason is worked out here. Having no groups at all also
    // counts as having no panels, because `every` is true for an empty list.
    UI.toast(UI.dockInfo().every((group) => group.tabs.length === 0) ? NO_PANELS : NOT_STORED, "warn");
    return false;
  }
  UI.toast(`Đã lưu không gian "${name}"`, "ok");
  return true;
}

function saveDialog(): void {
  const { Workspace } = UI;
  // The field starts with the current workspace's name, so that saving again under it needs no
  // typing. For the default workspace it starts empty, as that name would be refused.
  const input = util.h("input", {
    class: "f-input wide",
    type: "text",
    placeholder: "Tên không gian làm việc",
    dataset: { role: "ws-name" },
    value: Workspace.current() === Workspace.DEFAULT ? "" : Workspace.current(),
  });
  // A refused name leaves the dialog open with the typed text, because `close` runs only after
  // `saveAs` has returned true.
  const dialog = UI.dialog({
    title: "Lưu không gian làm việc",
    width: 380,
    content: [
      util.h("p", { class: "hint" }, "Lưu bố trí các bảng hiện tại (vị trí, kích thước, bảng đang mở)."),
      input,
    ],
    buttons: [
      { label: "Hủy" },
      { label: "Lưu", primary: true, run: (close) => void (saveAs(input.value) && close()) },
    ],
  });
  typeFirst(dialog, input);
}

function remove(name: string): void {
  if (UI.Workspace.remove(name)) UI.toast(`Đã xóa không gian "${name}"`);
  else UI.toast(NOT_STORED, "warn");
}

function workspaceMenu(): PopupMenuItem[] {
  const { Workspace } = UI;
  const current = Workspace.current();
  const names = Workspace.list();
  // The default workspace can be switched to but not removed. If nothing else is saved, the
  // removal submenu and its separator are left out.
  const saved = names.filter((name) => name !== Workspace.DEFAULT);
  return [
    ...names.map((name) => ({
      label: name,
      checked: () => name === current,
      run: () => void Workspace.switchTo(name),
    })),
    { separator: true },
    UI.commandItem("ws.save"),
    UI.commandItem("ws.reset"),
    ...(saved.length === 0 ? [] : [{ separator: true }, removeMenu(saved)]),
  ];
}

const removeMenu = (names: string[]): PopupMenuItem => ({
  label: "Xóa không gian đã lưu",
  submenu: names.map((name) => ({ label: name, run: () => remove(name) })),
});

// The lock is off whenever the program starts.
App.state.viewerLock = false;

commands.add({
  id: "ws.save",
  label: "Lưu bố trí hiện tại thành không gian làm việc...",
  category: "Cửa sổ",
  run: saveDialog,
});

commands.add({
  id: "ws.reset",
  label: "Đặt lại không gian làm việc (về bản đã lưu)",
  category: "Cửa sổ",
  run() {
    UI.Workspace.reset();
    UI.toast(`Đã đặt lại không gian "${UI.Workspace.current()}"`, "ok");
  },
});

commands.add({
  id: "view.lockViewer",
  menu: ["window", 12, "line"],
  label: "Khóa khung xem vào bố cục hiện tại",
  category: "Cửa sổ",
  icon: "lock",
  checked: () => App.state.viewerLock === true,
  run() {
    const on = !App.state.viewerLock;
    App.state.viewerLock = on;
    // The state is written first, so listeners that read `App.state.viewerLock` already see the
    // new value.
    App.emit("viewerlock:changed", { on });
    UI.toast(on ? `Khung xem đã KHÓA vào "${Inplace.dispComp().name}"` : "Đã bỏ khóa khung xem");
  },
});

menuItems.add({
  id: "workspaces",
  menu: "window",
  order: 5,
  label: "Không gian làm việc",
  submenu: workspaceMenu,
});
