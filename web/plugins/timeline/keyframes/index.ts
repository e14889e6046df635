import { App } from "../../../core/app";
import type { CommandDef } from "../../../core/defs";
import { commands, plugins } from "../../../core/registry";
import type { KeySelApi } from "../../../panels/timeline/api";
import { timelineAt } from "../../../panels/timeline/focus";
import { findKey, findKeys, refresh } from "../../../panels/timeline/keys/find";
import { placedKeys } from "../../../panels/timeline/keys/places";
import { markKeys, pickedKind, pickKeys, selectAllSteps } from "../../../shell/commands/targets";
import { firstInput } from "../../../ui/first-input";
import { KeySel } from "../keyframes-api";
import { clip, copyKeys, cutKeys, duplicateKeys, hasClip, pasteKeys } from "./clipboard";
import { marquee } from "./marquee";
import { emptyMenu } from "./menus";
import { MODES, setMode } from "./modes";

const members: KeySelApi = { ...marquee, findKey, emptyMenu, hasClip, clip };
Object.assign(KeySel, members);

const anySelected = () => App.state.selectedKeys.length > 0;
const canCopy = () => anySelected() && pickedKind("copy")?.id !== "list-entry";

function selectAll(): void {
  const tl = timelineAt();
  pickKeys(tl ? placedKeys(tl).map(({ id }) => id) : []);
  refresh();
}

const command = (def: CommandDef) => commands.add({ category: "Keyframe", layerMenu: ["keys", 50], ...def });

for (const { mode, menu, label, shortcut } of MODES) {
  command({
    id: `keys.${mode}`,
    menu,
    label: `Keyframe: ${label}`,
    shortcut,
    enabled: anySelected,
    run: () => setMode(mode),
  });
}
command({
  id: "keys.copy",
  menu: ["anim", 70, "line"],
  label: "Sao chép keyframe",
  shortcut: "Ctrl+C",
  priority: 5,
  when: canCopy,
  enabled: anySelected,
  run: copyKeys,
});
command({
  id: "keys.paste",
  menu: ["anim", 71],
  label: "Dán keyframe tại đầu phát",
  shortcut: "Ctrl+V",
  priority: 5,
  when: () => hasClip() && App.clipKind === "keys",
  enabled: hasClip,
  run: pasteKeys,
});
command({
  id: "keys.cut",
  label: "Cắt keyframe",
  shortcut: "Ctrl+X",
  priority: 5,
  when: canCopy,
  enabled: anySelected,
  run: cutKeys,
});
command({
  id: "keys.duplicate",
  label: "Nhân đôi keyframe (đặt ngay sau nhóm đang chọn)",
  enabled: anySelected,
  run: duplicateKeys,
});
command({ id: "keys.selectAll", label: "Chọn tất cả keyframe đang hiện", run: selectAll });

/** Whether the user's last press was on a row of keyframes. If so, "select all" selects keyframes and not layers. */
let lastPressOnKeys = false;

selectAllSteps.add({
  id: "keys",
  order: 10,
  run() {
    if (lastPressOnKeys) App.runCommand("keys.selectAll");
    return lastPressOnKeys;
  },
});

function dropLostKeys(): void {
  const { selectedKeys } = App.state;
  if (!selectedKeys.length) return;
  const kept = findKeys(selectedKeys);
  if (kept.length < selectedKeys.length) markKeys(kept.map(({ key }) => key.id));
}

function notePress({ target }: Event): void {
  const row = (target as Element | null)?.closest?.(".tl-row.prop");
  lastPressOnKeys = !!row && !!timelineAt(row);
}

plugins.add({
  id: "keyframe-tools",
  name: "Chọn nhiều keyframe",
  description: "Quét chọn, dời/co giãn nhóm, sao chép/dán, kiểu nội suy (F9).",
  init() {
    firstInput.add({ id: "keyframe-tools", events: ["pointerdown"], see: notePress });
    App.on("project:changed", dropLostKeys);
    // After the user selects layers, commands such as delete and copy must apply to these layers and not to
    // keyframes.
    App.on("selection:changed", () => pickKeys([]));
  },
});
