/*
 * Sends pointer, wheel, key and touch input to the running editor and then reads zoom, layers and
 * selection back from `window.App` in the page. The tests share one app and one project and depend
 * on their order: the two squares added before the first test serve those that follow, and some
 * tests work on the selection an earlier one left. For that reason many of them end by undoing
 * their edits or going back to the selection tool. Positions in the composition pass through `at`
 * to become page coordinates for the mouse, and they must be asked for again once zoom or pan has
 * changed.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { Driver } from "./driver";

let app: Driver;
/**
 * Page coordinates, measured once before the first test. `compToScreen` counts from this box, so
 * its results need `stage` added before the mouse can use them.
 */
let stage: { x: number; y: number; width: number; height: number };

const at = (x: number, y: number) => app.at(x, y);

/**
 * Picks plain fields only, so that the result can leave the page and be compared by value. The
 * layer added last comes first: index 0 is the square at 1400, index 1 the one at 500.
 */
const layers = () =>
  app.eval(() =>
    window.App.project.layers.map(({ name, pos, scale, rotation }) => ({ name, pos, scale, rotation })),
  );

/** Adds two small squares with different names. */
const addSquares = () =>
  app.eval(() => {
    const { App } = window;
    App.edit("Hai hình", () => {
      for (const [name, x] of [
        ["trái", 500],
        ["phải", 1400],
      ] as const) {
        const layer = App.Project.addLayer("solid", { name });
        // A solid is as large as the composition, so 10 percent of 1920 × 1080 gives 192 × 108.
        // The square at 500 reaches from 404 to 596 across, well clear of the other one.
        Object.assign(layer, { pos: [x, 500], scale: [10, 10] });
      }
    });
  });

beforeAll(async () => {
  app = await Driver.open();
  stage = (await app.page.locator(".viewer-stage").boundingBox())!;
  await addSquares();
});

afterAll(() => app.close());

test("a pinch zooms the picture as much as the fingers spread, and never magnifies the interface", async () => {
  const zoom = () => app.eval(() => window.App.Viewer.zoom);
  const before = await zoom();
  const pinch = async (gestureSourceType: "mouse" | "touch", x: number, y: number) => {
    await app.cdp.send("Input.synthesizePinchGesture", { x, y, scaleFactor: 1.3, gestureSourceType });
    // The browser's own pinch zoom would show here as a scale above 1, so each pinch also checks
    // that the page itself was not magnified.
    expect(await app.eval(() => visualViewport!.scale)).toBe(1);
  };
  await pinch("mouse", stage.x + 200, stage.y + 200);
  expect((await zoom()) / before).toBeCloseTo(1.3, 2);
  const panel = (await app.page.locator(".props-panel").boundingBox())!;
  // Over the panel neither kind of pinch may reach the viewer. If one did, the ratio below would
  // be 1.3 × 1.3 = 1.69 instead of 1.3.
  for (const source of ["mouse", "touch"] as const) await pinch(source, panel.x + 90, panel.y + 90);
  expect((await zoom()) / before).toBeCloseTo(1.3, 2);
});

test("zooming keeps the point under the mouse, panning follows it, and nothing is drawn anew", async () => {
  await app.eval(() => {
    // The counter lives on `window` because the listener runs in the page and must outlast this
    // call; the test reads it after zooming and panning.
    const counter = window as { drawn?: number };
    counter.drawn = 0;
    window.App.on("frame:rendered", () => counter.drawn!++);
  });
  const corner = await at(1920, 1080);
  await app.page.mouse.move(corner.x, corner.y);
  await app.page.keyboard.down("Control");
  await app.page.mouse.wheel(0, -100);
  await app.page.keyboard.up("Control");
  const zoomed = await at(1920, 1080);
  // The mouse rests on this corner of the picture, so the corner must stay within a pixel of it. A
  // zoom about the middle of the stage would push it away.
  expect(Math.hypot(zoomed.x - corner.x, zoomed.y - corner.y)).toBeLessThan(1);
  await app.page.keyboard.down(" ");
  await app.drag({ x: stage.x + 100, y: stage.y + 100 }, { dx: 40, dy: 25 });
  await app.page.keyboard.up(" ");
  const panned = await at(1920, 1080);
  // Measured from the zoomed position, not the first one, so that only the pan counts: the picture
  // moves by as many screen pixels as the mouse.
  expect([panned.x - zoomed.x, panned.y - zoomed.y].map(Math.round)).toEqual([40, 25]);
  expect(await app.eval(() => (window as { drawn?: number }).drawn)).toBe(0);
  const level = () => app.page.locator('.zsel[title="Mức phóng to"]').inputValue();
  await app.keys("Alt+1");
  expect([await app.text(".zlabel"), await level()]).toEqual(["100%", "1"]);
  await app.keys("=");
  expect([await app.text(".zlabel"), await level()]).toEqual(["125%", ""]);
  await app.page.locator('.zsel[title="Mức phóng to"]').selectOption("fit");
  expect(await app.eval(() => window.App.Viewer.fitMode)).toBe(true);
});

