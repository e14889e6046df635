import { App } from "../../../core/app";
import type { CommandDef } from "../../../core/defs";
import type { Layer } from "../../../core/records";
import { Anim } from "../../../model/anim/api";
import { UI } from "../../../ui/api";
import { KeyTools, type KeyToolsApi } from "./api";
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

/** What the timeline shows of the clip; of a folded one, its transform. */
const shownProps = (layer: Layer): string[] =>
  layer.expanded ? Anim.listProps(layer).map(({ prop }) => prop) : TRANSFORM.map(([prop]) => prop);

function toggleAutoKey(): void {
  const on = !App.state.autoKey;
  KeyTools.setAutoKey(on);
  UI.toast(`Tự động keyframe: ${on ? "BẬT (sửa giá trị sẽ tạo keyframe)" : "TẮT"}`);
}

const adds = (def: Omit<CommandDef, "category" | "contexts" | "enabled">) =>
  App.registerCommand({
    category: "Hoạt ảnh",
    contexts: ["layer"],
    layerMenu: ["keys", 50],
    enabled: () => App.getSelectedLayers().length > 0,
    ...def,
  });

for (const [prop, name, shortcut] of TRANSFORM) {
  adds({
    id: `kf.add.${prop}`,
    label: `Thêm/cập nhật keyframe ${name} tại đầu phát`,
    shortcut,
    run: () => KeyTools.keyNow([prop], `Keyframe ${name}`),
  });
}
adds({
  id: "kf.add.shown",
  layerMenu: ["keys", 10],
  label: "Keyframe mọi thuộc tính đang hiện của clip đang chọn",
  shortcut: "Ctrl+Shift+K",
  run: () => KeyTools.keyNow(shownProps, "Keyframe mọi thuộc tính"),
});
App.registerCommand({
  id: "anim.autoKey",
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
App.registerCommand({
  id: "key.next",
  label: "Tới keyframe kế tiếp (thuộc tính đang hiện)",
  shortcut: "K",
  ...jumps,
  run: () => KeyTools.jump(1),
});
App.registerCommand({
  id: "key.prev",
  label: "Về keyframe trước (thuộc tính đang hiện)",
  shortcut: "J",
  ...jumps,
  run: () => KeyTools.jump(-1),
});

const onKeys: Partial<CommandDef> = { category: "Keyframe", layerMenu: ["keys", 50] };
App.registerCommand({
  id: "keys.reverse",
  label: "Đảo ngược thời gian keyframe đã chọn",
  shortcut: "Ctrl+Alt+R",
  ...onKeys,
  enabled: () => App.state.selectedKeys.length > 1,
  run: () => KeyTools.reverse(),
});
App.registerCommand({
  id: "keys.selBefore",
  label: "Chọn mọi keyframe TRƯỚC đầu phát",
  shortcut: "Alt+[",
  ...onKeys,
  run: () => KeyTools.selectSide(-1),
});
App.registerCommand({
  id: "keys.selAfter",
  label: "Chọn mọi keyframe SAU đầu phát",
  shortcut: "Alt+]",
  ...onKeys,
  run: () => KeyTools.selectSide(1),
});
App.registerCommand({
  id: "keys.selSame",
  label: "Chọn keyframe có CÙNG GIÁ TRỊ",
  shortcut: "Alt+E",
  ...onKeys,
  enabled: () => App.state.selectedKeys.length > 0,
  run: () => KeyTools.selectSame(),
});

/** The order of an entry, its command, and whether a line stands before it. */
const MENU: [order: number, command: string, separator?: "sep"][] = [
  [10, "kf.add.pos"],
  [11, "kf.add.scale"],
  [12, "kf.add.rotation"],
  [13, "kf.add.opacity"],
  [14, "kf.add.anchor"],
  [15, "kf.add.shown"],
  [20, "anim.autoKey", "sep"],
  [30, "keys.ease", "sep"],
  [31, "keys.easeIn"],
  [32, "keys.easeOut"],
  [33, "keys.hold"],
  [34, "keys.linear"],
  [40, "keys.reverse", "sep"],
  [50, "keys.selBefore", "sep"],
  [51, "keys.selAfter"],
  [52, "keys.selSame"],
  [60, "key.prev", "sep"],
  [61, "key.next"],
  [70, "keys.copy", "sep"],
  [71, "keys.paste"],
];
App.registerMenu({ id: "anim", label: "Hoạt ảnh", order: 45 });
for (const [order, command, separator] of MENU) {
  App.registerMenuItem({ menu: "anim", order, command, separatorBefore: separator === "sep" });
}
App.registerPlugin({
  id: "keyframe-fast",
  name: "Keyframe nhanh",
  description: "Alt+P/S/R/T/A, tự động keyframe, J/K, đảo ngược thời gian, chọn trước/sau/cùng giá trị.",
});
