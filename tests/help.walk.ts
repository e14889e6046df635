/*
 * Drives the running program through one Driver that all tests here share, so the open project,
 * the chosen tool and the typed notes carry over from test to test in the order written. Two tests
 * act as a user would and read back pixels, history steps or saved text. The other two open the
 * installation guide: one follows its links, the other compares the menu paths it names with the
 * entries the program really offers.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { Driver } from "./driver";
import { offeredEntries, openEntries, programTexts, wrongPaths } from "./menu-paths";

let app: Driver;

const NOTES = 'textarea[aria-label="Ghi chú"]';
const tool = () => app.eval(() => window.App.state.tool);
const drag = async (from: [number, number], to: [number, number]) =>
  app.drag(await app.at(...from), await app.at(...to));

beforeAll(async () => {
  app = await Driver.open();
});
afterAll(() => app.close());

test("a star stands upright whatever the drag, reaches to all sides, and is one step back", async () => {
  await app.eval(() => {
    window.App.state.fg = "#ff0000";
  });
  await app.keys("Alt+q");
  // Points above, to the left and below the centre.
  const places = [[960, 240] as const, [675, 447] as const, [1136, 783] as const];
  // The drag goes 300 straight down, yet the point 300 above the centre (540 - 300 = 240) must be
  // painted too. The other two points also lie about 300 from the centre: 675, 447 is 285 to the
  // left and 93 up.
  await drag([960, 540], [960, 840]);
  expect(await app.colours(...places)).toEqual(["#ff0000", "#ff0000", "#ff0000"]);
  expect((await app.steps()).slice(-1)).toEqual(["Ngôi sao"]);
  await app.keys("Control+z");
  expect(await app.colours(...places)).toEqual(["#000000", "#000000", "#000000"]);
});

test("notes take every letter, run no commands and are there after a restart", async () => {
  await app.keys("v");
  await app.click('.dock-tab:has-text("Ghi chú")');
  await app.click(NOTES);
  await app.type("Cảnh 2: b v m");
  // Alt+q picked the star in the first test. With the notes field in use it must leave the tool
  // that "v" chose.
  await app.keys("Alt+q");
  expect(await tool()).toBe("select");
  await app.load();
  await app.click('.dock-tab:has-text("Ghi chú")');
  expect(await app.page.locator(NOTES).inputValue()).toBe("Cảnh 2: b v m");
});

test("the installation guide scrolls in its frame and sends its support links through the program", async () => {
  await app.menu("Trợ giúp", "Hướng dẫn cài đặt & sao lưu");
  const frame = app.page.frameLocator(".kivrel-guide-frame");
  await frame.getByRole("link", { name: "Sao lưu dự án" }).click();
  await expect
    .poll(() => frame.locator("#sao-luu").evaluate((el) => el.getBoundingClientRect().y))
    .toBeLessThan(20);
  await app.eval(() => {
    window.App.Support!.open = async () => {
      document.title = "Hỗ trợ";
      return { ok: true };
    };
  });
  await frame.locator("a[data-support]").last().click();
  await expect.poll(() => app.page.title()).toBe("Hỗ trợ");
  await app.page.locator(".dlg-foot").getByText("Đóng").click();
  await app.page.locator(".dlg").waitFor({ state: "detached" });
});

test("the guide and all messages name menus and entries as the program does", async () => {
  const entries = await offeredEntries(app);
  // The context menu of a layer can be read only when a layer exists, so one is added first.
  await app.menu("Lớp", "Thêm màu nền");
  await app.click(".tl-row.layer .tl-name", { button: "right" });
  entries.push(...(await openEntries(app, "chuột phải")));
  const sections = await app.eval(() => window.App.reg.sections.registered().map(({ title }) => title));
  entries.push(...sections.map((title) => ({ path: ["Thuộc tính", title!], isFlyout: false })));
  await app.eval(() => window.App.runCommand("help.guide"));
  const guide = await app.page.locator(".guide li").allTextContents();
  // Without this limit, a selector that finds no list items would leave the guide unchecked and
  // the test would still pass.
  expect(guide.length).toBeGreaterThan(100);
  expect(wrongPaths([...guide, programTexts()].join("\n"), entries)).toEqual([]);
});