test("a hand on the screen disturbs no drag, and undoing in the middle of one takes back the drag only", async () => {
  const from = await at(500, 500);
  await app.click(from);
  await app.page.mouse.move(from.x, from.y);
  await app.page.mouse.down();
  await app.page.mouse.move(from.x + 20, from.y, { steps: 2 });
  const touch = (type: "touchStart" | "touchEnd", touchPoints: { x: number; y: number }[]) =>
    app.cdp.send("Input.dispatchTouchEvent", { type, touchPoints });
  // The finger lands on the other square while the mouse button is still down. If it took over the
  // press, the next mouse moves would no longer carry the first square.
  await touch("touchStart", [await at(1400, 500)]);
  await touch("touchEnd", []);
  await app.page.mouse.move(from.x + 40, from.y, { steps: 2 });
  const x = async () => (await layers()).find(({ name }) => name === "trái")!.pos[0];
  const scale = await app.eval(() => window.App.Viewer.zoom);
  // The mouse has gone 40 screen pixels, which are 40 / zoom units of the composition: at a zoom
  // of 0.5 the square would be at 580.
  expect(await x()).toBeCloseTo(500 + 40 / scale, 0);
  await app.page.keyboard.press("Control+z");
  // Moves on with the button still down, to show that the undone drag does not start again.
  await app.page.mouse.move(from.x + 60, from.y);
  await app.page.mouse.up();
  // The length shows that undo stopped at the drag: one step further back and the edit that added
  // both squares would be gone too.
  expect([await x(), (await layers()).length]).toEqual([500, 2]);
  await app.keys("Control+y");
  // Redo brings back 40 pixels, not 60, so the move made after the undo was not recorded.
  expect(await x()).toBeCloseTo(500 + 40 / scale, 0);
  await app.keys("Control+z");
});

test("Escape takes a drag back and keeps the selection; who takes a press before the tool owns it to its end", async () => {
  const before = await layers();
  const from = await at(500, 500);
  // Runs `during` between two moves with the button held. The move after it matters: a press that
  // was ended must not react to it.
  const drag = async (during: () => Promise<unknown>) => {
    await app.page.mouse.move(from.x, from.y);
    await app.page.mouse.down();
    await app.page.mouse.move(from.x + 40, from.y + 10, { steps: 2 });
    await during();
    await app.page.mouse.move(from.x + 60, from.y + 10);
    await app.page.mouse.up();
  };
  await app.click(from);
  const selected = await app.eval(() => window.App.state.selection);
  await drag(() => app.keys("Escape"));
  expect([await layers(), await app.eval(() => window.App.state.selection)]).toEqual([before, selected]);

  await app.eval(() => {
    const { App } = window;
    const seen: string[] = [];
    const log = (text: string) => () => void seen.push(text);
    // What a press handler returns becomes the owner of the press and gets its moves and its
    // release. `end` is given the reason when the press stops early.
    const owner = { move: log("move"), up: log("up"), end: (why: string) => void seen.push(why) };
    // Added first but with the higher order, so the order number and not the time of adding
    // decides who is asked first. It returns undefined and so leaves the press to others.
    App.reg.presses.add({ id: "later", order: 12, press: () => void seen.push("later") as undefined });
    App.reg.presses.add({ id: "test", order: 11, tools: ["select"], press: () => owner });
    Object.assign(window, { seen });
  });
  // `splice(0)` empties the log while returning it, so each check sees only the drag just made.
  const seen = () => app.eval(() => (window as unknown as { seen: string[] }).seen.splice(0));
  await drag(async () => {});
  // The set folds repeated moves into one. "later" is missing because the owner took the press
  // before that handler was asked.
  expect([...new Set(await seen())]).toEqual(["move", "up"]);
  await drag(() => app.keys("w"));
  // Changing the tool ends the press with "interrupt", and the later release of the button no
  // longer arrives as "up".
  expect([...new Set(await seen())]).toEqual(["move", "interrupt"]);
  await drag(() => app.keys("Escape"));
  // The `w` key has left the select tool, to which "test" is limited, so that handler is passed
  // over and "later" is asked once.
  expect(await seen()).toEqual(["later"]);
  expect(await layers()).toEqual(before);
  // Both handlers must go and the select tool must return, or the following tests would lose their
  // presses to them.
  await app.eval(() => {
    for (const id of ["later", "test"]) window.App.reg.presses.remove(id);
    window.App.setTool("select");
  });
});

