/*
 * Edits clips and keyframes in the timeline with real mouse and keys, then reads the document back
 * as short strings that are easy to compare. The program keeps times in seconds; the helpers
 * convert them at 30 frames per second, so expectations are whole frames. All tests share one
 * browser, and a new project before each test gives it an empty document. Modes switched on by a
 * shortcut are not part of that reset as far as the tests rely on it, so they press the shortcut
 * again.
 */
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { Driver, media } from "./driver";

let app: Driver;

/** Returns name, start and end of each clip from the top, in frames. */
const clips = () =>
  app.eval(() =>
    window.App.project.layers.map(
      ({ name, start, dur }) => `${name} ${Math.round(start * 30)}-${Math.round((start + dur) * 30)}`,
    ),
  );
const duration = () => app.eval(() => Math.round(window.App.project.comp.duration * 30));
const selected = () => app.eval(() => window.App.getSelectedLayers().map(({ name }) => name));
const seek = (frame: number) => app.eval((t) => window.App.Engine.seek(t), frame / 30);
/**
 * The label must match exactly, so "counter.mp4" doesn't also find the bar of its frozen frame,
 * whose name only begins that way.
 */
const bar = (name: string) => `.tl-bar:has(> .tl-bar-label:text-is("${name}"))`;
const button = (name: string) => app.page.getByRole("button", { name, exact: true });

/** Returns the frames of one property's keyframes. Selected keyframes are in brackets. */
const keys = (name: string, prop = "rotation") =>
  app.eval(
    ([name, prop]) => {
      const { App } = window;
      const layer = App.project.layers.find((one) => one.name === name)!;
      const frame = ({ id, t }: { id: string; t: number }) =>
        App.state.selectedKeys.includes(id) ? `[${Math.round(t * 30)}]` : `${Math.round(t * 30)}`;
      // A property without keyframes gives an empty string.
      return (layer.keys[prop!] ?? []).map(frame).join(" ");
    },
    [name, prop],
  );

/** Returns the mouse position of a frame in a property's timeline row. */
async function onTrack(name: string, prop: string, frame: number) {
  // The driver doesn't scroll to a bare point, so the layer must be expanded and its row in view.
  // The frame needs no keyframe; many tests press an empty place on purpose.
  const row = `.tl-row.prop[data-layer="${await idOf(name)}"][data-prop="${prop}"]`;
  const box = (await app.page.locator(row).boundingBox())!;
  const x = await app.eval((t) => window.App.Timeline!.timeToClientX(t), frame / 30);
  return { x, y: box.y + box.height / 2 };
}
const idOf = (name: string) =>
  app.eval((name) => window.App.project.layers.find((layer) => layer.name === name)!.id, name);

beforeAll(async () => {
  app = await Driver.open({ width: 1600, height: 1000 });
});
afterAll(() => app.close());

beforeEach(async () => {
  await app.eval(() => {
    window.App.UI.closeMenus();
    window.App.Project.newProject();
  });
});

/** Adds two texts of four seconds, both expanded, with rotation keyframes at frames 0, 30 and 60. */
async function keyedTexts(): Promise<void> {
  await app.eval(() => {
    const { App } = window;
    App.edit("Bắt đầu", () => {
      for (const name of ["Dưới", "Trên"]) {
        const layer = App.Project.addLayer("text", { name, start: 0, dur: 4 });
        layer.expanded = true;
      }
    });
  });
  // With both layers selected, each Alt+R sets a rotation keyframe on both at the playhead, so the
  // seek has to come first.
  await app.keys("Control+a");
  for (const frame of [0, 30, 60]) {
    await seek(frame);
    await app.keys("Alt+r");
  }
}

