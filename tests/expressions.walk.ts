/*
 * Types expressions into the editor under a property, as a user does, and compares the values that
 * the program then computes. `open` brings up the editor and waits for its focus, `write` replaces
 * the text and waits until it is applied, and `values` evaluates a property of the selected layer.
 * The page is loaded before each test, so each one adds its own layers first.
 */
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { Driver } from "./driver";

let driver: Driver;

beforeAll(async () => {
  driver = await Driver.open({ width: 1440, height: 900 });
});
afterAll(() => driver.close());
beforeEach(() => driver.load());

/** Opens the expression of a property by an Alt+click on its stopwatch in the Properties panel. */
async function open(label: string): Promise<void> {
  // Alt has to be down during the click and up again before anything is typed, or the letters
  // would arrive as Alt combinations.
  await driver.page.keyboard.down("Alt");
  await driver.click(`.props .anim-row:has-text("${label}") .icon-btn`);
  await driver.page.keyboard.up("Alt");
  await driver.page.locator(".expr-text:focus").waitFor();
}

const addLayer = () => driver.eval(() => void window.App.runCommand("layer.new.solid"));
/**
 * Waits until the program has applied the typed text, which it does shortly after the last letter. The waiting
 * happens inside the page: if the page is busy, the test waits longer too.
 */
const untilApplied = () => driver.eval(() => new Promise<void>((done) => setTimeout(done, 450)));
/**
 * Types into whatever field has the focus, so a field must be focused first. Control+A makes the
 * new text replace the old one. The title's text area is filled this way too.
 */
const write = async (text: string) => {
  await driver.keys("Control+A");
  await driver.type(text);
  await untilApplied();
};
/**
 * The times are handed to the evaluation directly, so the playhead needn't move. A layer must be
 * selected.
 */
const values = (prop: string, ...times: number[]) =>
  driver.eval(
    ([name, list]) => {
      const { App } = window;
      return (list as number[]).map((t) => App.Anim.value(App.getSelectedLayer()!, name as string, t));
    },
    [prop, times] as const,
  );

test("an expression is typed under its property, tells what is wrong and is one undo step", async () => {
  await addLayer();
  // The position without an expression. It is also the fallback that a faulty expression must
  // yield.
  const [place] = await values("pos", 0);
  await open("Vị trí");
  expect(await driver.page.locator(".expr-text").inputValue()).toBe("value");

  await write("wiggle(2");
  expect(await driver.text(".expr-error")).toMatch(
    /^⚠ SyntaxError: Cú pháp sai: .* \(đang dùng giá trị keyframe\)$/,
  );
  expect(await values("pos", 1)).toEqual([place]);
  // Typed at the end of "wiggle(2", this closes the bracket and makes the expression valid.
  await driver.type(", 30)");
  await driver.keys("Control+Enter");
  expect(await driver.page.locator(".expr-error").textContent()).toBe("");
  expect(await driver.page.locator(".expr-text:focus").inputValue()).toBe("wiggle(2, 30)");
  // 0.4 is asked for twice: the movement looks random, but the same time must give the same value,
  // or playback and export would differ.
  const [first, other, again] = await values("pos", 0.4, 0.7, 0.4);
  expect([first, other]).not.toContainEqual(place);
  expect(again).toEqual(first);

  // Inside the text field, the keys of shortcuts type letters.
  await write("value");
  // Tab inserts two spaces and leaves the focus in the field, so the text becomes "value", two
  // spaces and "v b".
  await driver.keys("Tab");
  await driver.type("v b");
  await untilApplied();
  expect(await driver.page.locator(".expr-text:focus").inputValue()).toBe("value  v b");

  await driver.click('.expr-editor button:text-is("Xóa")');
  expect(await driver.page.locator(".expr-editor").count()).toBe(0);
  // One undo reverses the removal and brings back the last text, but the editor stays closed.
  await driver.keys("Control+Z");
  expect(await driver.eval(() => window.App.getSelectedLayer()!.expr!.pos!.text)).toBe("value  v b");
  expect(await driver.page.locator(".expr-editor").count()).toBe(0);
});

