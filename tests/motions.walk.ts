/*
 * Applies motion templates to a rigged character and follows the resulting motion blocks through
 * the timeline, a pack file, the character library and a new project. One Driver is opened when
 * the module loads, and nothing resets it between tests. The tests therefore depend on their
 * order: the second saves the motion that the first created, and the third stores that same
 * character in the library. `turns` and `motions` read keyframes and blocks from the program,
 * while the other helpers find or fill in controls on the page.
 */
import { rename } from "node:fs/promises";
import { afterAll, expect, test } from "vitest";
import { Driver } from "./driver";

const app = await Driver.open({ width: 1440, height: 900 });
afterAll(() => app.close());

/**
 * The last match wins, so that a button of a dialog further down in the document is preferred to
 * one of the same name in the panel. The exact name keeps "Xuất" apart from "Xuất gói".
 */
const button = (name: string) => app.page.getByRole("button", { name, exact: true }).last();
const card = (name: string) => `.cl-card:has-text("${name}")`;
const template = (name: string) => app.page.locator(".cm-chips .btn", { hasText: name }).first();
const answer = async (text: string) => {
  await app.page.locator(".dlg input[type=text]").first().fill(text);
  await app.keys("Enter");
};

/** Returns the times and angles of the rotation keyframes of all parts with this name, in every character. */
const turns = (name: string) =>
  app.eval((wanted) => {
    const parts = window.App.Project.allLayers().filter((layer) => layer.name === wanted);
    // One decimal is enough to compare angles and hides small floating-point differences.
    const round = (value: unknown) => Math.round(Number(value) * 10) / 10;
    return parts.map(({ keys }) => (keys["rotation"] ?? []).map(({ t, v }) => [round(t), round(v)]));
  }, name);

/**
 * The start of a block is rounded to whole seconds, so a bar dropped at about 1.2 s is reported as
 * 1.
 */
const motions = () =>
  app.eval(() =>
    window.App.MotionBlocks!.all().map(({ owner, blk }) => [owner.name, blk.name, Math.round(blk.t0!)]),
  );

test("a template at half strength waves the chosen arm; its bar moves, and a copy waves by itself", async () => {
  await app.eval(() => {
    const { App } = window;
    const parts = ["hong", "than", "dau", "tay_tren_L", "tay_duoi_L", "tay_tren_R", "tay_duoi_R"];
    App.edit("Vẽ nhân vật", () => {
      for (const [i, name] of parts.entries()) {
        const layer = App.Project.addLayer("solid", { select: false, start: 0, dur: 10 });
        // The parts are 60 wide and 80 apart, from x = 700 to 1180, so they don't overlap.
        Object.assign(layer, { name, pos: [700 + 80 * i, 500] });
        Object.assign(layer.data, { w: 60, h: 120 });
      }
    });
    App.CharRig!.rig();
    App.UI.activatePanel("charlib");
  });
  await app.page.getByTitle("Tay dùng cho cử chỉ một tay", { exact: false }).selectOption("L");
  const strength = app.page.locator('[data-role="preset-amp"] input.cm-number');
  await strength.fill("50");
  // Leaving the field with Tab makes the new number count before the template is clicked.
  await strength.press("Tab");
  await template("Vẫy tay").click();
  const wave = [0, -75, -75, 0];
  expect((await turns("tay_tren_L"))[0]!.map(([, v]) => v)).toEqual(wave);
  await app.click(".tl-row.layer:has-text('tay_tren_L') .twirl");
  const bar = (await app.page.locator(".mblk").boundingBox())!;
  // The bar is gripped 50 pixels from its left end and moved by two thirds of its own width.
  await app.drag({ x: bar.x + 50, y: bar.y + 8 }, { dx: bar.width / 1.5, dy: 0 });
  expect([await motions(), (await app.steps()).at(-1)]).toEqual([[["hong", "Vẫy tay", 1]], "Dời động tác"]);
  // Dragging the motion block on the timeline has selected this block, so the properties panel shows its name. The
  // test then duplicates all layers and deletes the block of one character. The other character must keep its
  // keyframes.
  await app.click(".motion-name");
  await app.keys("Control+a", "Control+d");
  await app.eval(() => {
    const { blk, owner } = window.App.MotionBlocks!.all()[0]!;
    window.App.MotionBlocks!.select(blk.id, owner.id);
  });
  await app.keys("Delete");
  // Sorting makes the result independent of which of the two characters lost its block: one arm
  // has no keyframes left, the other still has four.
  expect((await turns("tay_tren_L")).map((keys) => keys.length).sort()).toEqual([0, 4]);
  // Takes back the deletion and the duplication, because the next tests expect one character with
  // its motion.
  await app.keys("Control+z", "Control+z");
});

