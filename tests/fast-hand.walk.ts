/*
 * Checks that letters typed straight after a click land in the field that the click opens and
 * don't act as shortcuts. The page is slowed down, and `clickAndType` sends its mouse and key
 * events without waiting for the program. Each case in the table prepares the editor if needed,
 * names a place to click and lists the texts that must result. `document` reads these from the
 * project, which `beforeEach` replaces by one with a single layer.
 */
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { Driver } from "./driver";

/** How many times slower than usual the page runs. Typed letters then arrive while it still handles the click. */
const SLOWDOWN = 8;

let app: Driver;

beforeAll(async () => {
  app = await Driver.open();
  await app.cdp.send("Emulation.setCPUThrottlingRate", { rate: SLOWDOWN });
});

afterAll(() => app.close());

/** Clicks as often as `clicks` says, and types a word at once. Nothing waits for the program. */
async function clickAndType({ x, y }: { x: number; y: number }, clicks: number, word: string): Promise<void> {
  // The promises are collected and awaited together at the end. Awaiting each one would give the
  // page time to finish the click before the first letter.
  const sent: Promise<unknown>[] = [];
  // The count rises from 1 to 2 for a double click, because the browser recognises one by the
  // `clickCount` of the second press.
  for (let clickCount = 1; clickCount <= clicks; clickCount++)
    for (const type of ["mousePressed", "mouseReleased"] as const)
      sent.push(app.cdp.send("Input.dispatchMouseEvent", { type, x, y, button: "left", clickCount }));
  for (const key of word) {
    // For "s" this gives the code "KeyS" and the key code 83, as a real keyboard would, so that
    // shortcuts could respond to it too.
    const code = {
      key,
      code: `Key${key.toUpperCase()}`,
      windowsVirtualKeyCode: key.toUpperCase().charCodeAt(0),
    };
    sent.push(app.cdp.send("Input.dispatchKeyEvent", { type: "keyDown", text: key, ...code }));
    sent.push(app.cdp.send("Input.dispatchKeyEvent", { type: "keyUp", ...code }));
  }
  await Promise.all(sent);
}

const centre = async (selector: string) => {
  const box = (await app.page.locator(selector).first().boundingBox())!;
  return { x: box.x + box.width / 2, y: box.y + box.height / 2 };
};

/**
 * In this file the name hides the browser's `document`, so the blur in the test goes through
 * `window.document`. A title is listed by its text, other layers by their names.
 */
const document = () =>
  app.eval(() => {
    const { project, state } = window.App;
    return { layers: project.layers.map(({ name, data }) => data.text ?? name), tool: state.tool };
  });

beforeEach(async () => {
  await app.eval(() => {
    const { App } = window;
    App.Project.newProject();
    App.setTool("select");
    App.edit("Hình", () => App.Project.addLayer("solid", { name: "hình" }));
  });
  // `centre` needs the box of a drawn label, so the clip has to be on the timeline first.
  await app.page.locator(".tl-bar-label").waitFor();
});

// Each of the letters S, N, A, B and V is also a shortcut.
test.each([
  {
    what: "a new title",
    begin: () => app.eval(() => window.App.setTool("text")),
    place: () => app.at(960, 300),
    clicks: 1,
    layers: ["snabv", "hình"],
  },
  {
    what: "a title that is clicked twice, also while an expression is open above it",
    begin: () =>
      app.eval(() => {
        const { App } = window;
        const title = App.edit("Chữ", () => App.Project.addLayer("text"));
        App.Expr?.open(title.id, "pos");
      }),
    place: () => app.at(960, 540),
    clicks: 2,
    layers: ["snabv", "hình"],
  },
  { what: "the name of a clip", place: () => centre(".tl-bar-label"), clicks: 2, layers: ["snabv"] },
  { what: "the name of a row", place: () => centre(".tl-head .tl-name"), clicks: 2, layers: ["snabv"] },
])("letters typed right after the click go into $what", async ({ begin, place, clicks, layers }) => {
  await begin?.();
  await clickAndType(await place(), clicks, "snabv");
  // Leaving the field ends the editing, so the typed word is in the project when it is read.
  await app.eval(() => (window.document.activeElement as HTMLElement).blur());
  // The tool is compared as well, because a letter taken as a shortcut could have switched it.
  expect(await document()).toEqual({ layers, tool: "select" });
});
