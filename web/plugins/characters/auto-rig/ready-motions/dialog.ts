/*
 * Lets the user pick a ready-made motion for the selected character and writes it as keyframes.
 * The form's fields all read and change one choice object, which is passed on to `writeMotion`
 * when the user applies the dialog. Until then, the project's keyframes stay untouched.
 */
import type { SchemaItem } from "../../../../core/defs";
import { util } from "../../../../core/util";
import { UI } from "../../../../ui/api";
import type { Facing } from "../../auto-rig-api";
import { type CharHandle, CharRig, type SkeletonKind } from "../../auto-rig-api";
import { writeMotion } from "./apply";
import { MOTIONS } from "./presets";

interface Choice {
  motion: string;
  /**
   * Seconds, as a wish: `courseOf` raises it if the motion needs longer. With a ramp of 0.4 and a
   * period of 1, an adult's 0.5 becomes 2 * 0.4 + 1 = 1.8.
   */
  duration: number;
  /**
   * Percentage of the motion's normal size. 100 gives factor 1 for adults, but 1.4 for chibi
   * characters, and 1.8 for their vertical movements.
   */
  amp: number;
  facing: Facing;
}

/**
 * The order matters: `motionDialog` puts its hint about the duration after the second row.
 */
const rowsFor = (skeleton: SkeletonKind): SchemaItem[] => [
  {
    type: "select",
    label: "Chuyển động: ",
    key: "motion",
    options: Object.entries(MOTIONS).map(([id, { label }]) => [id, label] as const),
  },
  {
    type: "number",
    label: "Thời lượng: ",
    key: "duration",
    min: 0.5,
    step: 0.5,
    decimals: 1,
    suffix: " giây",
  },
  {
    type: "number",
    label: "Biên độ: ",
    key: "amp",
    min: 10,
    max: 300,
    step: 10,
    suffix: skeleton === "chibi" ? " % (Chibi tự nảy mạnh hơn)" : " %",
  },
  {
    type: "select",
    label: "Hướng mặt (đi / chạy): ",
    key: "facing",
    options: [
      ["right", "Sang phải"],
      ["left", "Sang trái"],
    ],
  },
];

function write(character: CharHandle, choice: Choice): void {
  // No start time is passed, so the motion starts at the playhead's position when the dialog is
  // applied.
  const result = writeMotion(CharRig.moverOf(character), choice);
  if (!result) return;
  const { keys, layers } = result;
  UI.toast(`Đã tạo "${MOTIONS[choice.motion]!.label}": ${keys} keyframe trên ${layers} thuộc tính`, "ok");
}

/** Shows the dialog that applies a ready-made motion to the selected character. */
export function motionDialog(): void {
  const character = CharRig.findChar();
  if (!character) {
    UI.toast("Chọn nhân vật đã rig (lớp comp nhân vật hoặc 1 bộ phận) trước", "warn");
    return;
  }
  const choice: Choice = { motion: Object.keys(MOTIONS)[0]!, duration: 4, amp: 100, facing: "right" };
  const form = util.h("div");
  const rows = rowsFor(character.skeleton);
  // Each row's `key` must be a field name of `Choice`, since the casts hide a mismatch from the
  // compiler.
  const bound = {
    get: (key: string) => choice[key as keyof Choice],
    set: (key: string, value: unknown) => void Object.assign(choice, { [key]: value }),
  };
  // This hint explains the duration. It stands below the duration field, because it is too long to stand beside it.
  UI.buildSchema(form, rows.slice(0, 2), bound);
  form.append(util.h("p", { class: "hint" }, "(lặp chu kỳ trong khoảng này, từ đầu phát)"));
  UI.buildSchema(form, rows.slice(2), bound);
  const hint = "Tạo keyframe thường trên các bộ phận (sửa / xóa được như keyframe khác). Ctrl+Z để hoàn tác.";
  form.append(util.h("p", { class: "hint" }, hint));
  UI.dialog({
    title: `Chuyển động mẫu — ${CharRig.SKELETONS[character.skeleton]}`,
    width: 440,
    content: form,
    buttons: [
      { label: "Hủy" },
      {
        label: "Áp dụng",
        primary: true,
        run(close) {
          close();
          write(character, choice);
        },
      },
    ],
  });
}
