/** Exports the whole project as a package with a script that rebuilds the project in After Effects. */
import { commands, exporters } from "../../../core/registry";
import { ExportKeepAlive } from "../../../exporters/video/api";
import { UI } from "../../../ui/api";
import { AEExport, type AEExportResult, AEJsx } from "../after-effects-api";
import { safeFile } from "./package/names";
import { writePackage } from "./package/write";
import { buildPackage, displayName } from "./project/build";
import { script } from "./script/generate";

// Fills the shared API objects in place, so code that imports only the API, as `run` does below,
// finds the implementation once this plugin has loaded.
Object.assign(AEExport, { build: buildPackage, write: writePackage });
Object.assign(AEJsx, script);

exporters.add({
  id: "ae",
  label: "Xuất sang After Effects (.jsx + media)",
  description:
    "Tạo thư mục <Tên>_AE gồm media/ và import_<Tên>.jsx. Trong After Effects: File > Scripts > Run Script File... " +
    "để dựng lại bố cục, lớp, keyframe, mặt nạ, cha-con.",
  order: 15,
  ext: "zip",
  options: [
    {
      key: "target",
      label: "Lưu thành",
      type: "select",
      default: "zip",
      options: [
        ["zip", "Tệp .zip (tải về)"],
        ["folder", "Ghi thẳng vào thư mục (Chrome/Edge)"],
      ],
    },
  ],
  target: ({ target }) => (target === "folder" ? "folder" : "file"),
  baseName: () => `${safeFile(displayName())}_AE`,

  async run({ options, folder, onProgress, signal }): Promise<AEExportResult> {
    const target = options.target === "folder" ? "folder" : "zip";
    // Only the user is told here. `target` stays "folder", and `writePackage` falls back to a ZIP
    // file because `folder` is missing.
    if (target === "folder" && !folder)
      UI.toast("Trình duyệt chưa hỗ trợ chọn thư mục: tải về dạng .zip", "warn");
    // Has to be stopped whether the export succeeds, fails or is canceled, hence the `finally`.
    const keepAlive = ExportKeepAlive.start();
    try {
      onProgress(0.01, "Đang đọc dự án...");
      // Building and writing share one progress bar and one signal; writing takes over at 0.9.
      const built = await AEExport.build({ onProgress, signal });
      const written = await AEExport.write(built, target, folder, onProgress, signal);
      const { length } = built.warnings;
      const note = length ? ` (${length} cảnh báo — xem hộp thoại trong AE)` : "";
      // The whole build result goes along as `report`, so the caller can show the warnings
      // themselves and not just their number.
      return { ...written, info: written.info + note, report: built };
    } finally {
      keepAlive.stop();
    }
  },
});

commands.add({
  id: "export.ae",
  label: "Xuất sang After Effects...",
  category: "Tệp",
  menu: ["file", 55],
  run: () => void UI.exportDialog("ae"),
});