test("undo with the editor open brings back the earlier text and keeps it", async () => {
  await addLayer();
  await open("Xoay");
  await write("10");
  // The pause keeps the two texts apart as undo steps: one undo must go from 20 to 10, not to the
  // state before both.
  await driver.page.waitForTimeout(1000);
  await write("20");
  await driver.click('button[title*="Hoàn tác"]');
  expect(await values("rotation", 0)).toEqual([10]);
  expect(await driver.page.locator(".expr-text").inputValue()).toBe("10");
  await driver.click('button[title*="Làm lại"]');
  expect(await values("rotation", 0)).toEqual([20]);
});

test("a script without end and one that reaches for the page leave the editor usable", async () => {
  await addLayer();
  await open("Độ mờ");
  // The program has to break off this loop by itself. Otherwise the page would hang, and the next
  // line would never get an answer.
  await write("while(true){}");
  expect(await driver.text(".expr-error")).toContain("lặp mãi không dừng");
  // `Math.constructor` is `Object`, whose constructor is `Function`. In an ordinary page this line
  // would return `window`; here it must end in a TypeError.
  await write('Math.constructor.constructor("return this")()');
  expect(await driver.text(".expr-error")).toContain("TypeError");
  await driver.page.locator(".expr-templates").selectOption({ label: "Nhấp nháy" });
  expect(await values("opacity", 0, 0.2, 0.4)).toEqual([0, 100, 0]);
});

test("asked for in the timeline, the editor of another layer comes on show", async () => {
  await addLayer();
  await driver.click(".tl-row .tl-ib");
  // With nothing selected, the Properties panel has no layer to show, so the Alt+click in the
  // timeline must also bring up the right one.
  await driver.eval(() => window.App.setSelection([]));
  await driver.page.keyboard.down("Alt");
  await driver.click('.tl-row.prop:has-text("Xoay") .tl-ib');
  await driver.page.keyboard.up("Alt");
  await driver.page.locator(".expr-text:focus").waitFor();
});

test("what follows a title or the top layer goes on following it", async () => {
  await addLayer();
  const title = await driver.eval(() => {
    const { App } = window;
    App.runCommand("layer.new.text");
    return App.getSelectedLayer()!.id;
  });
  const follower = await driver.eval(() => {
    const { App } = window;
    // New layers go to the front of the list: the solid is last and becomes the follower, while
    // the title is at index 0 and gets the rotation of 30.
    App.setSelection([App.project.layers.at(-1)!.id]);
    App.edit("Xoay", () => Object.assign(App.project.layers[0]!, { rotation: 30 }));
    return App.getSelectedLayer()!.id;
  });
  const select = (id: string) => driver.eval((one) => window.App.setSelection([one]), id);
  await open("Xoay");
  const name = await driver.eval((id) => window.App.getLayer(id)!.name, title);
  await write(`thisComp.layer("${name}").transform.rotation + thisComp.layer(1).transform.rotation`);
  // Both terms reach the title, one by its name and one as the top layer: 30 + 30 = 60.
  expect(await values("rotation", 0)).toEqual([60]);

  await select(title);
  await driver.click(".props textarea");
  await write("Xin chào");
  // Another title on top moves the first one from place 1 to 2. A reference that didn't move along
  // would read the new layer's rotation, and the sum would no longer be 60.
  await driver.eval(() => void window.App.runCommand("layer.new.text"));
  await select(follower);
  expect(await driver.page.locator(".expr-text").inputValue()).toBe(
    'thisComp.layer("Xin chào").transform.rotation + thisComp.layer(2).transform.rotation',
  );
  expect(await values("rotation", 0)).toEqual([60]);
});
