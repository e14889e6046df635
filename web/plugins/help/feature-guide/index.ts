/** The feature guide. It explains every feature and names the user's own shortcuts. */
import { commands, plugins } from "../../../core/registry";
import { util } from "../../../core/util";
import { UI } from "../../../ui/api";
import { animating } from "./animating";
import { characters } from "./characters";
import { firstSteps } from "./first-steps";
import { type Chapter, live, type Section } from "./live";
import { releases } from "./releases";
import { soundAndEffects } from "./sound-and-effects";
import "./guide.css";

const { h } = util;

/**
 * Each chapter is a function, not finished text: the sections come into being when `openGuide`
 * calls it. The order here is the order in the dialog.
 */
export const CHAPTERS: readonly Chapter[] = [firstSteps, animating, characters, soundAndEffects, releases];

/**
 * Splits a section at its first string, which becomes the heading; the rest become numbered steps.
 * Section 49 of `releases`, with a title and three texts, gives a heading and a list of three
 * items.
 */
const sectionEl = ([title, ...instructions]: Section): HTMLElement =>
  h(
    "div",
    { class: "guide-sec" },
    h("h4", { text: title }),
    h(
      "ol",
      null,
      instructions.map((text) => h("li", { text })),
    ),
  );

function openGuide(): void {
  // Read anew at each opening, so a shortcut changed since the last time appears in the texts. All
  // chapters share this one set of values.
  const now = live();
  UI.dialog({
    title: "Hướng dẫn Kivrel",
    width: 600,
    content: h("div", { class: "guide" }, CHAPTERS.flatMap((chapter) => chapter(now)).map(sectionEl)),
    buttons: [{ label: "Đóng", primary: true }],
  });
}

commands.add({
  id: "help.guide",
  label: "Hướng dẫn tính năng Kivrel",
  category: "Trợ giúp",
  shortcut: "Shift+F1",
  menu: ["help", 5],
  run: openGuide,
});

plugins.add({
  id: "builtin-v11",
  name: "PSD • Puppet • Amplitude • Biểu thức • Comp lồng • Điểm neo • Cha-con • .kivrel • Xoay • Mặt nạ • Xuất After Effects • Lớp hình • Phím tắt tùy chỉnh • Hàng/Track • Dock • Motion Path • Khuôn (v1.7)",
  description: "Nhập PSD, công cụ Puppet, chuyển âm thanh thành biên độ + đổi miệng.",
});
