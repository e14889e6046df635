import { App } from "../../../core/app";
import { commands } from "../../../core/registry";
import { util } from "../../../core/util";
import { Switch } from "../switch-layer-api";

let folderInput: HTMLInputElement | null = null;

/** Asks the user for a folder and returns all its files. Each file's `webkitRelativePath` tells its subfolder. */
function pickFolder(): Promise<File[]> {
  folderInput ??= util.h("input", {
    id: "file-switch-dir",
    type: "file",
    multiple: true,
    webkitdirectory: true,
    hidden: true,
  });
  const input = folderInput;
  document.body.append(input);
  return new Promise((resolve) => {
    input.onchange = () => {
      resolve([...(input.files ?? [])]);
      // Without this reset, choosing the same folder again would fire no event.
      input.value = "";
    };
    input.oncancel = () => resolve([]);
    input.click();
  });
}

async function make(pick: () => Promise<File[]>): Promise<void> {
  const files = await pick();
  if (files.length) await Switch.fromFiles(files);
}

const shared = { category: "Lớp", contexts: ["layer"] };

commands.add({
  ...shared,
  id: "switch.fromSelection",
  label: "Tạo lớp đổi hình từ các lớp ảnh / lớp vẽ / lớp hình đã chọn",
  menu: ["layer", 67.5, "line"],
  layerMenu: ["rig", 54],
  run: () => Switch.fromSelection(),
});
commands.add({
  ...shared,
  id: "switch.fromFiles",
  label: "Tạo lớp đổi hình từ nhiều ảnh PNG...",
  menu: ["layer", 67.6],
  layerMenu: ["rig", 55],
  run: () => make(() => App.pickFiles("file-switch-imgs", "image/png,image/*,.png", true)),
});
commands.add({
  ...shared,
  id: "switch.fromFolder",
  label: "Tạo lớp đổi hình từ thư mục PNG...",
  menu: ["layer", 67.7],
  layerMenu: ["rig", 56],
  run: () => make(pickFolder),
});
