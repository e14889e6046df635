/*
 * Drives the tablet mode with raw touch and pen events, sent through the browser's debugging
 * protocol so that the timing and number of fingers can be controlled. Before each test the page
 * is loaded anew with touch switched on and gets one drawing layer and the brush. Helpers such as
 * `fingers`, `tap` and `stroke` send whole gestures, then the tests compare the undo steps, the
 * view or the project. Many cases put a resting hand, a pen and a second finger in conflict, so
 * pauses and the order of events are part of what is tested. The window size outlives a reload, so
 * tests that change it set it back.
 */
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { Driver } from "./driver";
import { untilNoDoublePress } from "./in-page";

interface Place {
  x: number;
  y: number;
}

const PEN = { pointerType: "pen", button: "left", buttons: 1, clickCount: 1, force: 0.5 } as const;

let app: Driver;

/**
 * Counts time in the test's own process. It paces events that are sent without waiting for the
 * page, whereas `waitInPage` gives the page itself time to finish.
 */
const wait = (ms: number) => new Promise((done) => setTimeout(done, ms));
/**
 * Waits inside the page. A busy page also ends the waiting later, so everything that the program does within this
 * time is done.
 */
const waitInPage = (ms: number) =>
  app.eval((time) => new Promise<void>((done) => setTimeout(done, time)), ms);
/**
 * The position in the list serves as the finger's identity. The same finger must therefore keep
 * its index through a gesture. An event without places, as for an end or a cancel, takes all
 * fingers off the screen.
 */
const send = (type: "touchStart" | "touchMove" | "touchEnd" | "touchCancel", ...places: Place[]) =>
  app.cdp.send("Input.dispatchTouchEvent", { type, touchPoints: places.map((at, id) => ({ ...at, id })) });
/**
 * Just `x` and `y` are taken, so a bounding box can be passed too and its size does not slip into
 * the event that is sent.
 */
const movedBy = ({ x, y }: Place, dx: number, dy = 0) => ({ x: x + dx, y: y + dy });
/**
 * Waits until the page has handled the movements of a touch, which browsers deliver with the next frame, and the click
 * that they send after it.
 */
const settled = () =>
  app.eval(
    () =>
      new Promise<void>((done) =>
        requestAnimationFrame(() => requestAnimationFrame(() => setTimeout(done, 30))),
      ),
  );
const release = async () => {
  await send("touchEnd");
  await settled();
};

/** Moves several fingers at once. The first finger touches the screen `before` milliseconds earlier. */
async function fingers(from: Place[], to: Place[], before = 0): Promise<void> {
  await app.eval(untilNoDoublePress, from[0]!);
  // The events are sent without waiting for the page, because real fingers don't wait either.
  const sent: Promise<unknown>[] = [];
  // The first finger touches alone. The next start lists both fingers, and as index 0 is already
  // down, it adds just the second one.
  if (before) {
    sent.push(send("touchStart", from[0]!));
    await wait(before);
  }
  sent.push(send("touchStart", ...from));
  // Spreads the way over six moves about a frame apart. For a way of 60 pixels these are 10, 20
  // and so on up to 60, so the last move reaches `to` exactly.
  for (let i = 1; i <= 6; i++) {
    const between = from.map((at, n) =>
      movedBy(at, ((to[n]!.x - at.x) * i) / 6, ((to[n]!.y - at.y) * i) / 6),
    );
    sent.push(send("touchMove", ...between));
    await wait(16);
  }
  // Waiting for all events at the end makes the test fail if the browser refused one of them.
  await Promise.all([...sent, send("touchEnd")]);
  await settled();
}

async function tap(...places: Place[]): Promise<void> {
  await app.eval(untilNoDoublePress, places[0]!);
  // Start and end are sent together, so the touch stays far too short to count as holding.
  await Promise.all([send("touchStart", ...places), send("touchEnd")]);
  await settled();
}

/**
 * The protocol has no pen events of its own. A mouse event with the pen as its pointer type
 * reaches the page as a pen.
 */
const pen = (type: "mousePressed" | "mouseMoved" | "mouseReleased", place: Place) =>
  app.cdp.send("Input.dispatchMouseEvent", { type, ...place, ...PEN });

/**
 * Draws 60 pixels to the right. It does not wait for the page to settle afterwards, so strokes can
 * follow each other quickly.
 */
async function stroke(from: Place): Promise<void> {
  await pen("mousePressed", from);
  for (const dx of [20, 40, 60]) await pen("mouseMoved", movedBy(from, dx));
  await pen("mouseReleased", movedBy(from, 60));
}

async function middle(selector: string): Promise<Place> {
  const target = app.page.locator(selector).first();
  // Scrolling comes first because it moves the element, and a place measured before it would be
  // out of date.
  await target.scrollIntoViewIfNeeded();
  const { x, y, width, height } = (await target.boundingBox())!;
  return { x: x + width / 2, y: y + height / 2 };
}

