/*
 * Shows the current shortcuts by category, followed by the mouse gestures. The shortcuts come from
 * `Keyboard.list` at each opening, so the user's own keys appear, whereas the gestures are fixed
 * texts. Both row functions return headings and pairs of cells as one flat list, which fills a
 * single element.
 */
import { App } from "../../core/app";
import { util } from "../../core/util";
import { UI } from "../../ui/api";
import { Keyboard } from "../keyboard/api";

/**
 * These texts aren't connected to the code that handles the gestures, so a change there must be
 * repeated here.
 */
const GESTURES: [gesture: string, effect: string][] = [
  ["Cuộn chuột trên khung xem", "Cuộn dọc (kéo khung xem)"],
  ["Shift + cuộn chuột", "Cuộn ngang"],
  ["Ctrl / Alt + cuộn chuột", "Phóng to / thu nhỏ quanh con trỏ"],
  ["Giữ Space + kéo (mọi công cụ)", "Bàn tay tạm thời: kéo khung xem"],
  ["Chạm nhanh Space", "Phát / Tạm dừng"],
  ["Giữ chuột giữa hoặc Alt + kéo", "Kéo (pan) khung xem"],
  ["Ctrl + bấm lớp đang chọn", "Bỏ chọn lớp đó"],
  ["Nhấp đúp tên lớp", "Đổi tên lớp"],
  ["Kéo số trong bảng Thuộc tính", "Đổi giá trị nhanh"],
  ["Nhấp đúp hình thoi keyframe", "Đổi mượt / tuyến tính"],
];

const heading = (text: string) => util.h("h3", null, text);

function commandRows(): HTMLElement[] {
  const commands = Keyboard.list();
  // A set keeps the order of first appearance: commands in categories A, B, A give the headings A,
  // B.
  const categories = [...new Set(commands.map((command) => command.category))];
  return categories.flatMap((category) => [
    heading(category),
    ...commands
      .filter((command) => command.category === category)
      .flatMap(({ label, shortcut }) => [util.h("span", null, label), util.h("kbd", null, shortcut)]),
  ]);
}

function gestureRows(): HTMLElement[] {
  const rows = GESTURES.flatMap(([gesture, effect]) => [
    util.h("span", null, gesture),
    util.h("span", { class: "help-effect" }, effect),
  ]);
  return [heading("Chuột"), ...rows];
}

/** Shows all current keyboard shortcuts and the mouse gestures. */
export function shortcutsDialog(): void {
  UI.dialog({
    title: "Phím tắt (đang áp dụng)",
    width: 560,
    content: util.h("div", { class: "help-keys" }, [...commandRows(), ...gestureRows()]),
    buttons: [
      {
        label: "Tùy chỉnh phím tắt...",
        run(close) {
          // Closes this dialog first, so that the command doesn't start while it is still open.
          close();
          App.runCommand("help.keymap");
        },
      },
      { label: "Đóng", primary: true },
    ],
  });
}
