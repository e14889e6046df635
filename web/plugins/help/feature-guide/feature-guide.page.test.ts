/*
 * Checks the feature guide on two levels. The first test builds the chapters with marker functions
 * in place of real shortcuts and reads the command ids back from the texts. The second opens the
 * dialog and reads what it shows. In both, a section is known by the number at the start of its
 * title.
 */
import "../../../ui";
import "../../../shell/keyboard";
import ".";
import { afterEach, expect, test } from "vitest";
import { App } from "../../../core/app";
import { Keyboard } from "../../../shell/keyboard/api";
import type { FreezeFrameApi } from "../../timeline/freeze-api";
import { CHAPTERS } from ".";

/** The commands whose shortcuts each section of the guide must name, in order. The keys are section numbers. */
const KEYS: Record<number, string> = {
  11: "tool.pen tool.maskrect tool.maskellipse tool.pen mask.reveal",
  14: "edit.deselectAll",
  15: "help.keymap",
  16: "layer.rename timeline.snap",
  17: "attrs.copy attrs.paste attrs.pasteSpecial",
  18: "kf.add.shown anim.autoKey keys.reverse",
  20: "view.lockViewer",
  21: "path.copy path.paste",
  22: "matte.quick matte.release",
  23:
    "reveal.pos reveal.scale reveal.rotation reveal.opacity reveal.anchor reveal.add.pos reveal.add.scale " +
    "reveal.keyed reveal.keyed tool.puppet tool.rect tool.text tool.fill layer.split layer.splitRow",
  25: "puppet.keyAll anim.autoKey keys.reverse",
  26: "motion.record",
  27: "tool.brush tool.eraser tool.line",
  28: "layer.copy layer.paste layer.pasteOriginal edit.duplicate",
  29: "project.import",
  31: "layer.new.null",
  34:
    "tool.selwand tool.selquick tool.sellasso tool.selrect tool.selellipse sel.copyToLayer sel.cutToLayer " +
    "sel.copy sel.paste sel.cut sel.invert sel.deselect sel.invert sel.copyToLayer",
  35: "layer.freeze",
  36: "timeline.ripple",
  37: "edit.undo edit.redo tool.selpen sel.fromPath sel.fromPathAdd sel.fromPathSub sel.fromPath",
  38: "edit.undo",
  56: "timeline.snap",
  57: "tool.pen tool.maskrect tool.maskellipse",
  59: "matte.quick",
};
const ORDER =
  "1-40 42 47 48 77 78 79 82 83 84 85 81 74 73 61-72 60 59 58 57 56 55 52 51 50 49 46 45 86-91".split(" ");

/**
 * Expands the ranges: "61-72" gives twelve numbers, while "42" has no end and gives just itself.
 */
const numbers = ORDER.flatMap((part) => {
  const [from, to = from] = part.split("-").map(Number) as [number, number?];
  return Array.from({ length: to - from + 1 }, (_, i) => from + i);
});
const numberOf = (title: string) => Number(title.split(".")[0]);

function open(): Map<number, string> {
  App.runCommand("help.guide");
  const all = [...document.querySelectorAll<HTMLElement>(".guide-sec")];
  return new Map(all.map((el) => [numberOf(el.querySelector("h4")!.textContent), el.textContent]));
}

afterEach(() => {
  // A test may have closed the dialog already, or failed before opening it.
  document.querySelector<HTMLElement>(".dlg-foot .btn")?.click();
});

test("every feature has its section in the order of the manual, and names the keys it should", () => {
  // The marks set the ids apart from the rest of the text, so that the expression below finds
  // them.
  const key = (id: string) => `‹${id}›`;
  const sections = CHAPTERS.flatMap((chapter) => chapter({ key, menu: (id) => id, freeze: 5 }));
  expect(sections.map(([title]) => numberOf(title))).toEqual(numbers);
  const named = sections.flatMap((texts) => {
    const ids = [...texts.join("\n").matchAll(/‹(.*?)›/g)].map(([, id]) => id);
    // Sections that name no keys are left out, so `KEYS` has no entries for them. Repeated ids are
    // kept and their order counts.
    return ids.length ? [[numberOf(texts[0]), ids.join(" ")]] : [];
  });
  expect(Object.fromEntries(named)).toEqual(KEYS);
});

test("keys and the length of freeze frames are those of the moment; brackets are text", () => {
  // Of several shortcuts, the guide shows the first.
  App.reg.commands.add({ id: "tool.pen", label: "Bút", shortcut: ["G", "Ctrl+G"], run: () => {} });
  Keyboard.rebuild();
  let shown = open();
  expect(shown.get(11)).toContain("11. Bút (G)");
  expect(shown.get(20)).toContain("(chưa gán)");
  expect(shown.get(35)).toContain("dài 5 giây");
  // Inserted as markup, the name in brackets would be taken for a tag and be missing from the
  // text.
  expect(shown.get(12)).toContain("<Tên>_AE");
  // The texts are made when the guide opens, so it has to be closed and opened again to show the
  // new key and length.
  document.querySelector<HTMLElement>(".dlg-foot .btn")!.click();
  Keyboard.set("tool.pen", ["F7"]);
  App.FreezeFrame = { getDuration: () => 2.5 } as FreezeFrameApi;
  shown = open();
  expect(shown.get(11)).toContain("11. Bút (F7)");
  expect(shown.get(35)).toContain("dài 2.5 giây");
});
