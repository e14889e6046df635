/*
 * Lets the user export the open composition as a PSD and reports the result. The dialog collects
 * the mode and two switches, and its primary button closes it and starts the export. The export
 * passes the options to `PsdExport.toBlob` behind a progress box that can be cancelled, downloads
 * the blob and sums up the report in a toast.
 */
import { App } from "../../../../core/app";
import { reasonOf } from "../../../../core/reasons";
import { util } from "../../../../core/util";
import { Engine } from "../../../../engine/playback/api";
import { ProjectFile } from "../../../../projects/file/api";
import { exportSteps } from "../../../../shell/export/api";
import { tellLosses } from "../../../../shell/export/losses";
import { UI } from "../../../../ui/api";
import { checkLine } from "../../../../ui/check-line";
import { PsdExport, type PsdExportOptions, type PsdExportReport } from "../../psd-api";

const { h } = util;

const HELP =
  'Biến đổi, keyframe, hiệu ứng, mặt nạ được vẽ ra điểm ảnh tại khung hiện tại; bố cục lồng thành nhóm; tên "Nhóm/Lớp" thành nhóm PSD.';
const HIDDEN = "Gồm cả lớp đang ẩn (giữ trạng thái ẩn trong PSD)";
const PIVOTS = 'Ghi lớp ẩn "pivot:<bộ phận>" cho nhân vật đã rig (nhập lại sẽ tự rig đúng khớp)';
const MODES: [PsdExportOptions["mode"], string][] = [
  ["layers", "Từng lớp (tại khung hiện tại)"],
  ["flat", "Gộp phẳng thành 1 lớp"],
];

function intro(): string {
  const { name, width, height, fps } = App.project.comp;
  const time = util.fmtT(App.state.time, fps);
  return `Xuất bố cục "${name}" (${width}×${height}) tại ${time} ra tệp .psd (mở được bằng Photoshop, Krita, GIMP, Photopea...).`;
}

/**
 * Zero counts are falsy, so `filter(Boolean)` drops their parts. With 5 layers, 0 groups, 2 pivots
 * and 1 skipped layer, the text ends in "5 lớp, 2 điểm pivot • bỏ qua 1 lớp".
 */
function done(filename: string, size: number, report: PsdExportReport): string {
  const { layers, groups, pivots, skipped } = report;
  return [
    `Đã xuất ${filename} (${util.fmtBytes(size)}): ${layers} lớp`,
    groups && `, ${groups} nhóm`,
    pivots && `, ${pivots} điểm pivot`,
    skipped.length && ` • bỏ qua ${skipped.length} lớp`,
  ]
    .filter(Boolean)
    .join("");
}

async function run(options: PsdExportOptions): Promise<void> {
  // The document is built from `App.state.time` after a wait, so a moving playhead would export
  // another frame than the dialog announced.
  Engine.pause();
  const box = ProjectFile.progress("Đang tạo PSD...", true);
  const { signal } = box;
  try {
    const { blob, filename, report, losses } = await PsdExport.toBlob(options, { signal, step: box.set });
    box.close();
    const delivered = await util.download(blob, filename);
    // Without a delivered file there is neither a success message nor a list of losses.
    if (!delivered) return;
    UI.toast(done(delivered.name, blob.size, report), "ok");
    tellLosses({ losses });
  } catch (error) {
    // Cancelling makes `toBlob` reject too, which is no error to show.
    if (signal.aborted) return;
    console.error("[Xuất PSD]", error);
    UI.toast(`Không xuất được PSD: ${reasonOf(error)}`, "error");
  } finally {
    box.close();
  }
}

export function dialog(): void {
  exportSteps.each((step) => step.run());
  const options: PsdExportOptions = { mode: "layers", hidden: true, pivots: true };
  const mode = h(
    "select",
    { class: "f-input wide", dataset: { role: "psd-mode" } },
    MODES.map(([value, text]) => h("option", { value, text })),
  );
  const check = (role: "hidden" | "pivots", text: string) => {
    const line = checkLine(text, true, (on) => {
      // Both lines start checked, so the initial `true` values in `options` must match them.
      options[role] = on;
    });
    line.querySelector("input")!.dataset["role"] = `psd-${role}`;
    return line;
  };
  UI.dialog({
    title: "Xuất PSD",
    width: 560,
    content: [
      h("p", { text: intro() }),
      UI.row("Kiểu xuất", mode),
      check("hidden", HIDDEN),
      check("pivots", PIVOTS),
      h("p", { class: "hint", text: HELP }),
    ],
    buttons: [
      { label: "Hủy" },
      {
        label: "Xuất PSD",
        primary: true,
        run(close) {
          close();
          // The mode is read from the select only now; `options.mode` keeps its initial value.
          // `run` handles its own errors, so its promise can be dropped.
          void run({ ...options, mode: mode.value as PsdExportOptions["mode"] });
        },
      },
    ],
  });
}
