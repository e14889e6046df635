/** Records movements that the user draws while the composition plays. */
import { App } from "../../../core/app";
import { commands, plugins, stateModifiers } from "../../../core/registry";
import { escapeHandlers } from "../../../shell/keyboard/api";
import { UI } from "../../../ui/api";
import { MotionRec } from "../motion-record-api";
import { algorithms } from "./algorithms";
import { openOptions, settings } from "./options";
import "./presses";
import { recording } from "./record";
import "./motion-record.css";

Object.assign(MotionRec, settings, recording, { algo: algorithms });

App.registerIcon(
  "rec",
  '<circle cx="12" cy="12" r="8"/><circle cx="12" cy="12" r="3.5" fill="currentColor" stroke="none"/>',
);

const MAX_TIME_ERROR = 1e-4;
const ON = "BẬT — giữ chuột kéo clip đang chọn (công cụ Chọn) hoặc ghim Puppet";

stateModifiers.add({
  id: "motion-record",
  order: 30,
  changes: ({ rt }) => (rt.rec ? ["pos"] : []),
  run({ rt: { rec } }, t, state) {
    // While the user records a movement, the layer is drawn at the last recorded position (`cur`). `curT` is its
    // time.
    if (rec?.kind === "pos" && Math.abs(t - rec.curT) < MAX_TIME_ERROR) state.pos = [...rec.cur];
  },
});

escapeHandlers.add({
  id: "motion-record",
  order: 10,
  isUnderWay: () => MotionRec.isRecording(),
  run: () => MotionRec.isRecording() && MotionRec.cancel(),
});

commands.add({
  id: "motion.record",
  menu: ["anim", 74, "line"],
  label: "Ghi chuyển động (bật/tắt)",
  shortcut: "Ctrl+Shift+M",
  icon: "rec",
  category: "Hoạt ảnh",
  checked: () => MotionRec.isOn(),
  run() {
    MotionRec.set(!MotionRec.isOn());
    UI.toast(`Ghi chuyển động: ${MotionRec.isOn() ? ON : "TẮT"}`);
  },
});
commands.add({
  id: "motion.recordOptions",
  menu: ["anim", 75],
  label: "Tùy chọn ghi chuyển động...",
  category: "Hoạt ảnh",
  run: openOptions,
});

plugins.add({
  id: "motion-record",
  name: "Ghi chuyển động",
  description: "Ghi vị trí clip / ghim Puppet theo thời gian thật.",
  // `App.Puppet`, whose pins bend a layer's picture, doesn't exist yet when this file is loaded. So `init` waits for
  // it.
  init() {
    App.Puppet?.pinSources.add({
      id: "motion-record",
      order: 20,
      at({ rt: { rec } }, pin, t) {
        // While the user records a movement, the pin is drawn at the last recorded position (`cur`). `curT` is its
        // time.
        return rec?.kind === "pin" && rec.id === pin.id && Math.abs(t - rec.curT) < MAX_TIME_ERROR
          ? rec.cur
          : null;
      },
    });
  },
});