const press = async (selector: string) => tap(await middle(selector));
const view = () =>
  app.eval(() => {
    const { zoom, rot, panX } = window.App.Viewer;
    return { zoom, rot, panX };
  });

beforeAll(async () => {
  app = await Driver.open({ width: 1180, height: 820, roundTrip: false });
});
// The question mark matters when opening failed: `app` is then still unset, and the first error
// should remain the one that is reported.
afterAll(() => app?.close());

/** Opens a new project with a drawing on a tablet. */
beforeEach(async () => {
  // Touch is switched on before the page loads, so the program finds a touch screen when it
  // starts.
  await app.cdp.send("Emulation.setTouchEmulationEnabled", { enabled: true, maxTouchPoints: 5 });
  // What an earlier test has stored under this key must be gone before the load, or the page would
  // start with it.
  await app.eval(() => localStorage.removeItem("svl.ipad.v1"));
  await app.load();
  await app.eval(() => {
    const { App } = window;
    // This edit is the "Thêm" that stands first in the lists of steps below.
    App.edit("Thêm", () => App.Project.addLayer("drawing", { name: "Vẽ" }));
    App.setTool("brush");
  });
  // The timeline adapts its zoom to the new layer with the next frame.
  await settled();
});

test("a machine with a mouse is left as it is, and so is everything after the mode", async () => {
  // Gathers what the mode could leave behind: elements and classes on the page, hooks and rotation
  // of the viewer, the length of the history and the brush settings.
  const traces = () =>
    app.eval(() => {
      const { Viewer, History, Brush, Touch } = window.App;
      const marks = document.querySelectorAll(
        "[class*='svl-'], .ipad-drawer, .ipad-drawer-host, .ipad-hide, .ipad-tl-collapsed",
      );
      const { usePressure, pressureOpacity, useTilt, _sizeByPressure } = Brush;
      const brush = [usePressure, pressureOpacity, useTilt, _sizeByPressure];
      return [Touch!.on, marks.length, Viewer.inputHook, Viewer.mods, Viewer.rot, History.limit, brush];
    });
  // Turns off the touch screen that was set up before the test and loads again, so that the
  // program starts as on a machine with a mouse.
  await app.cdp.send("Emulation.setTouchEmulationEnabled", { enabled: false });
  await app.load();
  const before = await traces();
  expect(before.slice(0, 6)).toEqual([false, 0, null, null, 0, 120]);
  await app.menu("Xem", "Chế độ iPad (cảm ứng, Apple Pencil)");
  // The shorter history proves that the mode is really on. Otherwise the comparison at the end
  // would show nothing.
  expect((await traces()).slice(5, 6)).toEqual([80]);
  await app.eval(() => {
    const { Touch, Viewer } = window.App;
    // Leaves a locked key and a changed view in place, so that switching the mode off has
    // something to clear away.
    Touch!.setMod("shift", 2);
    Viewer.setViewAt(1, 30, 0, 0, 100, 100);
  });
  await app.menu("Xem", "Chế độ iPad (cảm ứng, Apple Pencil)");
  expect(await traces()).toEqual(before);
});

test("a pinch that began with the slow magic wand leaves nothing, and what was undone can be redone", async () => {
  const at = await app.at(960, 540);
  await fingers([at], [movedBy(at, 80)]);
  await app.keys("Control+Z");
  await app.eval(() => window.App.setTool("selwand"));
  // The first finger is down for 130 ms before the second, long enough for its press to reach the
  // magic wand before the pinch begins.
  await fingers([at, movedBy(at, 100)], [movedBy(at, -50), movedBy(at, 150, 6)], 130);
  // The program handles keys only after the magic wand has finished.
  await app.keys("Control+Y");
  // The stroke comes back just if the pinch has left the history alone, with no step of its own in
  // the way.
  await expect.poll(() => app.steps()).toEqual(["Thêm", "Nét cọ"]);
});