test("a tap selects, a drag moves what is selected, a corner scales all about their own anchors", async () => {
  await app.keys("Escape");
  await app.click(await at(500, 500));
  await app.page.keyboard.down("Shift");
  await app.click(await at(1400, 500));
  await app.page.keyboard.up("Shift");
  const corner = await app.eval(() => {
    const { App } = window;
    return App.Renderer.corners(App.getLayer(App.state.selection[1])!, App.state.time)[2];
  });
  const anchor = await at(1400, 500);
  const from = await at(corner.x, corner.y);
  // Pulls the corner away from its anchor by the distance it already has. An offset of (96, 54)
  // becomes (192, 108), a factor of 2, so the scale goes from 10 to 20.
  await app.drag(from, { dx: from.x - anchor.x, dy: from.y - anchor.y });
  const scaled = await layers();
  for (const layer of scaled) expect(layer.scale[0]).toBeCloseTo(20, 0);
  // Unchanged positions show that each square grew about its own anchor; a shared centre would
  // have pushed them apart.
  expect(scaled.map((layer) => layer.pos)).toEqual([
    [1400, 500],
    [500, 500],
  ]);
  await app.keys("Control+z");
  expect((await layers()).map((layer) => layer.scale[0])).toEqual([10, 10]);
  expect(await app.text("#toasts")).toContain("Hoàn tác: Đổi tỉ lệ 2 lớp");
});

test("parent and child dragged together keep together under the pointer", async () => {
  // Uses world positions because the child's own `pos` counts from its parent once the two are
  // linked.
  const anchors = () =>
    app.eval(() => window.App.project.layers.map((layer) => window.App.Renderer.anchorWorld(layer, 0)));
  await app.eval(() => {
    const { App } = window;
    const [child, parent] = App.project.layers;
    App.edit("Lớp cha", () => void App.Project.setParent(child!, parent!));
    App.setSelection([child!.id, parent!.id]);
  });
  // The second argument is an end point here, not an offset: both squares move by (200, 100). A
  // child that followed its parent and also moved by itself would land at 1800 instead of 1600.
  await app.drag(await at(500, 500), await at(700, 600));
  for (const [i, x] of [1600, 700].entries()) {
    const { x: now, y } = (await anchors())[i]!;
    expect([now, y].map((value) => Math.round(value))).toEqual([x, 600]);
  }
  await app.keys("Control+z", "Control+z");
});

