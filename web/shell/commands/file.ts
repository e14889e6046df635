import { App } from "../../core/app";
import type { MediaItem } from "../../core/records";
import type { CompItem } from "../../model/media-item";
import { Project } from "../../model/project/api";
import { placeInTurn } from "../files/import";

const PLACED =
  "Đã thêm bố cục vào timeline. Lần sau: kéo dòng bố cục trong bảng Dự án (mục Bố cục) hoặc bấm ＋.";

async function newProject(): Promise<void> {
  if (App.Projects?.enabled()) {
    await App.Projects.create();
    return;
  }
  const question = "Dự án hiện tại có thay đổi chưa lưu. Tạo dự án mới?";
  if (App.state.dirty && !(await App.UI.confirm(question, "Tạo mới"))) return;
  Project.newProject();
}

/** Compositions that came in as project files go onto the timeline at once. */
function placeComps(items: (MediaItem | CompItem)[]): void {
  const placed = placeInTurn(items.filter((item) => item.kind === "comp"));
  if (!placed.length) return;
  App.setSelection(placed.map((layer) => layer.id));
  App.UI.toast(PLACED, "ok");
}

async function importMedia(): Promise<void> {
  const files = await App.pickFiles("file-import", App.importAccept(), true);
  if (files.length) placeComps(await App.importFiles(files, { add: false }));
}

const category = "Tệp";

App.registerCommand({ id: "project.new", label: "Dự án mới", category, run: newProject });
App.registerCommand({
  id: "project.open",
  label: "Mở dự án (.kivrel / .svl / .json)...",
  shortcut: "Ctrl+O",
  category,
  toolbar: "main",
  order: 10,
  icon: "open",
  run: () => App.ProjectFile.open(),
});
App.registerCommand({
  id: "project.save",
  label: "Lưu dự án (.kivrel)",
  shortcut: "Ctrl+S",
  category,
  toolbar: "main",
  order: 11,
  icon: "save",
  run: () => App.saveProject(),
});
App.registerCommand({
  id: "project.import",
  label: "Nhập tệp media...",
  shortcut: "Ctrl+I",
  category,
  toolbar: "main",
  order: 12,
  icon: "import",
  run: importMedia,
});
App.registerCommand({
  id: "export.video",
  label: "Xuất video...",
  shortcut: "Ctrl+M",
  category,
  run: () => App.UI.exportDialog("video"),
});
App.registerCommand({
  id: "export.png",
  label: "Xuất khung hình hiện tại (PNG)",
  category,
  run: () => App.quickExport("png"),
});