test("fingers draw until a pen comes, pinch without leaving a mark, and undo by tapping", async () => {
  const at = await app.at(960, 540);
  await fingers([at], [movedBy(at, 80)]);
  expect(await app.steps()).toEqual(["Thêm", "Nét cọ"]);
  // When the undo history is full, a stroke that turns into a pinch must not push out an older step.
  await app.eval(() => void (window.App.History.limit = 2));
  const { zoom } = await view();
  await fingers([at, movedBy(at, 100)], [movedBy(at, -50), movedBy(at, 150, 6)], 130);
  expect(await app.steps()).toEqual(["Thêm", "Nét cọ"]);
  // The fingers go from 100 to about 200 pixels apart, so the zoom doubles. The 6 pixels of height
  // tilt them by less than 2 degrees, which must not turn the picture.
  expect(await view()).toMatchObject({ zoom: expect.closeTo(2 * zoom, 1), rot: 0 });
  // The second finger goes from the right of the first to below it at the same final distance,
  // which is a quarter turn.
  await fingers([at, movedBy(at, 100)], [at, movedBy(at, 0, 100)]);
  expect((await view()).rot).toBeCloseTo(90);

  // A tap with two fingers undoes, and the one with three fingers further down does the step
  // again.
  await tap(at, movedBy(at, 90));
  expect(await app.steps()).toEqual(["Thêm"]);
  // The first finger presses a moment before the second one, so its press has already created a drawing.
  const select = (ids: string[]) => app.eval((chosen) => window.App.setSelection(chosen), ids);
  // The selection is emptied so that the press has no drawing to use, and put back afterwards.
  const selection = await app.eval(() => window.App.state.selection);
  await select([]);
  await fingers([at, movedBy(at, 100)], [movedBy(at, -50), movedBy(at, 150, 6)], 130);
  await select(selection);
  expect(await app.steps()).toEqual(["Thêm"]);
  await tap(at, movedBy(at, 90), movedBy(at, 40, 60));
  expect(await app.steps()).toEqual(["Thêm", "Nét cọ"]);

  await app.eval(() => void (window.App.History.limit = 80));
  // Takes back the zoom and the turn from the pinches, so that the next distances can be measured
  // on an unturned picture.
  await app.eval(() => window.App.Viewer.fit());
  const { panX } = await view();
  const tip = await app.at(600, 700);
  await pen("mousePressed", tip);
  await pen("mouseMoved", movedBy(tip, 90));
  // The user's hand touches the screen beside the pen.
  await fingers([at], [movedBy(at, 80)]);
  // While the pen is down, a finger beside it counts as the hand. It neither moves the picture nor
  // draws.
  expect((await view()).panX).toBe(panX);
  await pen("mouseReleased", movedBy(tip, 90));
  // Lets some time pass after the pen has left, so that the next finger is no longer taken for the
  // resting hand.
  await waitInPage(360);
  await fingers([at], [movedBy(at, 80)]);
  // Since a pen has been used, one finger moves the picture instead of drawing. The list of steps
  // below gains just the pen's stroke.
  expect((await view()).panX).toBeCloseTo(panX + 80);
  expect(await app.steps()).toEqual(["Thêm", "Nét cọ", "Nét cọ"]);
  // The finger stays down without moving until the menu opens. `release` follows afterwards
  // because lifting it earlier would make this a tap.
  await send("touchStart", at);
  await app.page.waitForSelector(".menu-popup");
  await release();
  expect(await app.text(".menu-popup")).toContain("Lớp đang chọn");
  await app.keys("Escape");
});

test("what the system interrupts ends where it was as one step; what a hand has drawn goes", async () => {
  const at = await app.at(700, 500);
  const interrupted = async (from: Place) => {
    await send("touchStart", from);
    for (const dx of [20, 40, 60]) await send("touchMove", movedBy(from, dx));
    // No end follows a cancel: the system has taken the finger away, and the program must finish
    // the gesture by itself.
    await send("touchCancel");
    await settled();
  };
  await interrupted(at);
  const drawn = ["Thêm", "Nét cọ"];
  expect(await app.steps()).toEqual(drawn);
  // The stroke started at this point of the picture, so the paint there shows that the cancelled
  // stroke was kept and not just listed.
  expect(await app.colours([700, 500])).not.toEqual(["#000000"]);
  const clip = await middle(".tl-bar");
  await interrupted(clip);
  expect(await app.steps()).toEqual([...drawn, "Dời clip"]);

  // The user's hand already rests on the screen when the first pen stroke begins. Some systems cancel the touch of
  // the hand themselves.
  for (const isCancelled of [false, true]) {
    // Each round needs a fresh history, and the setup before the tests does not run between
    // rounds, so the page and layer are made here again.
    await app.load();
    await app.eval(() => {
      const { App } = window;
      App.edit("Thêm", () => App.Project.addLayer("drawing"));
      App.setTool("brush");
    });
    await send("touchStart", at);
    await waitInPage(400);
    // The cancel is sent but not awaited, so that the pen follows at once. Without it the value is
    // `false`, and the finger is released normally after the stroke.
    const gone = isCancelled && send("touchCancel");
    await stroke(movedBy(at, 0, 60));
    await (gone || release());
    // One stroke is expected although the hand had also been on the picture with the brush active.
    // That one belongs to the pen.
    expect(await app.steps()).toEqual(drawn);
  }
});

test("neither wheel nor keys move the picture under a pen that draws", async () => {
  const at = await app.at(700, 500);
  const before = await view();
  await pen("mousePressed", at);
  await pen("mouseMoved", movedBy(at, 40));
  // The wheel is tried both with and without Ctrl, because the two are different commands for the
  // view.
  for (const ctrlKey of [true, false])
    await app.eval((held) => {
      const wheel = { deltaX: 30, deltaY: 90, ctrlKey: held, cancelable: true };
      window.App.Viewer.overlay!.dispatchEvent(new WheelEvent("wheel", wheel));
    }, ctrlKey);
  await app.keys("=", "Alt+1");
  expect(await view()).toEqual(before);
  await pen("mouseReleased", movedBy(at, 40));
  // The same key works again once the pen is up, so it was held back by the stroke and not ignored
  // altogether.
  await app.keys("=");
  expect((await view()).zoom).toBeCloseTo(before.zoom * 1.25);
});