test("a film is frozen, slowed down and reversed; its row and the duration follow", async () => {
  await app.drop(".viewer-stage", media("counter.mp4"));
  await app.page.locator(bar("counter.mp4")).click();
  const length = await duration();
  await seek(30);
  await app.keys("Shift+f");
  const still = "counter.mp4 (dừng hình)";
  // The still takes 150 frames from frame 30 on, and the rest of the film moves back by as much:
  // it starts at 180 and ends at the old length plus 150.
  expect(await clips()).toEqual(["counter.mp4 0-30", `${still} 30-180`, `counter.mp4 180-${length + 150}`]);
  expect(await duration()).toBe(length + 150);

  await app.page.locator(bar("counter.mp4")).first().click();
  await app.keys("Control+r");
  await button("2x").last().click();
  await button("Áp dụng").click();
  // The buttons were clicked without the driver's own click, so its check has to be called here.
  await app.check();
  // At double speed the first 30 frames take 15, and all that follows moves 15 frames forward: 180
  // becomes 165.
  expect(await clips()).toEqual(["counter.mp4 0-15", `${still} 15-165`, `counter.mp4 165-${length + 135}`]);
  await app.menu("Lớp", "Phát ngược clip video (đảo chiều thời gian)");
  const offset = await app.eval(() => window.App.project.layers[0]!.srcOffset);
  // The first clip shows the first 30 frames of the film. Counted from the film's end they are the
  // last 30, so a film of 90 frames would give an offset of 60.
  expect(Math.round(offset * 30)).toBe(length - 30);
  expect(await duration()).toBe(length + 135);
  await app.keys("Control+z", "Control+z", "Control+z");
  expect([await clips(), await duration()]).toEqual([[`counter.mp4 0-${length}`], length]);
});

test("the later clips of a row follow a dragged edge and a delete, and close a gap", async () => {
  await app.eval(() => {
    const { App } = window;
    App.edit("Bắt đầu", () => {
      for (const [i, start] of [0, 2, 5].entries()) {
        // The clips share one row and lie at frames 0-60, 60-120 and 150-210, which leaves a gap
        // of 30 frames before the last.
        App.Project.addLayer("text", { name: `Cảnh ${i}`, start, dur: 2, row: "R1", aboveRow: "R1" });
      }
    });
  });
  await app.keys("Shift+n");
  const second = (await app.page.locator(bar("Cảnh 0")).boundingBox())!;
  // Two pixels inside the right end, where a press takes hold of the edge.
  const edge = { x: second.x + second.width - 2, y: second.y + second.height / 2 };
  const perFrame = await app.eval(() => window.App.Timeline!.getPps() / 30);
  await app.drag(edge, { dx: 30 * perFrame, dy: 0 });
  expect(await clips()).toEqual(["Cảnh 0 0-90", "Cảnh 1 90-150", "Cảnh 2 180-240"]);
  await app.keys("Control+z");
  // The first clip starts at time 0, so its left side serves as the origin. Second 4.5 is frame
  // 135, in the middle of the gap that the undo restored.
  await app.click({ x: second.x + 4.5 * 30 * perFrame, y: edge.y }, { button: "right" });
  await app.page.getByText("Lấp đầy khoảng trống này").click();
  // A menu entry clicked directly is not followed by the driver's check, so the result is polled.
  await expect.poll(clips).toEqual(["Cảnh 0 0-60", "Cảnh 1 60-120", "Cảnh 2 120-180"]);
  await app.click(bar("Cảnh 1"));
  await app.keys("Delete");
  expect([await clips(), await duration()]).toEqual([["Cảnh 0 0-60", "Cảnh 2 60-120"], 120]);
  await app.keys("Shift+n", "Shift+n");
});

