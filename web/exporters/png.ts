import { App } from "../core/app";
import { exporters } from "../core/registry";
import { util } from "../core/util";
import { FrameStep } from "../engine/frame-step/api";
import { CompletePictures } from "../engine/frame-step/complete";
import { Engine } from "../engine/playback/api";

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
    const pictures = new CompletePictures(signal);
    const settle = async () => {
      pictures.late = await FrameStep.settle(signal, undefined, pictures.noteLate);
    };
    await settle();
    if (App.state.time !== t) {
      Engine.seek(t);
      await settle();
    }
    const filename = `${baseName()}.png`;
    const release = Engine.holdExport();
    try {
      await pictures.draw(() => Engine.render());
    } finally {
      release();
    }
    const blob = await new Promise<Blob | null>((resolve) => Engine.canvas.toBlob(resolve, "image/png"));
    if (!blob) throw new Error("Không tạo được ảnh");
    return { blob, filename, losses: pictures.losses };
  },
});