test("on an upright tablet the fitted picture lies beside the keys and the buttons of the drawers", async () => {
  const place = async () => {
    // The upper corners of the picture, which is 1920 wide, give its left and right edges on the
    // screen.
    const [{ x: left }, { x: right }] = [await app.at(0, 0), await app.at(1920, 0)];
    return { left, right };
  };
  const box = async (panel: string) => (await app.page.locator(panel).boundingBox())!;
  await app.page.setViewportSize({ width: 820, height: 1180 });
  // The keys are measured while they are visible. Their old place is still needed for comparison
  // after they have been hidden.
  const keys = await box(".svl-mods");
  // The fitting follows the new size of the window with a delay, so the left edge is polled.
  await expect.poll(async () => (await place()).left).toBeGreaterThan(keys.x + keys.width);
  expect((await place()).right).toBeLessThan((await box(".svl-rail")).x);
  // Hiding the on-screen keys gives their space to the picture.
  await press(".svl-mod-hide");
  expect((await place()).left).toBeLessThan(keys.x + keys.width);
  // The setup of the next test does not restore the size.
  await app.page.setViewportSize({ width: 1180, height: 820 });
});

test("a key on the screen counts for the next press, for all of them when locked, and never for its own controls", async () => {
  await app.eval(() => {
    const seen: string[] = [];
    Object.assign(window, { seen });
    // Ctrl on the screen must set both `ctrlKey` and `metaKey`. If one of them is absent, the note
    // lacks "ctrl" and the test fails.
    const note = ({ type, shiftKey, ctrlKey, metaKey }: PointerEvent) =>
      void seen.push([type, shiftKey && "shift", ctrlKey && metaKey && "ctrl"].filter(Boolean).join(" "));
    for (const type of ["pointerdown", "pointerup"] as const) window.addEventListener(type, note);
  });
  // `splice(0)` returns the notes and empties the list, so each call reports just what came since
  // the last one.
  const seen = () => app.eval(() => (window as unknown as { seen: string[] }).seen.splice(0));
  const mods = () => app.eval(() => ({ ...window.App.Touch!.mods }));
  await press("[data-mod=shift]");
  const ctrl = await middle("[data-mod=ctrl]");
  // Two quick taps on the on-screen Ctrl key lock this key. The taps are sent without a pause, because two slow taps
  // would not lock the key.
  for (let i = 0; i < 2; i++) await Promise.all([send("touchStart", ctrl), send("touchEnd")]);
  // One press on Shift and two on Ctrl give three pairs without any modifier, although Shift was
  // already waiting: the keys do not apply to themselves.
  expect(await seen()).toEqual(Array(3).fill(["pointerdown", "pointerup"]).flat());
  // 1 stands for a key that waits for the next press and 2 for a locked one.
  expect(await mods()).toEqual({ shift: 1, ctrl: 2, alt: 0 });
  await press(".tl-toolbar .spacer");
  expect(await seen()).toEqual(["pointerdown shift ctrl", "pointerup shift ctrl"]);
  // Shift is used up by this press and Ctrl stays. The state is polled because Shift may be
  // cleared a little after the release.
  await expect.poll(mods).toEqual({ shift: 0, ctrl: 2, alt: 0 });
  await press("[data-mod=ctrl]");
  expect(await mods()).toEqual({ shift: 0, ctrl: 0, alt: 0 });
});

test("two fingers zoom and scroll the timeline; the clip that the first one dragged stays there", async () => {
  const state = () =>
    app.eval(() => ({
      start: window.App.project.layers[0]!.start,
      pixelsPerSecond: window.App.Timeline!.getPps(),
      scroll: document.querySelector(".tl-scroll")!.scrollLeft,
    }));
  const box = (await app.page.locator(".tl-bar").boundingBox())!;
  const at = { x: box.x + 60, y: box.y + box.height / 2 };
  await send("touchStart", at);
  // The finger is not lifted after these moves. The pinch below starts with it still on the clip.
  for (const dx of [10, 20, 30]) await send("touchMove", movedBy(at, dx));
  await settled();
  const { start, pixelsPerSecond } = await state();
  expect(start).toBeGreaterThan(0);
  const held = movedBy(at, 30);
  // The horizontal distance grows from 150 to 310 pixels, and the zoom follows that ratio, about
  // 2.07. The height of 80 stays the same. The first finger is already down, so the start adds
  // just the second.
  await fingers([held, movedBy(held, 150, 80)], [movedBy(held, -60), movedBy(held, 250, 80)]);
  const zoomed = await state();
  // The clip keeps the place it had when the second finger came, and its drag is recorded as one
  // step.
  expect([zoomed.start, await app.steps()]).toEqual([start, ["Thêm", "Dời clip"]]);
  expect(zoomed.pixelsPerSecond / pixelsPerSecond).toBeCloseTo(310 / 150, 0);
  // Both fingers go 60 pixels to the left with their distance unchanged, so the timeline scrolls
  // by 60 and keeps its zoom.
  await fingers([held, movedBy(held, 100, 80)], [movedBy(held, -60), movedBy(held, 40, 80)]);
  const scrolled = await state();
  expect([scrolled.pixelsPerSecond, scrolled.start]).toEqual([zoomed.pixelsPerSecond, start]);
  expect(scrolled.scroll - zoomed.scroll).toBeCloseTo(60, -1);
});

