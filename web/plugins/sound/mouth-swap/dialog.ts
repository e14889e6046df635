/*
 * Registers the command that turns selected image layers into one mouth layer. The dialog starts
 * with guesses based on the layers' names and holds only layer ids while it is open. When the user
 * confirms, the ids are turned back into layers and passed to `createMouth` within a single
 * `App.edit`.
 */
import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { commands } from "../../../core/registry";
import { util } from "../../../core/util";
import { UI } from "../../../ui/api";
import { numberBox, numberIn } from "../../../ui/fields/number-box";
import { createMouth, guess } from "./create";

const { h } = util;

const DEFAULT_THRESHOLD = 0.25;

type Choice = [id: string, label: string];

interface List {
  el: HTMLElement;
  value(): string;
}

/**
 * Creates a select field that keeps its choice in a local variable. Nothing in the project changes
 * until `create` reads it through `value`.
 */
function list(options: Choice[], chosen: string): List {
  let value = chosen;
  const set = (next: unknown) => void (value = String(next));
  const { el } = UI.field.select({ options, get: () => value, set });
  return { el, value: () => value };
}

function openDialog(): void {
  const layers = App.getSelectedLayers().filter(({ type }) => type === "image");
  // This check must come before `guess`, which can find two different layers only if there are at
  // least two.
  if (layers.length < 2) {
    const what = "Hãy chọn 2 lớp ảnh (miệng đóng và miệng mở) trước - giữ Ctrl/Shift để chọn nhiều lớp";
    UI.toast(what, "warn");
    return;
  }
  const named = ({ id, name }: Layer): Choice => [id, name];
  const pictures = layers.map(named);
  // Without the amplitude functions the list is empty, and the only choice left is to pick the
  // sound later.
  const amplitudes = (App.Amplitude?.list() ?? []).map(named);
  const likely = guess(layers);
  const closed = list(pictures, likely.closed.id);
  const open = list(pictures, likely.open.id);
  const mid = list([["", "(không dùng)"], ...pictures], "");
  const amp = list([["", "(chọn sau)"], ...amplitudes], amplitudes[0]?.[0] ?? "");
  const limits = { min: 0.01, max: 0.95, step: 0.05 };
  const threshold = numberBox(DEFAULT_THRESHOLD, { class: "f-input", ...limits });
  // Keeps typed keys from reaching key handlers further up the page.
  threshold.addEventListener("keydown", (event) => event.stopPropagation());
  const hide = h("input", { type: "checkbox", checked: true });

  const create = (close: () => void) => {
    close();
    // Look the layers up again, because undo may have replaced them while the dialog was open.
    const [shut, wide, half] = [closed, open, mid].map((one) => App.getLayer(one.value()));
    // A chosen layer may be gone by now, and both lists offer the same pictures, so the same layer
    // can be chosen twice.
    if (!shut || !wide || shut === wide) {
      UI.toast("Cần chọn 2 lớp khác nhau", "warn");
      return;
    }
    const typed = numberIn(threshold);
    // An unreadable entry counts as 0.25. `createMouth` raises the threshold to at least 0.05 and
    // derives the second one from it: 0.25 * 2.4 = 0.6.
    const thr = Number.isNaN(typed) ? DEFAULT_THRESHOLD : typed;
    const options = { amp: amp.value(), thr, hide: hide.checked };
    const mouths = { closed: shut, open: wide, ...(half && { mid: half }) };
    App.edit("Tạo lớp đổi miệng", () => createMouth(mouths, options));
    UI.toast("Đã tạo lớp đổi miệng. Chỉnh ngưỡng trong Thuộc tính.", "ok");
  };

  UI.dialog({
    title: "Tạo lớp đổi miệng",
    width: 470,
    content: [
      UI.row("Miệng đóng: ", closed.el),
      UI.row("Miệng mở: ", open.el),
      UI.row("Nửa mở (tuỳ chọn): ", mid.el),
      UI.row("Lớp biên độ: ", amp.el),
      UI.row("Ngưỡng mở miệng (0..1): ", threshold),
      UI.row("Ẩn các lớp ảnh gốc", hide),
    ],
    buttons: [{ label: "Hủy" }, { label: "Tạo", primary: true, run: create }],
  });
}

commands.add({
  id: "mouth.create",
  label: "Tạo lớp đổi miệng từ 2 lớp ảnh đã chọn...",
  category: "Lớp",
  contexts: ["layer"],
  run: openDialog,
});
