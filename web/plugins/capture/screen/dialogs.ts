import type { CaptureMode } from "../../../../main/bridge-types";
import { util } from "../../../core/util";
import { UI } from "../../../ui/api";
import { type RecordApi, Recorder, type RecordOptions } from "../screen-api";
import { storedOptions, storeOptions } from "./flow";
import { isCaptureRunning } from "./turn";
import "./dialogs.css";

const WIDTH = 480;
const { h } = util;

const titleOf = (mode: CaptureMode) => (mode === "shot" ? "Chụp màn hình" : "Quay màn hình");

const REGION_BOX =
  " Chọn vùng quay / chụp (kéo hình chữ nhật trên màn hình đã chọn; bản web: trên ảnh toàn màn hình. App nhớ vùng lần trước)";
const RECORD_HINT =
  "Khi dừng: lưu tệp QuayManHinh-… vào thư mục đã chọn (hoặc tải xuống) và nhập vào thư viện dự án.";
const NOTICE_HINT =
  "Quay cả màn hình: muốn tạm dừng hay dừng, bấm Kivrel trên thanh tác vụ. " +
  "Thông báo chia sẻ của trình duyệt cũng vào hình cho đến khi bấm “Ẩn” trên đó.";
const SHOT_HINT = "Ảnh PNG được nhập thẳng vào thư viện (nhúng trong tệp .svl). Không ghi tệp ảnh ra đĩa.";

const LABELS: Record<CaptureMode, Partial<Record<keyof RecordOptions, string>>> = {
  record: {
    region: REGION_BOX,
    timeline: " Thêm clip vào timeline tại đầu phát",
    sys: " Ghi âm thanh hệ thống (nếu nguồn cho phép)",
    mic: " Ghi micro",
  },
  shot: { region: REGION_BOX, timeline: " Thêm ảnh vào timeline tại đầu phát" },
};

/** Creates the line that shows the folder for recordings. Call `show` if the folder was chosen in another dialog. */
function folderLine(): { el: HTMLElement; show: () => void } {
  const text = h("span", { class: "record-folder-path" });
  const show = () => {
    text.textContent = `Thư mục lưu: ${Recorder.folderLabel()}`;
    text.title = text.textContent;
  };
  const change = () => Recorder.pickFolder().then(show);
  show();
  const button = h("button", { class: "btn", type: "button", onclick: change }, "Đổi thư mục…");
  return { el: h("div", { class: "record-folder" }, text, button), show };
}

export const dialogs = {
  open(mode = "record") {
    if (Recorder.isIos()) return Recorder.showUnavailable(mode);
    if (Recorder.busy || isCaptureRunning()) return UI.toast("Đang quay màn hình…", "warn");
    const reason = Recorder.captureBlockReason();
    if (!reason) return Recorder.showStartDialog(mode);
    UI.toast(reason, "error");
    Recorder.showUnavailable(mode, reason);
  },

  showUnavailable(mode, why) {
    const text =
      why ||
      Recorder.captureBlockReason() ||
      "Trình duyệt này không hỗ trợ chia sẻ màn hình. Hãy dùng Chrome, Edge hoặc bản cài Windows.";
    UI.dialog({
      title: titleOf(mode),
      width: WIDTH,
      content: h("p", { text }),
      buttons: [{ label: "Đóng", primary: true }],
    });
  },

  showStartDialog(mode) {
    const recording = mode === "record";
    const old = storedOptions();
    const boxes = new Map<string, HTMLInputElement>();
    const rows = Object.entries(LABELS[mode]).map(([key, label]) => {
      const box = h("input", { type: "checkbox", checked: old[key as keyof RecordOptions] });
      boxes.set(key, box);
      return h("label", { class: "record-choice" }, box, label);
    });
    const ticked = (key: keyof RecordOptions) => boxes.get(key)?.checked ?? false;
    const folder = folderLine();
    const hint = h("p", { class: "hint" }, recording ? RECORD_HINT : SHOT_HINT);
    let started = false;
    let askedForFolder = false;

    async function start(close: () => void): Promise<void> {
      if (started) return;
      started = button.disabled = true;
      const [systemSound, mic, region, timeline] = (["sys", "mic", "region", "timeline"] as const).map(
        ticked,
      );
      const options = { sys: systemSound, mic, region, timeline };
      storeOptions(options);
      // Ask for the recording folder before the recording, so that saving needs no dialog at the end. Ask only once,
      // because the user may not want a folder.
      if (recording && !askedForFolder) await Recorder.ensureFolder().catch(() => null);
      askedForFolder = true;
      folder.show();
      if (!dialog.el.isConnected) return;
      // Browsers allow screen capture only shortly after a click. Choosing a folder may have taken too long.
      if (navigator.userActivation?.isActive === false) {
        started = button.disabled = false;
        hint.textContent = `Bấm “${button.textContent}” lần nữa để chọn màn hình.`;
        return;
      }
      close();
      await Recorder.begin(mode, options);
    }

    const dialog = UI.dialog({
      title: titleOf(mode),
      width: WIDTH,
      content: [rows, recording && folder.el, hint, recording && h("p", { class: "hint" }, NOTICE_HINT)],
      buttons: [
        { label: "Hủy" },
        {
          label: recording ? "Bắt đầu…" : "Chọn màn hình…",
          primary: true,
          run: (close) => void start(close),
        },
      ],
    });
    const button = dialog.el.querySelector<HTMLButtonElement>(".dlg-foot .btn.primary")!;
  },
} satisfies Partial<RecordApi>;