test("one finger scrolls the timeline beside the clips, and selects nothing on its way", async () => {
  await app.eval(() => {
    const { App } = window;
    App.edit("Nhiều", () => {
      // Twenty more layers make the list longer than its panel, without which there would be
      // nothing to scroll.
      for (let i = 0; i < 20; i++) App.Project.addLayer("solid", { duration: 4 });
    });
  });
  const state = () =>
    app.eval(() => [document.querySelector(".tl-scroll")!.scrollTop, window.App.state.selection.join()]);
  const name = await middle(".tl-row:nth-child(8) .tl-name");
  const [top, selected] = (await state()) as [number, string];
  await fingers([name], [movedBy(name, 0, -60)]);
  // A precision of -1 allows a difference of less than 5 pixels, since a little of the way may be
  // lost before the scrolling begins.
  expect(await state()).toEqual([expect.closeTo(top + 60, -1), selected]);
  // Measured after the first scroll, because the rows have moved since then.
  const clip = (await app.page.locator(".tl-row:nth-child(8) .tl-bar").boundingBox())!;
  const empty = { x: clip.x + clip.width + 30, y: clip.y + 8 };
  await fingers([empty], [movedBy(empty, 0, -60)]);
  expect(await state()).toEqual([expect.closeTo(top + 120, -1), selected]);
  // Another row has come to lie under this place by now. That does not matter, as the tap just has
  // to change the selection, unlike the swipes before.
  await tap(name);
  expect((await state())[1]).not.toBe(selected);
});

test("panels are drawers beside picture and timeline, and the bar stays where it was put", async () => {
  const shown = () => app.page.locator(".ipad-drawer.open .dock-tab.active").allTextContents();
  await press(".svl-rail-btn:has-text('Thuộc tính')");
  expect(await shown()).toEqual([expect.stringContaining("Thuộc tính")]);
  await press(".svl-rail-btn:has-text('Dự án')");
  // The second panel takes the place of the first. Two open drawers would give two entries here.
  expect(await shown()).toEqual([expect.stringContaining("Dự án")]);
  await waitInPage(300);
  await tap(await app.at(100, 1000));
  expect(await shown()).toEqual([]);
  // The program opens a panel by itself when the user needs it: here the one with the field for the new text.
  await app.eval(() => window.App.setTool("text"));
  await tap(await app.at(300, 800));
  await app.page.waitForFunction(() => document.activeElement?.tagName === "TEXTAREA");
  expect(await shown()).toEqual([expect.stringContaining("Thuộc tính")]);
  await app.type("Chào");
  expect(await app.eval(() => window.App.project.layers[0]!.data)).toMatchObject({ text: "Chào" });
  await tap(await app.at(100, 1000));

  await app.eval(() => window.App.UI.movePanel("project", "viewer", "left"));
  // Moving the panel beside the viewer turns it from a drawer into a docked panel that stays
  // visible.
  await expect.poll(() => app.page.locator(".dock:not(.ipad-drawer)").count()).toBe(2);

  // Closing the button column uncovers the zoom slider of the timeline. The same touch must not move the slider.
  const pixelsPerSecond = () => app.eval(() => window.App.Timeline!.getPps());
  const before = await pixelsPerSecond();
  await press(".svl-rail-btn:last-child");
  expect([await app.page.locator(".svl-rail-btn").count(), await pixelsPerSecond()]).toEqual([1, before]);

  const place = async () => (await app.page.locator(".svl-touchbar").boundingBox())!;
  // The gap between the lower edge of the bar and the upper edge of the picture. It is negative
  // when the bar covers part of the picture.
  const free = async () => (await app.at(0, 0)).y - (await place()).y - (await place()).height;
  // The picture is fitted into the space below the bar until the user moves the bar.
  expect(await free()).toBeGreaterThan(0);
  const { zoom } = await view();
  const grip = await middle(".svl-touchbar .svl-grip");
  await fingers([grip], [movedBy(grip, -100, 120)]);
  // Once the bar has been moved, its space goes to the picture. The picture grows and reaches
  // under the bar.
  expect([(await view()).zoom > zoom, (await free()) < 0]).toEqual([true, true]);
  const { x, y } = await place();
  // The finger ended 120 pixels below its start. The upper edge of the bar must be less than 40
  // pixels above that point, so the bar has followed the finger.
  expect(grip.y + 120 - y).toBeLessThan(40);
  // This load does not clear the stored settings as the setup does, so the bar has to come back at
  // the same place.
  await app.load();
  await expect.poll(place).toMatchObject({ x: expect.closeTo(x, 0), y: expect.closeTo(y, 0) });
  await press("[data-act=collapse]");
  expect((await place()).width).toBeLessThan(120);
  expect(await app.page.locator(".svl-mods").isVisible()).toBe(false);
});