test("what a character does becomes a template, goes out in a pack and comes back once", async () => {
  await template("Lưu động tác…").click();
  await answer("Vẫy nhẹ");
  // The wait has to begin before the export is confirmed, or the download could start unnoticed.
  const download = app.page.waitForEvent("download");
  await template("Xuất gói").click();
  await button("Xuất").click();
  const path = await (await download).path();
  // The browser driver stores downloads under a name without an extension, so the file gets the
  // one of a pack before it is dropped.
  await rename(path, `${path}.kivmotion`);
  await app.page.getByTitle("Xóa động tác đã lưu").click();
  await button("Xóa").click();
  const chips = app.page.locator(".cm-chip");
  // The saved motion must be gone first. Otherwise the wait after the drop would be satisfied by
  // the old chip.
  await chips.waitFor({ state: "detached" });
  // The string has two characters, so the same pack is dropped twice. The count at the end must
  // still be 1.
  for (const _ of "12") {
    await app.drop(".cl-grid", `${path}.kivmotion`);
    await chips.waitFor();
  }
  await app.said("Đã nhập gói");
  expect(await chips.count()).toBe(1);
});

test("a character keeps its motion in the library, also when another composition showed it", async () => {
  // The second round saves the character that the first round took out of the library, so the
  // motion has to survive two trips.
  for (const name of ["Một", "Hai"]) {
    await button("+ Lưu").click();
    await answer(name);
    await app.page.locator(card(name)).waitFor();
    await app.eval(() => window.App.Project.newProject());
    await app.doubleClick(`${card(name)} .cl-thumb`);
    await expect.poll(motions).toEqual([[name, "Vẫy tay", 1]]);
  }
  await app.keys("Control+Shift+c", "Enter");
  await app.click(".tl-row.layer .twirl");
  expect(await app.text(".mblk")).toContain("Vẫy tay");
});

test("keyframes of a skeleton become its motion, applied with Enter and brought along by a double click", async () => {
  await app.eval(() => {
    const { App } = window;
    App.Project.newProject();
    const s = App.Project.addLayer("skeleton", { start: 0, dur: 10 });
    App.edit("Dáng", () => {
      // The head turns by 0, 15 and 30 degrees at 0, 0.5 and 1 second.
      for (const t of [0, 0.5, 1]) App.Anim.setKey(s, "bone:head", t, 30 * t);
    });
  });
  await button("+ Lưu").click();
  await answer("Bé xương");
  await app.click(`${card("Bé xương")} .cm-toggle`);
  await app.click(".tl-row.layer .twirl");
  const row = (await app.page.locator(".tl-row.prop .tl-track").last().boundingBox())!;
  // The drag runs backwards and ends 1 pixel from the left end of the track, so that it also
  // covers the keyframe at time 0.
  await app.drag({ x: row.x + 200, y: row.y + row.height - 2 }, { x: row.x + 1, y: row.y + 2 });
  await app.click(`${card("Bé xương")} [title^="Lưu keyframe"]`);
  await answer("Gật");
  await app.page.locator(".cm-row").waitFor();
  for (const t of [3, 6]) {
    await app.eval((time) => window.App.Engine.seek(time), t);
    // The motion is clicked only once. At 6 seconds Enter alone has to apply it again.
    if (t === 3) await app.click(".cm-row .cm-name");
    await app.keys("Enter");
  }
  expect((await motions()).map(([, name, t]) => [name, t])).toEqual([
    ["Gật", 3],
    ["Gật", 6],
  ]);
  await app.click(".cm-row .cm-name");
  await app.keys("Delete");
  expect(await app.text(".dlg")).toContain("Xóa chuyển động “Gật”?");
  // The deletion is refused because the double click below still needs this motion.
  await app.click('.dlg .btn:text-is("Hủy")');
  await app.click(".tl-bar-label");
  await app.keys("Enter");
  expect(await app.eval(() => document.activeElement!.closest(".tl-row") !== null)).toBe(true);
  await app.keys("Escape");
  await app.screenshot("motions");
  await app.eval(() => window.App.Project.newProject());
  await app.doubleClick(".cm-row .cm-name");
  // The character and its motion have to arrive as one step, so that one undo empties the project
  // again.
  await expect.poll(() => app.steps()).toEqual(["Chèn “Bé xương” + Chuyển động “Gật”"]);
  await app.keys("Control+z");
  expect(await app.eval(() => window.App.project.layers.length)).toBe(0);
});
