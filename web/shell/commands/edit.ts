import { App } from "../../core/app";
import { commands } from "../../core/registry";
import { Renderer } from "../../engine/renderer/api";
import { History } from "../../model/history/api";
import { Project } from "../../model/project/api";
import {
  actOnPicked,
  leaveEverything,
  needSelection,
  pickedKind,
  pickLayers,
  selectAllSteps,
} from "./targets";

const category = "Chỉnh sửa";
const contexts = ["layer"];

/** Duplicates the selected layers together, so that a copied child belongs to the copy of its parent. */
function duplicate(): void {
  const layers = needSelection();
  if (!layers.length) return;
  App.edit("Nhân đôi lớp", () => Project.duplicateAll(layers));
}

function deselectEverything(): void {
  leaveEverything();
  App.Viewer?.drawOverlay();
  Renderer.request();
}

commands.add({
  id: "edit.undo",
  menu: ["edit", 10],
  label: "Hoàn tác",
  shortcut: "Ctrl+Z",
  category,
  toolbar: "main",
  order: 20,
  icon: "undo",
  enabled: () => History.undoStack.length > 0,
  run: () => History.undo(),
});
commands.add({
  id: "edit.redo",
  menu: ["edit", 20],
  label: "Làm lại",
  shortcut: ["Ctrl+Y", "Ctrl+Shift+Z"],
  category,
  toolbar: "main",
  order: 21,
  icon: "redo",
  enabled: () => History.redoStack.length > 0,
  run: () => History.redo(),
});
commands.add({
  id: "edit.duplicate",
  menu: ["edit", 30, "line"],
  layerMenu: ["top", 40],
  label: "Nhân đôi lớp",
  shortcut: "Ctrl+D",
  category,
  contexts,
  run: duplicate,
  byKey: () => actOnPicked("duplicate"),
});
commands.add({
  id: "edit.selectAll",
  menu: ["edit", 50],
  label: "Chọn tất cả lớp",
  shortcut: "Ctrl+A",
  category,
  run: () => void selectAllSteps.first((step) => step.run()),
});
commands.add({
  id: "edit.deselectEverything",
  menu: ["edit", 56],
  label: "Bỏ chọn mọi thứ (lớp, xương, hình, keyframe, điểm)",
  shortcut: "F2",
  category,
  run: deselectEverything,
});
commands.add({
  id: "edit.deselectAll",
  menu: ["edit", 55],
  label: "Bỏ chọn tất cả lớp",
  shortcut: ["Ctrl+Shift+A", "Esc"],
  category,
  toolbar: "main",
  order: 22,
  icon: "deselect",
  // This command also deselects things other than layers, such as keyframes. So it is enabled if anything is selected.
  enabled: () => pickedKind() !== undefined,
  run: () => pickLayers([]),
});
commands.add({
  id: "edit.delete",
  menu: ["edit", 40],
  layerMenu: ["top", 60],
  label: "Xóa",
  shortcut: ["Delete", "Backspace"],
  category,
  contexts,
  run: () => actOnPicked("delete"),
});