test("fingers select and drag keyframes and motions, and open their menus", async () => {
  await app.eval(() => {
    const { App } = window;
    App.edit("Khóa", () => {
      const layer = App.project.layers[0]!;
      layer.expanded = true;
      for (const t of [1, 2]) App.Anim.setKey(layer, "rotation", t, t);
      for (const t of [1, 4]) {
        const key = App.Anim.setKey(layer, "opacity", t, 50);
        // Ties the key to the motion block "b1" and stores its distance from the block's start: 0
        // for the key at 1 s and 3 for the one at 4 s.
        Object.assign(key, { mb: "b1", mo: t - 1 });
      }
      layer.mblk = [{ id: "b1", name: "Vẫy", t0: 1, d1: 3 }];
    });
  });
  const state = () =>
    app.eval(() => {
      const { selectedKeys, selBlock } = window.App.state;
      const [layer] = window.App.project.layers;
      return [
        selectedKeys.length,
        selBlock?.id,
        layer!.keys.rotation!.map(({ t }) => t),
        layer!.mblk![0]!.t0,
      ];
    });
  // The first mark belongs to "rotation" at 1 s, as the results below show.
  const mark = await middle(".tl-row.prop .kf");
  await tap(mark);
  expect(await state()).toEqual([1, undefined, [1, 2], 1]);
  const pixelsPerSecond = await app.eval(() => window.App.Timeline!.getPps());
  // Half of the pixels for a second are half a second, so the key goes from 1 to 1.5 and the
  // unselected one stays at 2.
  await fingers([mark], [movedBy(mark, pixelsPerSecond / 2)]);
  expect((await state())[2]).toEqual([1.5, 2]);
  // The key has moved, so the finger has to rest half a second further right.
  await send("touchStart", movedBy(mark, pixelsPerSecond / 2));
  await app.page.waitForSelector(".menu-popup");
  await release();
  expect(await app.text(".menu-popup")).toContain("Tuyến tính");
  await app.keys("Escape");
  // A tap beside the keyframes deselects them and hides the toolbar for keyframes. This toolbar would cover the
  // motion block that is tapped next.
  await tap(movedBy(mark, -30));
  expect((await state())[0]).toBe(0);
  await app.page.waitForSelector(".svl-keybar", { state: "hidden" });

  const bar = await middle(".mblk-name");
  await tap(bar);
  expect((await state())[1]).toBe("b1");
  await fingers([bar], [movedBy(bar, pixelsPerSecond / 2)]);
  expect((await state())[3]).toBe(1.5);
});

test("a hand on the timeline keeps no stroke of its pen away, and changes nothing", async () => {
  const tip = await app.at(700, 500);
  const below = (await app.page.locator(".tl-scroll").boundingBox())!;
  // A place near the lower right corner of the timeline, away from the clip and the names.
  const restingHand = { x: below.x + below.width - 60, y: below.y + below.height - 20 };
  const layerAndSelectionCounts = () =>
    app.eval(() => [window.App.project.layers.length, window.App.state.selection.length]);
  expect(await layerAndSelectionCounts()).toEqual([1, 1]);
  // The hand rests either just before the pen comes or a full second before, so that both a fresh
  // touch and a long one are covered.
  for (const before of [50, 1000]) {
    await send("touchStart", restingHand);
    await waitInPage(before);
    await stroke(tip);
    await stroke(movedBy(tip, 0, 40));
    await release();
    await stroke(movedBy(tip, 0, 80));
    // The user's hand rests on the timeline while the pen draws. When the hand moves a little between two strokes,
    // this looks like a tap. The tap must not deselect the layer.
    await tap(restingHand);
    await stroke(movedBy(tip, 0, 120));
    expect(await layerAndSelectionCounts()).toEqual([1, 1]);
    await waitInPage(400);
  }
  // Each of the two rounds draws four strokes: two under the resting hand, one after it has left
  // and one after its tap.
  expect(await app.steps()).toEqual(["Thêm", ...Array.from({ length: 8 }, () => "Nét cọ")]);
  // The pen has been gone for a while now, so the same tap counts as a finger and deselects the
  // layer.
  await tap(restingHand);
  expect(await layerAndSelectionCounts()).toEqual([1, 0]);
});

