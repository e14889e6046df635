/*
 * Runs the sample plugin inside the real program and checks its star geometry, counter layer,
 * notes panel and title command. The imports come first for their side effects: they fill `App`
 * and its registries, from which the plugin is fetched and initialised once. Each test then starts
 * from a new project, which the title test needs because it reads the first layer and the whole
 * undo stack.
 */
import "../../../ui";
import "../../../model";
import "../../../engine";
import "../../../shell/keyboard";
import "../../../layers";
import ".";
import { beforeAll, beforeEach, expect, test, vi } from "vitest";
import { App } from "../../../core/app";
import { restoreLost } from "../../../core/kept";
import { starCorners } from ".";

const { Project, Renderer } = App;

beforeAll(() => App._initPlugin(App.reg.plugins.get("sample-plugin")!));
beforeEach(() => Project.newProject());

test("a star has two corners for each tip, the first straight up", () => {
  // 3 and 12 are the ends of the range that the star tool offers.
  for (const tips of [3, 12]) {
    const [first, second, ...rest] = starCorners(tips);
    // Two corners are already taken out: 3 tips give 6 corners, so 4 remain.
    expect(rest.length).toBe(2 * tips - 2);
    // The y axis points down, so -1 is up. The cosine of a quarter turn isn't exactly 0 in
    // floating point, hence `closeTo`.
    expect([first!.x, first!.y]).toEqual([expect.closeTo(0), -1]);
    expect(Math.hypot(second!.x, second!.y)).toBeCloseTo(0.45);
  }
});

test("the counter counts from its own beginning, also inside a nested composition", () => {
  const texts: string[] = [];
  const ctx = document.createElement("canvas").getContext("2d")!;
  const fillText = CanvasRenderingContext2D.prototype.fillText;
  // Replaced on the prototype, so that texts drawn on any other 2D canvas during rendering are
  // recorded too.
  CanvasRenderingContext2D.prototype.fillText = (text) => void texts.push(text);
  const layer = Project.addLayer("counter", { start: 2 });
  (layer.data as { prefix?: string }).prefix = "Còn ";
  for (const t of [2, 3.5]) Renderer.render(ctx, t);
  const host = Project.precompose([layer], "Con")!;
  host.start += 1;
  // The nested composition was moved one second later, so 4.5 shows what 3.5 showed before: 1.5
  // seconds after the counter's start.
  Renderer.render(ctx, 4.5);
  // Restored before the expectation, so that a mismatch doesn't leave the replacement to later
  // tests.
  CanvasRenderingContext2D.prototype.fillText = fillText;
  expect(texts).toEqual(["Còn 0.0 s", "Còn 1.5 s", "Còn 1.5 s"]);
});

test("notes typed right before the program is killed are there again", async () => {
  const body = document.createElement("div");
  App.reg.panels.get("notes")!.create(body, {} as never, {} as never);
  const area = body.querySelector("textarea")!;
  for (const text of ["Cảnh", "Cảnh 2: mưa"]) {
    area.value = text;
    // Setting `value` from a script fires no event, and the panel stores notes only on `input`.
    area.dispatchEvent(new Event("input"));
  }
  expect(localStorage.getItem("svl-notes")).toBe("Cảnh 2: mưa");
  // The second copy is written without anyone waiting for it, so the check is repeated until it
  // succeeds. Each attempt clears `localStorage` first; the text can then come only from that
  // copy.
  await vi.waitFor(async () => {
    localStorage.clear();
    await restoreLost();
    expect(localStorage.getItem("svl-notes")).toBe("Cảnh 2: mưa");
  });
});

test("the sample title stands in the upper part of the picture and fades", () => {
  Project.setComp({ width: 1920, height: 1080 });
  App.runCommand("sample.addTitle");
  const { data, pos, fadeIn, fadeOut } = App.project.layers[0]!;
  // 1080 / 8 = 135 for the size, 1920 / 2 = 960 and 1080 × 0.18 = 194.4 for the position.
  expect({ data, pos, fadeIn, fadeOut }).toMatchObject({
    data: { text: "TIÊU ĐỀ VIDEO", size: 135, strokeWidth: 6 },
    pos: [960, expect.closeTo(194.4)],
    fadeIn: 0.5,
    fadeOut: 0.5,
  });
  expect(App.History.undoStack.map(({ label }) => label)).toEqual(["Thêm tiêu đề mẫu"]);
});
