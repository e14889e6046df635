import { App } from "../../core/app";
import { commands } from "../../core/registry";
import { currentDestination } from "../../model/moment";
import { Project } from "../../model/project/api";
import { UI } from "../../ui/api";
import { placeInTurn } from "../files/import";

const PLACED =
  "Đã thêm bố cục vào timeline. Lần sau: kéo dòng bố cục trong bảng Dự án (mục Bố cục) hoặc bấm ＋.";

async function newProject(): Promise<void> {
  if (App.Projects?.enabled()) {
    await App.Projects.create();
    return;
  }
  const question = "Dự án hiện tại có thay đổi chưa lưu. Tạo dự án mới?";
  if (App.state.dirty && !(await UI.confirm(question, "Tạo mới"))) return;
  Project.newProject();
}

/** Imports files into the project. Compositions among them are also added to the timeline. */
async function importMedia(): Promise<void> {
  const destination = currentDestination();
  const files = await App.pickFiles("file-import", App.importAccept(), true);
  if (!files.length) return;
  const items = await App.importFiles(files, { add: false, destination });
  const comps = items.filter((item) => item.kind === "comp");
  if (placeInTurn(comps, destination).length) UI.toast(PLACED, "ok");
}

const category = "Tệp";

commands.add({ id: "project.new", menu: ["file", 10], label: "Dự án mới", category, run: newProject });
commands.add({
  id: "project.open",
  menu: ["file", 20],
  label: "Mở dự án (.kivrel / .svl / .json)...",
  shortcut: "Ctrl+O",
  category,
  toolbar: "main",
  order: 10,
  icon: "open",
  run: () => App.ProjectFile.open(),
});
commands.add({
  id: "project.save",
  menu: ["file", 30],
  label: "Lưu dự án (.kivrel)",
  shortcut: "Ctrl+S",
  category,
  toolbar: "main",
  order: 11,
  icon: "save",
  run: () => App.saveProject(),
});
commands.add({
  id: "project.import",
  menu: ["file", 40, "line"],
  label: "Nhập tệp media...",
  shortcut: "Ctrl+I",
  category,
  toolbar: "main",
  order: 12,
  icon: "import",
  run: importMedia,
});
commands.add({
  id: "export.video",
  label: "Xuất video...",
  shortcut: "Ctrl+M",
  category,
  run: () => UI.exportDialog("video"),
});
commands.add({
  id: "export.png",
  label: "Xuất khung hình hiện tại (PNG)",
  category,
  run: () => App.quickExport("png"),
});