test("Enter renames the clip; shy rows disappear from the list only", async () => {
  await keyedTexts();
  await app.click(bar("Trên"));
  // The first Enter opens the name for editing, the second one accepts it.
  await app.keys("Enter");
  await app.type("Tựa đề");
  await app.keys("Enter");
  expect(await selected()).toEqual(["Tựa đề"]);
  await app.menu("Lớp", "Shy: giấu / hiện hàng của clip đang chọn");
  await app.click('[data-tlcmd="timeline.shyHide"]');
  expect(await app.page.locator(".tl-row.layer").count()).toBe(1);
  expect(await app.page.locator('[data-tlcmd="timeline.shyHide"].on').count()).toBe(1);
  // This brings the hidden row back and also switches the hide button off.
  await app.click(".tl-shy-master");
  expect(await app.page.locator(".tl-row.layer").count()).toBe(2);
  expect(await app.page.locator('[data-tlcmd="timeline.shyHide"].on').count()).toBe(0);
});

test("keyframes are picked with a rectangle, copied, pasted on the other clip and deleted", async () => {
  await keyedTexts();
  // The rectangle spans frames 15 to 75, so it takes 30 and 60 but not 0. The opacity row has no
  // keyframes to add.
  await app.drag(await onTrack("Trên", "rotation", 75), await onTrack("Trên", "opacity", 15));
  expect([await keys("Trên"), await keys("Dưới"), await selected()]).toEqual([
    "0 [30] [60]",
    "0 30 60",
    ["Trên"],
  ]);
  await app.keys("Control+c");
  await app.click(bar("Dưới"));
  await seek(90);
  await app.keys("Control+v");
  // The earliest copied keyframe lands on the playhead and the distance is kept: 30 and 60 become
  // 90 and 120. Only the pasted ones are selected, so Delete leaves the others.
  expect(await keys("Dưới")).toBe("0 30 60 [90] [120]");
  await app.keys("Delete");
  expect(await keys("Dưới")).toBe("0 30 60");

  await app.page.keyboard.down("Shift");
  await app.drag(await onTrack("Trên", "rotation", 45), await onTrack("Dưới", "rotation", 15));
  await app.page.keyboard.up("Shift");
  expect([await keys("Trên"), await keys("Dưới")]).toEqual(["0 [30] 60", "0 [30] 60"]);
  await app.click(await onTrack("Trên", "rotation", 45));
  expect(await keys("Trên")).toBe("0 30 60");
});

test("a rectangle that begins beside a clip takes keyframes as soon as it touches some", async () => {
  await keyedTexts();
  await app.click(await onTrack("Trên", "rotation", 100));
  const row = (await app.page.locator(".tl-row.layer").first().boundingBox())!;
  const end = await onTrack("Trên", "rotation", 45);
  // Frame 140 lies beyond the clip's end at 120, so the press doesn't take hold of the clip. The
  // way back to frame 45 passes only the keyframe at 60.
  await app.drag({ x: (await onTrack("Trên", "rotation", 140)).x, y: row.y + 5 }, end);
  expect([await keys("Trên"), await selected()]).toEqual(["0 30 [60]", ["Trên"]]);
});

test("select all means keyframes after a press on their rows; menus belong to what was hit", async () => {
  await keyedTexts();
  await app.click(await onTrack("Trên", "rotation", 100));
  await app.keys("Control+a");
  expect([await keys("Trên"), await keys("Dưới")]).toEqual(["[0] [30] [60]", "[0] [30] [60]"]);
  // Frame 100 is an empty place in the row, while the right click at frame 60 below hits a
  // keyframe. Each opens a menu with different entries.
  await app.click(await onTrack("Trên", "rotation", 100), { button: "right" });
  await app.page.getByText("Bỏ chọn keyframe").click();
  await expect.poll(() => keys("Trên")).toBe("0 30 60");
  await app.click(await onTrack("Trên", "rotation", 60), { button: "right" });
  await app.page.getByText("Giữ nguyên (Hold)").click();
  await expect.poll(() => app.page.locator(".kf.ip-hold.sel").count()).toBe(1);
  await app.click(bar("Dưới"));
  await app.keys("Control+a");
  expect([await selected(), await keys("Trên")]).toEqual([["Trên", "Dưới"], "0 30 60"]);
});

