/*
 * Stores the character's current movement as a named motion and removes stored ones. The dialog
 * calls `saveCustomMotion` twice: first without a name, to learn whether there is anything to
 * save, then with the name that the user confirmed. Each change reads the stored list anew and
 * writes it back whole through `persist`.
 */
import { util } from "../../../../core/util";
import { newId } from "../../../../model/refs";
import { UI } from "../../../../ui/api";
import { typeFirst } from "../../../../ui/dialog";
import type { CustomMotion, MotionCapture, OwnMotionsApi } from "../../own-motions-api";
import { refreshPresetsPaint } from "./box";
import { captureMotion } from "./capture";
import { presetOpts } from "./options";
import { loadCustomMotions, persist } from "./store";

const { h } = util;
const DEFAULT_MOTION_NAME = "Động tác của tôi";

export const saving = {
  captureCustomMotion: ({ facing } = {}) => captureMotion(facing ?? presetOpts.facing),

  // Without a name, or with only spaces, returns the capture and stores nothing. Returns null
  // after a message if there is nothing to capture or the storage fails.
  saveCustomMotion({ name, facing } = {}) {
    const taken = captureMotion(facing ?? presetOpts.facing);
    if ("error" in taken) {
      UI.toast(taken.error, "warn");
      return null;
    }
    const label = name?.trim();
    if (!label) return taken;
    const { dur, tracks, n } = taken;
    const made = { id: newId("cm"), name: label, dur, tracks, n, facing: taken.facing, created: Date.now() };
    const motion: CustomMotion = made;
    if (!persist([...loadCustomMotions(), motion])) return null;
    UI.toast(`Đã lưu động tác “${label}” (${n} mốc, ${dur} giây) trên máy này`, "ok");
    return motion;
  },

  saveCustomMotionDialog() {
    // Called without a name, so the result is a capture or null but not a stored motion; the cast
    // depends on this.
    const taken = saving.saveCustomMotion() as MotionCapture | null;
    if (!taken) return;
    const input = h("input", { type: "text", class: "f-input wide", value: DEFAULT_MOTION_NAME });
    const from = taken.selected ? "keyframe đã chọn" : "đầu phát / cụm keyframe";
    const dialog = UI.dialog({
      title: "Lưu động tác",
      width: 420,
      content: [
        UI.row("Tên động tác: ", input),
        h(
          "p",
          { class: "hint" },
          `${taken.n} mốc trong ${taken.dur} giây (từ ${from}). Lưu độ lệch xoay / dời (theo chiều cao nhân vật) / tỉ lệ — áp được cho nhân vật khác, kể cả Bộ xương. Đang lưu vào: thư viện. Không có phím tắt.`,
        ),
      ],
      buttons: [
        { label: "Hủy" },
        {
          label: "Lưu",
          primary: true,
          run(close) {
            close();
            // Captures again, so the keyframes and selection of this moment are saved. The facing
            // comes from the first capture.
            saving.saveCustomMotion({
              name: input.value.trim() || DEFAULT_MOTION_NAME,
              facing: taken.facing,
            });
            refreshPresetsPaint();
          },
        },
      ],
    });
    typeFirst(dialog, input);
  },

  removeCustomMotion(id) {
    const before = loadCustomMotions();
    const list = before.filter((one) => one.id !== id);
    // Returns what is stored afterwards: the old list if writing failed, so callers can detect the
    // failure by the remaining id.
    return persist(list) ? list : before;
  },
} satisfies Partial<OwnMotionsApi>;