test("a hand that has opened a menu on the timeline keeps no stroke away", async () => {
  const tip = await app.at(700, 500);
  await send("touchStart", await middle(".tl-bar"));
  await app.page.waitForSelector(".menu-popup");
  await stroke(tip);
  // The stroke closes the menu and is drawn as well. It must not be spent on the closing alone.
  expect(await app.page.locator(".menu-popup").count()).toBe(0);
  await release();
  await stroke(movedBy(tip, 0, 40));
  expect(await app.steps()).toEqual(["Thêm", "Nét cọ", "Nét cọ"]);
});

test("a hand beside a pen that drags keyframes takes none of them away", async () => {
  await app.eval(() => {
    const { App } = window;
    App.edit("Khóa", () => {
      const layer = App.project.layers[0]!;
      layer.expanded = true;
      for (const t of [1, 2]) App.Anim.setKey(layer, "rotation", t, t);
    });
    // Selects both keys directly, so that dragging the first one has to carry the second along.
    Object.assign(App.state, { selectedKeys: App.project.layers[0]!.keys.rotation!.map(({ id }) => id) });
    // Dragged keyframes snap to the playhead. Earlier tests leave it at a time that depends on the computer's speed.
    App.Engine.seek(0);
  });
  const times = () => app.eval(() => window.App.project.layers[0]!.keys.rotation!.map(({ t }) => t));
  const pixelsPerSecond = await app.eval(() => window.App.Timeline!.getPps());
  const below = (await app.page.locator(".tl-scroll").boundingBox())!;
  const hand = { x: below.x + below.width - 60, y: below.y + below.height - 20 };
  // `meanwhile` runs between the two halves of the movement, while the pen holds the keys. The
  // mark is looked up again for each drag because the one before has moved it.
  const drag = async (meanwhile = async () => {}) => {
    const from = await middle(".tl-row.prop .kf");
    await pen("mousePressed", from);
    await pen("mouseMoved", movedBy(from, pixelsPerSecond / 4));
    await meanwhile();
    await pen("mouseMoved", movedBy(from, pixelsPerSecond / 2));
    await pen("mouseReleased", movedBy(from, pixelsPerSecond / 2));
  };
  await send("touchStart", hand);
  await waitInPage(600);
  await drag();
  await release();
  expect(await times()).toEqual([1.5, 2.5]);
  await waitInPage(400);
  // The hand taps on empty timeline in the middle of the drag. If that cleared the selection, the
  // keys would not both arrive half a second later.
  await drag(() => tap(hand));
  expect(await times()).toEqual([2, 3]);
});

test("a finger that rests selects keyframes, reads tips and opens menus; one that moves at once scrolls", async () => {
  await app.eval(() => {
    const { App } = window;
    App.edit("Khóa", () => {
      const layer = App.project.layers[0]!;
      layer.expanded = true;
      for (const t of [1, 2, 3]) App.Anim.setKey(layer, "rotation", t, t);
    });
  });
  const keys = () => app.eval(() => window.App.state.selectedKeys.length);
  /** Rests a finger on the screen until the program shows that it has noticed. */
  const rest = async (at: Place, sign: string) => {
    await send("touchStart", at);
    await app.page.waitForSelector(sign);
  };
  const mark = await middle(".tl-row.prop .kf");
  // Starts beside the first key and not on it, so that the resting finger opens a selection frame
  // instead of taking hold of the key.
  const before = movedBy(mark, -20, -6);
  await rest(before, ".svl-hold-ring");
  // The frame ends 80 pixels to the right of the first key. Two selected keys mean that it reached
  // the second one and not the third.
  for (const dx of [10, 60, 100]) await send("touchMove", movedBy(before, dx, 10));
  await release();
  expect(await keys()).toBe(2);
  expect(await app.text(".svl-keybar")).toContain("2 keyframe");
  // Nothing has been copied yet, so pasting is the one command that is switched off.
  expect(await app.page.locator(".svl-kb:disabled").allInnerTexts()).toEqual(["Dán"]);
  await press(".svl-kb[data-act=copy]");
  await press(".svl-kb[data-act=del]");
  expect([await app.steps(), await keys()]).toEqual([["Thêm", "Khóa", "Xóa keyframe"], 0]);

  // The finger rests at the same place but does not move, so lifting it opens a menu with the
  // paste command instead of selecting.
  await rest(before, ".svl-hold-ring");
  await release();
  expect(await app.text(".menu-popup")).toContain("Dán keyframe");
  expect(await app.steps()).toHaveLength(3);
  await app.keys("Escape");
  // This finger moves at once, without a rest, so the same area scrolls. It goes 100 pixels, and
  // more than half of that must arrive.
  await fingers([movedBy(mark, 200)], [movedBy(mark, 100)]);
  expect(await app.eval(() => document.querySelector(".tl-scroll")!.scrollLeft)).toBeGreaterThan(50);

  await rest(await middle("[data-act=redo]"), ".svl-tip");
  expect(await app.text(".svl-tip")).toBe("Làm lại");
  await release();
  const bar = (await app.page.locator(".tl-bar").boundingBox())!;
  await rest({ x: bar.x + bar.width - 60, y: bar.y + 12 }, ".menu-popup");
  await release();
  // Lifting the finger that opened the menu must not close it again.
  expect(await app.page.locator(".menu-popup").count()).toBe(1);
  await app.keys("Escape");
  await press(".svl-tb-btn[data-act=del]");
  expect((await app.steps()).at(-1)).toBe("Xóa lớp");
  // The deleted layer was the last one, so there is nothing left to delete and the button is
  // switched off.
  expect(await app.page.locator(".svl-tb-btn[data-act=del]").isDisabled()).toBe(true);

  // Cards of the home screen react to taps like buttons, but holding one opens a menu.
  await press(".mb-back");
  await app.page.waitForSelector(".pm-card:not(.pm-new)");
  await waitInPage(500);
  await rest(await middle(".pm-card:not(.pm-new)"), ".menu-popup");
  await release();
  expect(await app.text(".menu-popup")).toContain("Đổi tên");
});

