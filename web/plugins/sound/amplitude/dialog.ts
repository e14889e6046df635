import { App } from "../../../core/app";
import { reasonOf } from "../../../core/reasons";
import type { Layer } from "../../../core/records";
import { commands } from "../../../core/registry";
import { util } from "../../../core/util";
import { UI } from "../../../ui/api";
import { numberBox, numberIn } from "../../../ui/fields/number-box";
import { Amplitude, type AmplitudeOptions, type Channel } from "../amplitude-api";
import { hasMeasurableSound } from "./convert";

const { h } = util;

const HINT =
  'Kết quả: một lớp "Biên độ" (0..1 theo từng khung hình). Sau đó dùng mục "Liên kết biên độ" trong Thuộc tính của lớp khác.';
const CHANNELS: [Channel, string][] = [
  ["both", "Cả hai kênh"],
  ["left", "Kênh trái"],
  ["right", "Kênh phải"],
];

async function analyse(source: Layer, options: AmplitudeOptions): Promise<void> {
  UI.toast("Đang phân tích âm thanh...");
  try {
    await Amplitude.convert(source, options);
    UI.toast("Đã tạo lớp biên độ", "ok");
  } catch (error) {
    console.warn("[Biên độ]", error);
    UI.toast(`Không phân tích được âm thanh: ${reasonOf(error)}`, "error");
  }
}

function numberInput(value: number, limits: { min: number; max: number; step: number }): HTMLInputElement {
  const input = numberBox(value, { class: "f-input amp-number", ...limits });
  input.addEventListener("keydown", (event) => event.stopPropagation());
  return input;
}

function openDialog(): void {
  const source = App.getSelectedLayers().find(hasMeasurableSound);
  if (!source) {
    UI.toast("Hãy chọn một lớp âm thanh hoặc video trước", "warn");
    return;
  }
  const known = Amplitude.keysPrefs.load();
  let { channel } = known;
  const choice = UI.field.select({
    options: CHANNELS,
    get: () => channel,
    set: (value) => void (channel = value as Channel),
  });
  const smooth = numberInput(known.smooth, { min: 0, max: 1000, step: 10 });
  const gain = numberInput(known.gain, { min: 0.1, max: 10, step: 0.1 });
  const start = (close: () => void) => {
    const options = {
      channel,
      smooth: Math.max(0, numberIn(smooth) || 0),
      gain: numberIn(gain) || 1,
    };
    close();
    Amplitude.keysPrefs.save(options);
    void analyse(source, options);
  };
  UI.dialog({
    title: "Chuyển âm thanh thành keyframe (Biên độ)",
    width: 470,
    content: [
      h("p", { class: "amp-source" }, `Lớp nguồn: ${source.name}`),
      UI.row("Kênh âm thanh: ", choice.el),
      UI.row("Làm mượt: ", [smooth, " ms (0 = không làm mượt)"]),
      UI.row("Độ nhạy: ", [gain, " ×"]),
      h("p", { class: "hint" }, HINT),
    ],
    buttons: [{ label: "Hủy" }, { label: "Phân tích", primary: true, run: start }],
  });
}

commands.add({
  id: "amp.convert",
  label: "Amplitude / Chuyển âm thanh thành keyframe...",
  category: "Lớp",
  contexts: ["layer"],
  layerMenu: ["sound", 20],
  menu: ["layer", 65, "line"],
  enabled: () => App.getSelectedLayers().some(hasMeasurableSound),
  run: openDialog,
});