test("Delete removes what was chosen last: the keyframe, a new layer, or the one pressed in picture or timeline", async () => {
  await keyedTexts();
  // Both texts start at the same position. The lower one is moved away, so that a click in the
  // picture can hit it alone.
  await app.eval(() => Object.assign(window.App.project.layers[1]!, { pos: [400, 200] }));
  await app.click(await onTrack("Trên", "rotation", 30));
  await app.keys("Delete");
  expect(await keys("Trên")).toBe("0 60");
  await app.click(await onTrack("Trên", "rotation", 60));
  // The copy is newer than the selected keyframe, so Delete takes the copy and the keyframe at 60
  // stays.
  await app.keys("Control+d", "Delete");
  expect([await clips(), await keys("Trên")]).toEqual([["Trên 0-120", "Dưới 0-120"], "0 60"]);
  await app.click(await onTrack("Trên", "rotation", 60));
  const text = await app.eval(() => {
    const { Viewer } = window.App;
    const { left, top } = Viewer.overlay!.getBoundingClientRect();
    const { x, y } = Viewer.compToScreen(400, 200);
    return { x: left + x, y: top + y };
  });
  await app.click(text);
  await app.keys("Delete");
  expect(await clips()).toEqual(["Trên 0-120"]);
  await app.click(await onTrack("Trên", "rotation", 60));
  await app.click(bar("Trên"));
  await app.keys("Delete");
  expect(await clips()).toEqual([]);
});

test("with automatic keyframes a dragged layer is animated; J and K visit the keyframes", async () => {
  await keyedTexts();
  await app.click(bar("Trên"));
  await app.keys("Control+Shift+y");
  await seek(45);
  await app.drag(".viewer-stage", { dx: 60, dy: 0 });
  await app.keys("Control+Shift+y");
  expect(await keys("Trên", "pos")).toBe("45");
  const frame = () => app.eval(() => Math.round(window.App.state.time * 30));
  await app.keys("j");
  expect(await frame()).toBe(30);
  // The drag left a position keyframe at 45, which counts as a stop too: the first K goes from 30
  // to 45, the second to 60.
  await app.keys("k", "k");
  expect(await frame()).toBe(60);
});

test("clips are gathered into a composition, which is opened and left again", async () => {
  await keyedTexts();
  await app.keys("Control+Shift+c");
  // Typing goes to whatever has the focus, so the name may only be typed once the input field has
  // it.
  await expect.poll(() => app.eval(() => document.activeElement?.tagName)).toBe("INPUT");
  await app.type("Cảnh 1");
  await app.keys("Enter");
  expect(await clips()).toEqual(["Cảnh 1 0-120"]);
  await app.doubleClick(bar("Cảnh 1"));
  expect(await clips()).toEqual(["Trên 0-120", "Dưới 0-120"]);
  expect((await app.text(".viewer .crumbs")).replace(/\s+/g, " ")).toBe("Bố cục 1 › Cảnh 1");
  await app.click(".viewer .crumb");
  expect([await clips(), await selected()]).toEqual([["Cảnh 1 0-120"], []]);
});

test("the duration follows a dragged clip within the same step", async () => {
  await keyedTexts();
  expect(await duration()).toBe(120);
  const perFrame = await app.eval(() => window.App.Timeline!.getPps() / 30);
  await app.page.keyboard.down("Alt");
  await app.drag(bar("Trên"), { dx: 60 * perFrame, dy: 0 });
  await app.page.keyboard.up("Alt");
  // The keyframes travel with their clip. It now covers frames 60 to 180, which also sets the
  // duration of six seconds shown in the project panel.
  expect([await duration(), await keys("Trên")]).toEqual([180, "60 90 120"]);
  await expect.poll(() => app.text(".pj-comp")).toContain("0:06");
  // A single undo must restore both the clip and the duration, which proves that they changed in
  // one step.
  await app.keys("Control+z");
  expect([await duration(), await keys("Trên")]).toEqual([120, "0 30 60"]);
});
