import { App } from "../../../core/app";
import type { CommandDef } from "../../../core/defs";
import type { Layer } from "../../../core/records";
import { commands, menus, plugins } from "../../../core/registry";
import { Anim } from "../../../model/anim/api";
import { UI } from "../../../ui/api";
import { KeyTools, type KeyToolsApi } from "../key-tools-api";
import { setAutoKey } from "./auto-key";
import { edits } from "./edits";
import { search } from "./search";

const members: KeyToolsApi = { ...edits, ...search, setAutoKey };
Object.assign(KeyTools, members);

const TRANSFORM: [prop: string, name: string, shortcut: string][] = [
  ["pos", "Vị trí", "Alt+P"],
  ["scale", "Tỷ lệ", "Alt+S"],
  ["rotation", "Xoay", "Alt+R"],
  ["opacity", "Độ mờ", "Alt+T"],
  ["anchor", "Điểm neo", "Alt+A"],
];

/**
 * Returns the properties that the timeline shows for a clip. For a folded clip, these are the transform properties.
 */
const shownProps = (layer: Layer): string[] =>
  layer.expanded ? Anim.listProps(layer).map(({ prop }) => prop) : TRANSFORM.map(([prop]) => prop);

function toggleAutoKey(): void {
  const on = !App.state.autoKey;
  KeyTools.setAutoKey(on);
  UI.toast(`Tự động keyframe: ${on ? "BẬT (sửa giá trị sẽ tạo keyframe)" : "TẮT"}`);
}

const adds = (def: Omit<CommandDef, "category" | "contexts" | "enabled">) =>
  commands.add({
    category: "Hoạt ảnh",
    contexts: ["layer"],
    layerMenu: ["keys", 50],
    enabled: () => App.getSelectedLayers().length > 0,
    explains: true,
    ...def,
  });

for (const [i, [prop, name, shortcut]] of TRANSFORM.entries()) {
  adds({
    id: `kf.add.${prop}`,
    menu: ["anim", 10 + i],
    label: `Thêm/cập nhật keyframe ${name} tại đầu phát`,
    shortcut,
    run: () => KeyTools.keyNow([prop], `Keyframe ${name}`),
  });
}
adds({
  id: "kf.add.shown",
  menu: ["anim", 15],
  layerMenu: ["keys", 10],
  label: "Keyframe mọi thuộc tính đang hiện của clip đang chọn",
  shortcut: "Ctrl+Shift+K",
  run: () => KeyTools.keyNow(shownProps, "Keyframe mọi thuộc tính"),
});
commands.add({
  id: "anim.autoKey",
  menu: ["anim", 20, "line"],
  label: "Tự động keyframe (ghi): sửa giá trị = tạo keyframe",
  shortcut: "Ctrl+Shift+Y",
  category: "Hoạt ảnh",
  toolbar: "timeline",
  icon: "record",
  short: "Tự động keyframe",
  order: 42,
  checked: () => App.state.autoKey === true,
  run: toggleAutoKey,
});

const jumps = { category: "Phát" };
commands.add({
  id: "key.next",
  menu: ["anim", 61],
  label: "Tới keyframe kế tiếp (thuộc tính đang hiện)",
  shortcut: "K",
  ...jumps,
  run: () => KeyTools.jump(1),
});
commands.add({
  id: "key.prev",
  menu: ["anim", 60, "line"],
  label: "Về keyframe trước (thuộc tính đang hiện)",
  shortcut: "J",
  ...jumps,
  run: () => KeyTools.jump(-1),
});

const onKeys: Partial<CommandDef> = { category: "Keyframe", layerMenu: ["keys", 50], explains: true };
commands.add({
  id: "keys.reverse",
  menu: ["anim", 40, "line"],
  label: "Đảo ngược thời gian keyframe đã chọn",
  shortcut: "Ctrl+Alt+R",
  ...onKeys,
  enabled: () => App.state.selectedKeys.length > 1,
  run: () => KeyTools.reverse(),
});
commands.add({
  id: "keys.selBefore",
  menu: ["anim", 50, "line"],
  label: "Chọn mọi keyframe TRƯỚC đầu phát",
  shortcut: "Alt+[",
  ...onKeys,
  run: () => KeyTools.selectSide(-1),
});
commands.add({
  id: "keys.selAfter",
  menu: ["anim", 51],
  label: "Chọn mọi keyframe SAU đầu phát",
  shortcut: "Alt+]",
  ...onKeys,
  run: () => KeyTools.selectSide(1),
});
commands.add({
  id: "keys.selSame",
  menu: ["anim", 52],
  label: "Chọn keyframe có CÙNG GIÁ TRỊ",
  shortcut: "Alt+E",
  ...onKeys,
  enabled: () => App.state.selectedKeys.length > 0,
  run: () => KeyTools.selectSame(),
});

menus.add({ id: "anim", label: "Hoạt ảnh", order: 45 });
plugins.add({
  id: "keyframe-fast",
  name: "Keyframe nhanh",
  description: "Alt+P/S/R/T/A, tự động keyframe, J/K, đảo ngược thời gian, chọn trước/sau/cùng giá trị.",
});
