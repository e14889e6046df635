import { App } from "../../../core/app";
import type { CommandDef } from "../../../core/defs";
import type { Layer } from "../../../core/records";
import { commands } from "../../../core/registry";
import { pickedKind } from "../../../shell/commands/targets";
import { UI } from "../../../ui/api";
import { Motion } from "../motion-path-api";

const NO_SOURCE =
  'Chọn clip đích CÙNG clip có đường dẫn/mặt nạ (đang chọn đường đó), hoặc dùng ô "Đường đi" trong bảng Thuộc tính > Theo đường';
const NO_TARGET = "Không có clip đích (chọn thêm clip khác clip nguồn)";
const NO_ROW = 'Hãy bấm chọn thuộc tính "Vị trí" trong timeline (mở rộng clip) rồi Ctrl+V';

const command = (def: Omit<CommandDef, "category">) => commands.add({ category: "Hoạt ảnh", ...def });

function attach(): void {
  const source = Motion.pickSource();
  const count = source ? Motion.attach(App.getSelectedLayers(), source) : 0;
  if (count) UI.toast(`Đã gắn ${count} clip vào đường đi`);
  else UI.toast(source ? NO_TARGET : NO_SOURCE, "warn");
}

command({
  id: "motion.attach",
  menu: ["anim", 80, "line"],
  layerMenu: ["transform", 130],
  label: "Gắn vào đường đi (clip chọn đi dọc đường dẫn)",
  icon: "shape",
  contexts: ["layer"],
  enabled: () => App.state.selection.length > 0,
  run: attach,
});
command({
  id: "motion.detach",
  menu: ["anim", 81],
  layerMenu: ["transform", 140],
  label: "Gỡ khỏi đường đi",
  contexts: ["layer"],
  enabled: () => App.getSelectedLayers().some(({ motion }) => motion),
  run: () => Motion.detach(App.getSelectedLayers()),
});

/** Returns the layer whose position is selected in the timeline. */
function positionLayer(): Layer | null {
  const { selectedProp } = App.state;
  return selectedProp?.prop === "pos" ? App.getLayer(selectedProp.layerId) : null;
}

/**
 * Whether the shortcuts Ctrl+C and Ctrl+X apply to a path now. They do if the user has last selected corners of the
 * path or its whole layer, but not, for example, keyframes.
 */
const shortcutsMeanPath = () => ["path-vertices", "layers"].includes(pickedKind("copy")?.id ?? "");

/**
 * Whether the last "copy" command has copied both a path and the selected layers. The user may then want to paste
 * either of them.
 */
let copiedLayersToo = false;

function editedMask() {
  const layer = App.getSelectedLayer();
  const path = App.Masks?.getActive(layer);
  const isMask = layer && path && App.Masks!.state.picked && !App.Masks!.isShapePath(layer, path);
  return isMask ? { layer, path } : null;
}

command({
  id: "path.copy",
  menu: ["anim", 82],
  label: "Sao chép đường dẫn đang chọn",
  shortcut: "Ctrl+C",
  priority: 3,
  when: () => shortcutsMeanPath() && Motion.activePath() !== null,
  run() {
    App.clipKind = "";
    App.runCommand("layer.copy");
    copiedLayersToo = App.clipKind !== "";
    Motion.copyPath();
  },
});
command({
  id: "path.cut",
  label: "Cắt đường mặt nạ đang chọn (sao chép rồi xóa)",
  shortcut: "Ctrl+X",
  priority: 4,
  when: () => shortcutsMeanPath() && editedMask() !== null,
  run() {
    const edited = editedMask();
    if (!edited || !Motion.copyPath()) return;
    copiedLayersToo = false;
    const { layer, path } = edited;
    App.edit("Cắt đường mặt nạ", () => App.Masks!.remove(App.getLayer(layer.id) ?? layer, path.id));
    UI.toast(`Đã cắt đường "${Motion.clip!.name}". Chọn thuộc tính Vị trí rồi Ctrl+V để dán thành keyframe.`);
  },
});
command({
  id: "path.paste",
  label: "Dán đường dẫn vào Vị trí (chọn thuộc tính Vị trí trước)",
  shortcut: "Ctrl+V",
  priority: 3,
  when: () => Motion.clip !== null && App.clipKind === "path",
  run() {
    const layer = positionLayer();
    // The user may have copied a path together with its layer. If the position of another layer is selected now,
    // paste the path as a movement of this other layer. Otherwise paste the copied layer.
    const isAnotherLayer =
      layer && layer.id !== Motion.clip!.layerId && App.state.selection.includes(layer.id);
    const pastesPath = layer && (!copiedLayersToo || isAnotherLayer);
    if (pastesPath) Motion.pastePath(layer);
    else if (copiedLayersToo) App.runCommand("layer.paste");
    else UI.toast(NO_ROW, "warn");
  },
});

const pasteCommand = (id: string, order: number, label: string, orient: boolean) =>
  command({
    id,
    menu: ["anim", order],
    layerMenu: ["transform", 70 + order],
    label,
    contexts: ["layer"],
    enabled: () => Motion.clip !== null && App.state.selection.length > 0,
    run() {
      const layer = positionLayer() ?? App.getSelectedLayer();
      if (layer) Motion.pastePath(layer, { orient });
    },
  });
pasteCommand("path.pastePos", 83, "Dán đường dẫn vào Vị trí của clip đang chọn", false);
pasteCommand("path.pasteOrient", 84, "Dán đường dẫn vào Vị trí + tự xoay theo đường", true);
