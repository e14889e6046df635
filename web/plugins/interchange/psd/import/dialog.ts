/*
 * Asks the user how a PSD document should be imported. Defaults come from the document's summary
 * and from the state of the open project. The check lines write straight into one options object,
 * while the mode and duration are read from their fields on confirmation. The caller gets a
 * promise that resolves with the finished options, or with null when the dialog closes without
 * confirmation.
 */
import { App } from "../../../../core/app";
import { typedNumber } from "../../../../core/typed-number";
import { util } from "../../../../core/util";
import { UI } from "../../../../ui/api";
import { checkLine } from "../../../../ui/check-line";
import { numberBox } from "../../../../ui/fields/number-box";
import type { PsdImportMode, PsdImportOptions } from "../../psd-api";

const { h } = util;

/** Summary of the document, shown in the import dialog. */
export interface Summary {
  name: string;
  width: number;
  height: number;
  layers: number;
  hidden: number;
  groups: number;
}

const MODES: [PsdImportMode, string][] = [
  ["layers", "Từng lớp riêng (giữ tên, vị trí, độ mờ)"],
  ["flat", "Chỉ ảnh gộp (flatten) - 1 ảnh"],
  ["both", "Cả hai (ảnh gộp nằm dưới cùng, đang ẩn)"],
];
const AS_COMP =
  "Tạo 1 BỐ CỤC (comp) cỡ PSD chứa mọi lớp, thêm vào timeline thành 1 lớp comp (bỏ chọn = rải từng lớp ảnh)";
const RIG = "Tự động rig nhân vật nếu tên lớp theo chuẩn (v1.10.2, khi tạo bố cục)";
const RIG_NAMES =
  "Lớp tên chuẩn: dau, than, hong, tay_tren_L, dui_R... (+ lớp ẩn pivot:<tên>) — xem Trợ giúp > Hướng dẫn tính năng Kivrel, mục 38";

const DEFAULT_DURATION = 10;
const MIN_DURATION = 0.5;

/** Returns the typed duration in seconds. */
export const durationOf = (text: string): number =>
  Math.max(MIN_DURATION, typedNumber(text) || DEFAULT_DURATION);

/**
 * Hidden layers and groups are mentioned only if there are some: 12 layers, 3 of them hidden, and
 * no groups end in "12 lớp ảnh (3 lớp ẩn)".
 */
function summaryLine({ name, width, height, layers, hidden, groups }: Summary): string {
  const parts = [
    `${name}: ${width}×${height} px • ${layers} lớp ảnh`,
    hidden ? ` (${hidden} lớp ẩn)` : "",
    groups ? ` • ${groups} nhóm` : "",
  ];
  return parts.join("");
}

/**
 * Returns the default options of the import dialog. A flattened document has no layers, so only its whole picture can
 * be imported.
 */
function defaults(summary: Summary): PsdImportOptions {
  // Existing work decides two defaults. Resizing is preselected only if the project has no layers
  // and `comp.ownSize` is not set. New clips last as long as a composition that already has
  // layers, for example 30 seconds in one of 30 seconds, and 10 seconds in an empty one.
  const { layers, comp } = App.project;
  return {
    mode: summary.layers ? "layers" : "flat",
    keepHidden: true,
    resize: !layers.length && !comp.ownSize,
    add: true,
    asComp: true,
    autoRig: true,
    duration: layers.length ? comp.duration : DEFAULT_DURATION,
  };
}

/**
 * The options that a check line can toggle. All are booleans, which lets `check` read and write
 * them by key.
 */
type Switch = "keepHidden" | "resize" | "add" | "asComp" | "autoRig";

/** Asks how to import the document. Resolves with null if the user cancels. */
export function askImportOptions(summary: Summary): Promise<PsdImportOptions | null> {
  const options = defaults(summary);
  const mode = h(
    "select",
    { id: "psd-mode", class: "f-input wide" },
    MODES.map(([value, text]) => h("option", { value, text, selected: value === options.mode })),
  );
  const duration = numberBox(options.duration, {
    id: "psd-dur",
    class: "f-input",
    min: MIN_DURATION,
    max: Number.POSITIVE_INFINITY,
    step: 0.5,
    style: { width: "70px" },
  });
  const check = (id: string, key: Switch, text: string) => {
    const line = checkLine(text, options[key], (on) => {
      options[key] = on;
    });
    line.querySelector("input")!.id = id;
    return line;
  };
  // Without `App.CharRig` the line is left out, but `autoRig` stays true in the result, so the
  // receiver of the options cannot conclude from it that rigging is available.
  const rig = App.CharRig && check("psd-autorig", "autoRig", RIG);
  if (rig) rig.title = RIG_NAMES;
  const { width, height } = summary;
  const content = [
    h("p", { text: summaryLine(summary) }),
    UI.row("Cách nhập: ", mode),
    check("psd-hidden", "keepHidden", "Nhập cả lớp đang ẩn (giữ nguyên trạng thái ẩn)"),
    check("psd-resize", "resize", `Đặt kích thước bố cục = kích thước PSD (${width}×${height})`),
    check("psd-add", "add", "Thêm vào timeline (bỏ chọn = chỉ đưa vào bảng Dự án)"),
    check("psd-comp", "asComp", AS_COMP),
    UI.row("Thời lượng mỗi lớp: ", h("span", null, duration, " giây")),
    ...(rig ? [rig] : []),
  ];
  return new Promise((resolve) => {
    const take = (close: () => void) => {
      // Resolving must come before `close()`. Closing can call `onClose`, which resolves with
      // null, and a promise keeps only its first result. In the opposite order a confirmed import
      // could look like a cancelled one.
      resolve({ ...options, mode: mode.value as PsdImportMode, duration: durationOf(duration.value) });
      close();
    };
    UI.dialog({
      title: "Nhập PSD",
      width: 480,
      content,
      buttons: [{ label: "Hủy" }, { label: "Nhập", primary: true, run: take }],
      modal: true,
      onClose: () => resolve(null),
    });
  });
}
