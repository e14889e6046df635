/** The dialog with the settings for fingers and pen. Every change applies immediately. */
import { App } from "../../../core/app";
import { util } from "../../../core/util";
import { Keyboard } from "../../../shell/keyboard/api";
import { UI } from "../../../ui/api";
import { checkLine } from "../../../ui/check-line";
import type { TouchSettings } from "../../../ui/touch";
import { penTest } from "./pen-test";

const { h } = util;
const MIB = 1_048_576;
/**
 * Rounds to whole units: 1,572,864 bytes are 1.5 and become 2, while less than half a unit shows
 * as 0.
 */
const inMiB = (bytes: number) => Math.round(bytes / MIB);

/**
 * The names of the settings whose type fits `T`. Other names become `never` and drop out of the
 * union, so a number setting can't be passed to `check`, nor a switch to `slider`.
 */
type Key<T> = { [K in keyof TouchSettings]: TouchSettings[K] extends T ? K : never }[keyof TouchSettings];

const MODES = { auto: "Tự động", on: "Bật", off: "Tắt" };
const FINGERS = { auto: "Tự động", pan: "Kéo khung xem", tool: "Dùng công cụ" };

/**
 * Saves a setting without telling other features. `choice` uses it directly because its callbacks
 * apply the effect; pen settings and switches go through `change`.
 */
function store<K extends keyof TouchSettings>(key: K, value: TouchSettings[K]): void {
  const Touch = App.Touch!;
  Touch.st[key] = value;
  Touch.save();
}

/**
 * Whether the preview has a lower resolution during playback and scrubbing. This can also be switched below the
 * viewer, and is off by default on devices with a mouse.
 */
const isLight = () => (App.TouchPerf ? App.TouchPerf.level() !== "off" : App.Touch!.st.proxy);

/**
 * Changes a setting of touch mode and informs the brushes and other features. The setting `proxy` (a preview with
 * lower resolution) can also be changed outside this dialog, so `isLight` returns its present value.
 */
function change<K extends keyof TouchSettings>(key: K, value: TouchSettings[K]): void {
  store(key, value);
  const { st } = App.Touch!;
  App.Touch!.applyPen();
  // Listeners get a copy of the settings. When another setting changes, `proxy` is replaced by the
  // state in effect, so that moving a pressure slider doesn't bring back an outdated stored value.
  // When `proxy` itself changes, the new stored value is sent, as `isLight` may still report the
  // earlier level.
  App.emit("ipad:settings", { ...st, proxy: key === "proxy" ? st.proxy : isLight() });
}

/** Creates a group of buttons of which exactly one is active. */
function choice<K extends "mode" | "finger">(
  label: string,
  key: K,
  texts: Record<TouchSettings[K], string>,
  chosen: () => void,
): HTMLElement {
  // `Object.entries` widens the keys to `string`, hence the cast. The buttons appear in the order
  // of `texts`.
  const entries = Object.entries(texts) as [TouchSettings[K], string][];
  const buttons = entries.map(([value, text]) => {
    const onclick = () => {
      // Must come first: `show` reads the setting back to mark the button, and the callbacks work
      // with the new value too.
      store(key, value);
      show();
      chosen();
      App.Touch!.renderBar();
    };
    return h("button", { class: "btn", type: "button", onclick, dataset: { value } }, text);
  });
  const show = () => {
    for (const button of buttons) {
      // Compares with the stored setting instead of remembering the clicked button, so the same
      // function serves the first display and later clicks.
      const isChosen = button.dataset["value"] === App.Touch!.st[key];
      button.classList.toggle("on", isChosen);
      button.setAttribute("aria-pressed", String(isChosen));
    }
  };
  show();
  return UI.row(label, h("div", { class: "svl-choice", dataset: { role: `ipad-${key}` } }, buttons));
}

/**
 * `on` is the state shown at the start. The caller passes it for `proxy`, where the stored value
 * may differ from the one in effect.
 */
function check(key: Key<boolean>, text: string, on = App.Touch!.st[key]): HTMLElement {
  const line = checkLine(text, on, (checked) => change(key, checked));
  line.querySelector("input")!.dataset["role"] = `ipad-${key}`;
  return line;
}

function slider(key: Key<number>, label: string, hint: string, min: number, moved: () => void): HTMLElement {
  const field = UI.field.range({
    min,
    max: 100,
    step: 1,
    suffix: "%",
    get: () => App.Touch!.st[key],
    set(value: number) {
      // Store before calling `moved`: the callback redraws the pressure curve from the stored
      // settings and would otherwise show the previous position.
      change(key, value);
      moved();
    },
  });
  field.input!.dataset["role"] = `ipad-${key}`;
  field.input!.setAttribute("aria-label", label);
  const row = UI.row(label, field.el);
  row.title = hint;
  return row;
}