test("turning the tablet ends a stroke, a drag and a pinch where they are; a bar that appears does not", async () => {
  const size = (width: number, height: number) => app.page.setViewportSize({ width, height });
  const start = () => app.eval(() => window.App.project.layers[0]!.start);
  // Counts the pixels that are not fully transparent. Each pixel has four values in the data, of
  // which the fourth is its opacity, hence the remainder 3.
  const paintedPixelCount = () =>
    app.eval(() => {
      const { canvas } = window.App.project.layers[0]!.rt;
      const { data } = canvas!.getContext("2d")!.getImageData(0, 0, canvas!.width, canvas!.height);
      return data.reduce((sum, value, i) => sum + (i % 4 === 3 && value ? 1 : 0), 0);
    });
  /**
   * Turns the tablet computer in the middle of a gesture, such as a pen stroke. `moveTo` continues the gesture and
   * `finish` ends it.
   *
   * Returns what `read` measures after the first movement, right before the turn, and after the gesture's end.
   */
  const turnDuringGesture = async (
    read: () => Promise<number>,
    firstPlace: Place,
    moveTo: (to: Place) => Promise<unknown> = (to) => pen("mouseMoved", to),
    finish: () => Promise<unknown> = () => pen("mouseReleased", { x: 400, y: 350 }),
  ) => {
    await moveTo(firstPlace);
    await settled();
    const first = await read();
    // Takes 56 pixels off the height, as a bar that appears would. The window stays wider than it
    // is high, so the gesture has to go on.
    await size(1180, 764);
    await moveTo(movedBy(firstPlace, 20));
    // A stroke reaches the layer's pixels only when it ends.
    if (read !== paintedPixelCount) await expect.poll(read).not.toBe(first);
    await settled();
    const before = await read();
    // Now the window becomes higher than it is wide. From here on the gesture is over, and the two
    // moves that follow must change nothing.
    await size(820, 1180);
    await moveTo({ x: 300, y: 300 });
    await moveTo({ x: 400, y: 350 });
    await finish();
    const after = await read();
    // The old size is restored here because the next gesture uses places that were measured for
    // it.
    await size(1180, 820);
    await waitInPage(400);
    return { first, before, after };
  };
  const tip = await app.at(700, 500);
  await stroke(tip);
  // The full stroke of 60 pixels serves as the measure. It is undone so that its pixels do not
  // count for the next one.
  const completeStrokePixels = await paintedPixelCount();
  await app.keys("Control+z");
  await pen("mousePressed", tip);
  // Turning the tablet ends this stroke early, so the stroke paints fewer pixels than the complete stroke before. The
  // pen moves as soon as it touches the screen, because a resting pen would pick a colour.
  const endedStroke = await turnDuringGesture(paintedPixelCount, movedBy(tip, 12));
  expect([endedStroke.after > 0, endedStroke.after < completeStrokePixels]).toEqual([true, true]);

  const bar = movedBy((await app.page.locator(".tl-bar").boundingBox())!, 60, 8);
  await pen("mousePressed", bar);
  const clip = await turnDuringGesture(start, movedBy(bar, 30));
  expect(clip.before).toBeGreaterThan(clip.first);
  // The clip stays where the drag had brought it before the turn, and it does not go back to its
  // start either.
  expect(clip.after).toBe(clip.before);

  await send("touchStart", tip, movedBy(tip, 100));
  const pinch = await turnDuringGesture(
    async () => (await view()).zoom,
    movedBy(tip, -60),
    (to) => send("touchMove", to, movedBy(tip, 200)),
    release,
  );
  expect(pinch.before).not.toBe(pinch.first);
  expect(pinch.after).toBe(pinch.before);
  // The ended stroke and the ended drag are one step each. The pinch changes just the view and
  // adds none.
  expect(await app.steps()).toEqual(["Thêm", "Nét cọ", "Dời clip"]);
});
