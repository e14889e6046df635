import { App } from "../../../core/app";
import { stored } from "../../../core/stored";
import { util } from "../../../core/util";
import { Renderer } from "../../../engine/renderer/api";
import { Viewer } from "../../../panels/viewer/api";
import { UI } from "../../../ui/api";
import { MotionRec, type MotionRecApi, type MotionRecOptions } from "../motion-record-api";

const KEY = "svl.rec.v1";
const [MIN_SPEED, MAX_SPEED] = [0.1, 4];

const DEFAULTS: Readonly<MotionRecOptions> = {
  speed: 1,
  tol: 2,
  smooth: 2,
  overwrite: true,
  audio: false,
  trail: true,
};

function read(): MotionRecOptions {
  const saved = stored.read(KEY);
  return { ...DEFAULTS, ...(util.isRecord(saved) ? saved : {}) };
}

export const speed = (): number => util.clamp(Number(MotionRec.options.speed) || 1, MIN_SPEED, MAX_SPEED);

export const settings = {
  DEFAULTS,
  options: read(),
  isOn: () => App.state.recordMotion === true,

  set(on) {
    App.state.recordMotion = on;
    App.emit("motionrec:changed", { on });
    Renderer.request();
    Viewer.drawOverlay();
  },

  setOption(key, value) {
    MotionRec.options[key] = value;
    stored.write(KEY, MotionRec.options);
  },
} satisfies Partial<MotionRecApi>;

const SPEEDS: [number, string][] = [
  [0.25, "0,25x (chậm — dễ vẽ chính xác)"],
  [0.5, "0,5x"],
  [1, "1x (thời gian thật)"],
  [2, "2x (nhanh)"],
];

/** Connects a field of the options dialog with a recording option. */
const boundTo = <K extends keyof MotionRecOptions>(key: K) => ({
  get: () => MotionRec.options[key],
  set: (value: MotionRecOptions[K]) => {
    MotionRec.setOption(key, value);
    if (key === "trail") Viewer.drawOverlay();
  },
});

export function openOptions(): void {
  const { number, select, checkbox } = UI.field;
  const speeds = select({
    options: SPEEDS.map(([value, label]): [string, string] => [String(value), label]),
    get: () => String(MotionRec.options.speed),
    set: (value: string) => MotionRec.setOption("speed", Number(value)),
  });
  const tolerance = { min: 0, max: 50, step: 0.5, decimals: 1, suffix: " px", ...boundTo("tol") };
  const radius = { min: 0, max: 10, step: 1, decimals: 0, suffix: " khung", ...boundTo("smooth") };
  UI.dialog({
    title: "Tùy chọn ghi chuyển động",
    width: 460,
    content: util.h(
      "div",
      { class: "rec-options" },
      UI.row("Tốc độ phát khi ghi", speeds.el),
      UI.row("Rút gọn keyframe (sai lệch cho phép; 0 = giữ mọi khung)", number(tolerance).el),
      UI.row("Làm mượt đường đi (bán kính)", number(radius).el),
      UI.row("Ghi đè keyframe cũ trong đoạn đã ghi", checkbox(boundTo("overwrite")).el),
      UI.row("Nghe âm thanh khi ghi", checkbox(boundTo("audio")).el),
      UI.row("Hiện vết ghi trên khung xem", checkbox(boundTo("trail")).el),
      util.h(
        "p",
        { class: "hint" },
        "Bố cục tiếp tục chạy khi ghi nên bạn thấy nhịp của các lớp khác. Mọi thay đổi lưu tự động.",
      ),
    ),
    buttons: [{ label: "Xong", primary: true }],
  });
}
