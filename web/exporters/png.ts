import { App } from "../core/app";
import { exporters } from "../core/registry";
import { util } from "../core/util";
import { FrameStep } from "../engine/frame-step/api";
import { lateNote } from "../engine/frame-step/limits";
import { Engine } from "../engine/playback/api";
import { UI } from "../ui/api";

/**
 * Returns the file name without extension. It contains the time, so that several saved frames get different names.
 */
function baseName(): string {
  const { comp } = App.project;
  const time = util.fmtTime(App.state.time, comp.fps).replaceAll(":", "-");
  return `${util.safeName(comp.name)}-${time}`;
}

exporters.add({
  id: "png",
  label: "Khung hình hiện tại (PNG)",
  description: "Lưu khung hình tại vị trí đầu phát thành ảnh PNG đúng độ phân giải bố cục.",
  instant: true,
  order: 20,
  ext: "png",
  baseName,

  async run({ signal }) {
    Engine.pause();
    const t = App.state.time;
    let late = await FrameStep.settle(signal);
    if (App.state.time !== t) {
      Engine.seek(t);
      late = await FrameStep.settle(signal);
    }
    if (late) UI.toast(lateNote(late), "warn");
    const filename = `${baseName()}.png`;
    const release = Engine.holdExport();
    try {
      Engine.render();
    } finally {
      release();
    }
    const blob = await new Promise<Blob | null>((resolve) => Engine.canvas.toBlob(resolve, "image/png"));
    if (!blob) throw new Error("Không tạo được ảnh");
    return { blob, filename };
  },
});