test("a drag once round the knob is a full turn; leaving the tool in the middle keeps one undo step", async () => {
  await app.keys("Escape");
  await app.click(await at(500, 500));
  const knob = await app.eval(() => {
    const { App } = window;
    const [a, b] = App.Renderer.corners(App.getSelectedLayer()!, 0).map((p) =>
      App.Viewer.compToScreen(p.x, p.y),
    );
    // The knob sits 26 screen pixels above the middle of the top edge, whatever the zoom.
    return { x: (a.x + b.x) / 2, y: a.y - 26 };
  });
  const center = await at(500, 500);
  const radius = center.y - (stage.y + knob.y);
  await app.page.mouse.move(center.x, center.y - radius);
  await app.page.mouse.down();
  // 36 steps of 10 degrees, clockwise from the top; at i = 9 the pointer is straight to the right
  // of the centre. The pointer ends where it began, so its final angle alone would give 0, and 360
  // needs the turn added up on the way.
  for (let i = 1; i <= 36; i++) {
    const angle = (i * Math.PI) / 18;
    await app.page.mouse.move(center.x + Math.sin(angle) * radius, center.y - Math.cos(angle) * radius);
  }
  await app.page.keyboard.press("h");
  await app.page.mouse.up();
  await app.keys("v");
  expect((await layers())[1].rotation).toBeCloseTo(360, 0);
  // With the drag over, moving the mouse must leave the rotation alone.
  await app.page.mouse.move(center.x + 60, center.y);
  expect((await layers())[1].rotation).toBeCloseTo(360, 0);
  await app.keys("Control+z");
  expect((await layers())[1].rotation).toBe(0);
});

test("the anchor moves without the picture", async () => {
  await app.keys("y");
  const before = await app.eval(() => window.App.Renderer.corners(window.App.getSelectedLayer()!, 0));
  // Works on the square the knob test left selected, and starts close to its anchor to catch it.
  await app.drag(await at(510, 510), { dx: 12, dy: 7 });
  const after = await app.eval(() => window.App.Renderer.corners(window.App.getSelectedLayer()!, 0));
  after.forEach((corner, i) => {
    expect(corner.x).toBeCloseTo(before[i].x, 3);
    expect(corner.y).toBeCloseTo(before[i].y, 3);
  });
  // Without this check a drag that missed the anchor would pass, since the corners would not have
  // moved then either.
  expect(await app.eval(() => window.App.getSelectedLayer()?.anchor)).not.toEqual([0, 0]);
  await app.keys("v");
});

test("the corner on which the anchor lies moves the layer", async () => {
  const corner = await app.eval(() => {
    const { App } = window;
    const layer = App.getSelectedLayer()!;
    // A solid's own coordinates start at its middle, so (-960, -540) is its first corner. Anchor
    // and scale handle now share one point, and their distance of zero gives no ratio to scale by.
    App.edit("Điểm neo", () => App.PanBehind.setAnchor(layer, [-960, -540], 0));
    return layer.pos;
  });
  await app.drag(await at(corner[0], corner[1]), { dx: 20, dy: 0 });
  const { scale, pos } = await app.eval(() => window.App.getSelectedLayer()!);
  expect([scale, pos[0] > corner[0], pos[1]]).toEqual([[10, 10], true, corner[1]]);
  await app.keys("Control+z", "Control+z");
});

test("a double click opens a nested composition; each has its own view, also after loading", async () => {
  await app.eval(() => {
    const { App } = window;
    App.Viewer.setZoom(0.5);
    const inner = App.edit("Bố cục", () => App.Project.createComp({ name: "Trong" }));
    App.Project.addMedia(App.Media.dragItem(`comp:${inner}`)!, 0);
  });
  await app.doubleClick(await at(960, 540));
  expect(await app.text('.dock-tab[data-panel="viewer"] .tab-title')).toBe("Bố cục: Trong");
  expect(await app.eval(() => window.App.Viewer.fitMode)).toBe(true);
  // Opens "C1" by its id if `closeComp` returns nothing truthy, so the outer composition is
  // current either way.
  await app.eval(() => window.App.Project.closeComp() || window.App.Project.openComp("C1"));
  expect(await app.eval(() => window.App.Viewer.zoom)).toBe(0.5);
  const zoom = await app.eval(() => {
    const { App } = window;
    // The round trip through JSON cuts the saved data loose from the live project. The zoom of 2
    // set next cannot leak into it, and loading has to bring back 0.5.
    const saved = JSON.parse(JSON.stringify(App.Project.toJSON()));
    App.Viewer.setZoom(2);
    App.Project.loadJSON(saved);
    return App.Viewer.zoom;
  });
  expect(zoom).toBe(0.5);
});

