/** Lets the user choose files to open and places to save to. */

import { App } from "../../core/app";
import { plugins } from "../../core/registry";
import { FilePicker, type FilePickerApi, SaveTarget, type SaveTargetApi } from "./api";
import { filePicker } from "./file-picker";
import "./folder";
import "./import";
import "./input";
import "./last-dir";
import { ids } from "./picker-ids";
import { saveTarget } from "./save-target";
import { writing } from "./write";

/**
 * Each of the two parts is only checked as part of the interface, so this typed constant is where
 * a missing member of the whole shows up.
 */
const picker: FilePickerApi = { ...ids, ...filePicker };
Object.assign(FilePicker, picker);
const target: SaveTargetApi = { ...saveTarget, ...writing };
Object.assign(SaveTarget, target);

// Looks up `App.ProjectFile` when called, so that object may be filled after this module has
// loaded.
App.saveProject = () => App.ProjectFile.save(false);

plugins.add({
  id: "file-picker",
  name: "Nhớ thư mục nhập / xuất — Kivrel 1.0.3",
  description: `Hộp chọn tệp nhớ thư mục riêng cho ${Object.values(ids.IDS).join(", ")}; bản máy tính giữ thư mục trong tệp cài đặt của ứng dụng.`,
});