function penRows(): HTMLElement[] {
  // Created before the rows, although it is placed last, because the sliders need its `refresh`.
  const test = penTest();
  return [
    check("pressureSize", "Lực nhấn bút → cỡ nét"),
    check("pressureOpacity", "Lực nhấn bút → độ đậm"),
    check("tilt", "Nghiêng bút → nét dẹt, to (tô bóng)"),
    slider(
      "pSens",
      "Độ nhạy lực nhấn",
      "Cao = nhấn nhẹ đã ra nét to (60% ≈ đủ cỡ ở ~70% lực)",
      0,
      test.refresh,
    ),
    slider("pMin", "Nét mảnh nhất", "Cỡ nét khi nhấn rất nhẹ (% cỡ cọ)", 1, test.refresh),
    slider("pSmooth", "Làm mượt lực nhấn", "Cao = cỡ nét đổi êm hơn, ít giật", 0, test.refresh),
    test.el,
  ];
}

function quickDrawRows(): HTMLElement[] {
  const { QuickDraw } = App;
  // An empty list adds no rows when the caller spreads it into the dialog.
  if (!QuickDraw) return [];
  const { st } = QuickDraw;
  const hold = UI.field.range({
    min: 250,
    max: 1200,
    step: 50,
    suffix: " ms",
    get: () => st.holdMs || 500,
    // A missing or zero hold time is shown as 500 ms. Nothing is stored until the user moves the
    // slider.
    set(value: number) {
      st.holdMs = value;
      QuickDraw.save();
    },
  });
  const holdRow = UI.row("Thời gian giữ để lấy màu", hold.el);
  holdRow.title = "Giữ bao lâu thì lấy màu";
  // Both switches below compare with `false`, so a setting that was never stored counts as on.
  return [
    checkLine("Nhấn giữ yên bút / ngón tay khi dùng Cọ = lấy màu", st.holdPick !== false, (on) => {
      st.holdPick = on;
      QuickDraw.save();
    }),
    holdRow,
    checkLine("Thanh trượt Cỡ / Độ đậm ở góc dưới khung xem (Cọ, Tẩy)", st.sizeBar !== false, (on) => {
      st.sizeBar = on;
      QuickDraw.save();
      // Redraws the size bar at once, so the switch takes effect while the dialog is still open.
      QuickDraw.renderSizeBar();
    }),
  ];
}

function memoryRow(): HTMLElement | null {
  const { TouchPerf } = App;
  if (!TouchPerf) return null;
  // Estimated once, when the dialog is built. The text keeps these numbers after memory is freed;
  // the message from the button reports the freed amount.
  const { total, drawing, media, history } = TouchPerf.estimate();
  const parts = `lớp vẽ ${inMiB(drawing)}, ảnh/video ${inMiB(media)}, lịch sử hoàn tác ${inMiB(history)} MB`;
  const free = () => UI.toast(`Đã giải phóng ~${inMiB(TouchPerf.freeMemory(true))} MB`);
  return h(
    "div",
    { class: "svl-memory" },
    h("span", { class: "hint" }, `Bộ nhớ ước tính: ~${inMiB(total)} MB (${parts})`),
    h("button", { class: "btn", type: "button", onclick: free }, "Giải phóng bộ nhớ"),
  );
}

function guideKey(): string {
  // An empty label is returned as it is, so the help text gets no empty brackets. A label "F1"
  // would become " (F1)".
  const key = Keyboard.label("help.guide");
  return key && ` (${key})`;
}

export function settingsDialog(): void {
  const Touch = App.Touch;
  // The helpers above and the pen test use `App.Touch!` without checking, and rely on this guard.
  if (!Touch) return;
  const help = h("p", { class: "hint" });
  // Kept as a function because the text names what one finger does. The finger choice below calls
  // it again after a change.
  const showHelp = () => {
    help.textContent =
      `Cử chỉ: bút = vẽ • 1 ngón = ${Touch.fingerText()} • 2 ngón chụm = phóng to, kéo = dời, xoay = xoay khung xem ` +
      "• chạm 2 ngón = Hoàn tác, 3 ngón = Làm lại • nhấn giữ = menu / chú thích nút. " +
      `Xem thêm: Trợ giúp → Hướng dẫn tính năng Kivrel${guideKey()}, mục 39.`;
  };
  showHelp();
  // The mode choice applies its result immediately: with the new value stored, `shouldBeOn`
  // decides whether touch mode is switched on or off.
  const content = [
    choice("Chế độ iPad (cảm ứng)", "mode", MODES, () => Touch.apply(Touch.shouldBeOn())),
    choice("Một ngón tay trên khung xem", "finger", FINGERS, showHelp),
    ...penRows(),
    ...quickDrawRows(),
    check(
      "proxy",
      'Xem trước nhẹ (giảm độ nét) khi phát / tua — dừng lại là đủ nét (chọn mức ½ / ¼ ở ô "Xem nhẹ" dưới khung xem)',
      isLight(),
    ),
    check("autosave", "Tự lưu dự án liên tục (khôi phục khi mở lại)"),
    memoryRow(),
    help,
  ];
  UI.dialog({
    title: "Chế độ iPad",
    width: 520,
    content: h("div", { class: "svl-touch-settings" }, content),
    buttons: [{ label: "Đóng", primary: true }],
  });
}