test("the grid stays as it was set when the program opens again", async () => {
  const shown = () => app.page.locator("#btn-grid.on").count();
  await app.keys("Alt+g");
  await app.load();
  expect(await shown()).toBe(1);
  // Switching it off must last as well, and it keeps grid lines out of the tests that follow.
  await app.page.click("#btn-grid");
  await app.load();
  expect(await shown()).toBe(0);
});

test("far below their size pictures keep their thin lines, and the picture lies on whole pixels of the screen", async () => {
  await app.eval(() => {
    const { App } = window;
    App.edit("Vạch", () => {
      const back = App.Project.addLayer("solid");
      App.project.layers.splice(0, App.project.layers.length, back);
      Object.assign(back.data, { color: "#ffffff" });
      // x runs from 20 to 1900 in steps of 40, which makes the 48 lines expected at the end.
      for (let x = 20; x < 1920; x += 40) {
        const line = App.Project.addLayer("solid");
        Object.assign(line.data, { color: "#000000", w: 3 });
        line.pos = [x, 540];
      }
    });
    App.setSelection([]);
    App.Viewer.setZoom(0.15);
    App.Viewer.panBy(0.3, 0.4);
  });
  const [a, b] = [await at(0, 500), await at(1920, 520)];
  const shot = await app.page.screenshot({ clip: { ...a, width: b.x - a.x, height: b.y - a.y } });
  const seen = await app.eval(async (png) => {
    const picture = await createImageBitmap(await (await fetch(`data:image/png;base64,${png}`)).blob());
    const ctx = new OffscreenCanvas(picture.width, 1).getContext("2d")!;
    // Drawing one pixel higher puts the second row of the screenshot into the canvas, which is one
    // row high. The filter below keeps the first of each pixel's four bytes, enough for a grey
    // picture.
    ctx.drawImage(picture, 0, -1);
    const row = ctx.getImageData(0, 0, picture.width, 1).data.filter((_, i) => i % 4 === 0);
    // A line is a dark low point. The comparison is strict on the right only, so a line spread
    // over two equal pixels counts once: in 255, 200, 200, 255 only the second 200 passes.
    const isLine = (x: number) => row[x]! < 235 && row[x]! <= row[x - 1]! && row[x]! < row[x + 1]!;
    const { transform } = window.App.Viewer.wrap!.style;
    return [row.filter((_, x) => x > 0 && isLine(x)).length, /translate\(-?\d+px, -?\d+px\)/.test(transform)];
  }, shot.toString("base64"));
  expect(seen).toEqual([48, true]);
});

test("on a laptop the picture is large; an arrangement that nobody changed follows the window, also after a start", async () => {
  const picture = () =>
    app.eval(() => {
      const { Viewer } = window.App;
      Viewer.fit();
      const { width, height } = Viewer.dispComp();
      return [width, height].map((side) => Math.round(side * Viewer.zoom));
    });
  const timeline = () => app.eval(() => document.getElementById("dock-bottom")!.offsetHeight);
  await app.page.setViewportSize({ width: 1366, height: 650 });
  await app.load();
  const [width, height] = await picture();
  expect([width! >= 360, height! >= 200]).toEqual([true, true]);
  const low = await timeline();
  await app.page.setViewportSize({ width: 1920, height: 970 });
  await expect.poll(timeline).toBeGreaterThan(low + 60);
  // A busy page applies a new window size in several steps.
  await app.page.waitForFunction(() => innerWidth === 1920 && innerHeight === 970);
  // The size may have changed before the layout has followed. A timeout set inside an animation
  // frame lets that frame finish before the height is read.
  await app.eval(() => new Promise<void>((done) => requestAnimationFrame(() => setTimeout(done))));
  const high = await timeline();
  await app.load();
  await expect.poll(timeline).toBe(high);
  const border = (await app.page.locator("#dock-bottom").boundingBox())!;
  await app.drag({ x: border.x + 400, y: border.y - 2 }, { dx: 0, dy: -100 });
  // After the user has moved the border, its share of the window height is what lasts: 388 of 970
  // pixels would become about 260 of 650.
  const own = (await timeline()) / 970;
  await app.page.setViewportSize({ width: 1366, height: 650 });
  await expect.poll(async () => (await timeline()) / 650).toBeCloseTo(own, 1);
});
