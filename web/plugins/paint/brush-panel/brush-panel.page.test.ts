/*
 * Builds the real brush panel once in the page and operates it as a user would, by clicking cards,
 * stars and buttons. The same panel serves all tests, so they also check that it follows changes
 * made elsewhere, through `Brush`, `BrushLib` or a change of tool. Results are read both from the
 * panel's elements and from the brush's parameters.
 */
import "../../../ui";
import "../../../model";
import "../../../engine";
import "../../../layers";
import "../../../tools/brush";
import "../brushes";
import "../brush-library";
import ".";
import { beforeAll, beforeEach, expect, test } from "vitest";
import { App } from "../../../core/app";
import { Brush } from "../../../tools/brush/api";
import { BrushLib } from "../brush-library-api";

const body = App.util.h("div", { class: "panel-body", style: { width: "300px", height: "600px" } });
const all = <T extends HTMLElement>(selector: string, within: ParentNode = body) => [
  ...within.querySelectorAll<T>(selector),
];
const names = () => all(".bp-name").map((name) => name.textContent);
/**
 * Matches part of the card's text, so a shortened name such as "Mặc định" is enough; the first
 * match wins.
 */
const card = (name: string) => all(".bp-card").find((one) => one.textContent?.includes(name))!;
/**
 * The label must match exactly. A missing button makes the test fail here with an error.
 */
const press = (label: string, within?: ParentNode) =>
  all("button", within)
    .find((button) => button.textContent === label)!
    .click();
const said = () => all(".bp-status")[0]!.textContent;

beforeAll(() => {
  document.body.append(body);
  App.reg.panels.get("brush")!.create(body, App, null);
});

// The panel stays, while the user's presets, the tool and the brush's parameters start afresh.
beforeEach(() => {
  for (const { id } of BrushLib.user) BrushLib.remove(id);
  App.setTool("brush");
  BrushLib.resetDefaults("brush");
});

test("a card applies its brush, an edit marks it, and a star only marks it as a favourite", () => {
  // The 12 cards are the 11 built-in presets and the default brush, which comes first.
  expect([names()[0], names().length]).toEqual(["Mặc định (tròn cứng)", 12]);
  card("Bút mực").click();
  expect([Brush.get("brush").taperOut, all(".active").length]).toEqual([40, 1]);
  Brush.set("brush", "size", 9);
  // The asterisk marks parameters that differ from the applied preset.
  expect(all(".active > .bp-name")[0]!.textContent).toBe("Bút mực *");
  all(".bp-star", card("Phun sơn"))[0]!.click();
  // The star lies inside the card, so its click must not also apply "Phun sơn" or undo the edited
  // size 9.
  expect([Brush.activeId.brush, Brush.get("brush").size]).toEqual(["but-muc", 9]);
  const only = all<HTMLInputElement>(".bp-only input")[0]!;
  only.click();
  expect(names()).toEqual(["Phun sơn"]);
  // The second click turns the filter off again, otherwise the card for the default brush couldn't
  // be found.
  only.click();
  card("Mặc định").click();
  expect([Brush.get("brush").taperOut, names().length]).toEqual([0, 12]);
});

test("brushes are saved under free names, and only the user's own can be written over", () => {
  const askToChoose = "Chọn một preset của bạn (không phải preset có sẵn) để cập nhật";
  card("Bút chì").click();
  press("Cập nhật preset");
  expect(said()).toBe(askToChoose);
  for (const name of ["Preset của tôi", "Preset của tôi 2"]) {
    press("Lưu thành preset");
    // The dialog isn't inside the panel, so its button is looked up in the whole document.
    press("OK", document);
    expect(said()).toBe(`Đã lưu preset "${name}"`);
  }
  Brush.set("brush", "size", 77);
  press("Cập nhật preset");
  // The preset saved last is the active one, so only that gets size 77; the first keeps the 7 of
  // "Bút chì".
  expect([said(), BrushLib.user.map(({ params }) => params.size)]).toEqual(["Đã cập nhật preset", [7, 77]]);
  // Removing the active preset sets the active id back to "default", so there is again nothing of
  // the user's to update.
  BrushLib.remove(BrushLib.user[1]!.id);
  press("Cập nhật preset");
  expect(said()).toBe(askToChoose);
});

test("the panel follows the brush and the eraser, and no other tool", () => {
  // Reads the lit button, the upper limit of the size slider and the number of blend modes, three
  // things that differ between brush and eraser.
  const state = () => [
    all(".btn.on").map((button) => button.textContent),
    all<HTMLInputElement>(".bp-form input[type=range]")[0]!.max,
    all<HTMLSelectElement>(".bp-form select")[0]!.options.length,
  ];
  expect(state()).toEqual([["Cọ"], "300", 4]);
  App.setTool("eraser");
  expect(state()).toEqual([["Tẩy"], "400", 1]);
  // A tool that is neither brush nor eraser leaves the panel on the one shown last.
  App.registerTool({ id: "other", label: "Khác" });
  App.setTool("other");
  expect(state()).toEqual([["Tẩy"], "400", 1]);
});

test("a large picture becomes a small tip, a broken one none", async () => {
  const picture = App.util.h("canvas", { width: 1000, height: 500 });
  // The rectangle covers only part of the canvas; the rest stays transparent, which `hasAlpha`
  // reports below.
  picture.getContext("2d")!.fillRect(200, 100, 300, 300);
  const data = await Brush.setTipFromDataURL!("brush", picture.toDataURL());
  expect(Brush.get("brush").tip).toEqual({ type: "image", data });
  // The longer side shrinks from 1000 to 256, and 500 becomes 128 by the same factor.
  expect(Brush.tipImage(data)).toMatchObject({ ready: true, w: 256, h: 128, hasAlpha: true });
  await expect(Brush.setTipFromDataURL!("brush", "data:image/png;base64,AAAA")).rejects.toThrow("ảnh lỗi");
  // The failed attempt leaves the previous picture in place.
  expect(Brush.get("brush").tip.data).toBe(data);
});
