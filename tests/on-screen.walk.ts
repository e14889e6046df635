import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { Driver, media } from "./driver";

/** Tools and commands change what the user sees, at the time at which the user sees it. */

let app: Driver;

beforeAll(async () => {
  app = await Driver.open({ width: 1600, height: 1000 });
});
afterAll(() => app.close());

beforeEach(async () => {
  await app.eval(() => window.App.Project.newProject());
  await app.keys("v");
});

/** Adds a picture that is cut in the middle. The second piece is selected, and the playhead is on the first one. */
const addCutPicture = () =>
  app.eval(() => {
    const { App } = window;
    App.edit("Ảnh", () => {
      App.Project.setComp({ duration: 10, autoFit: false });
      const layer = App.Project.addLayer("solid", { name: "ảnh", dur: 4 });
      layer.scale = [50, 50];
      App.setSelection([App.Project.split(layer, 2)!.id]);
    });
    App.Engine.seek(1);
  });

/** Returns the start times of the selected clips, and those of all clips in which `field` was changed. */
const changed = (field: "rotation" | "anchor" | "masks") =>
  app.eval((name) => {
    const { App } = window;
    const unchanged = { rotation: 0, anchor: "0,0", masks: "" }[name];
    const all = App.project.layers.filter((layer) => String(layer[name] ?? "") !== String(unchanged));
    return [App.getSelectedLayers().map(({ start }) => start), all.map(({ start }) => start)];
  }, field);

test.each([
  ["w", "rotation"],
  ["y", "anchor"],
  ["q", "masks"],
  ["Shift+Q", "masks"],
] as const)(
  "after a cut, the tool %s changes the piece on show, not the selected one",
  async (key, field) => {
    await addCutPicture();
    await app.keys(key);
    await app.drag(await app.at(700, 400), await app.at(1100, 700));
    expect(await changed(field)).toEqual([[0], [0]]);
  },
);

test("a tool leaves a selected clip alone that isn't shown, and tells so if nothing lies under the pointer", async () => {
  await addCutPicture();
  await app.eval(() => {
    const { App } = window;
    App.Engine.seek(6);
  });
  await app.keys("w");
  await app.drag(await app.at(700, 400), await app.at(1100, 700));
  await app.said("không hiện tại đầu phát");
  expect(await changed("rotation")).toEqual([[2], []]);
});

test("a rectangle on empty ground is a new shape, though a sound is selected", async () => {
  await app.drop(".viewer-stage", media("tone.ogg"));
  await app.page.waitForFunction(() => window.App.getSelectedLayer()?.type === "audio");
  await app.keys("q");
  await app.drag(await app.at(700, 400), await app.at(1100, 700));
  expect(await app.colours([900, 550])).not.toEqual(["#000000"]);
  expect(await app.eval(() => window.App.project.layers.map(({ type }) => type))).toEqual(["shape", "audio"]);
  await app.keys("Control+Z", "g");
  await app.eval(() => {
    const { App } = window;
    App.setSelection([App.project.layers.at(-1)!.id]);
  });
  await app.click(await app.at(300, 300));
  expect(await app.eval(() => window.App.project.layers.map(({ type }) => type))).toEqual(["shape", "audio"]);
  await app.keys("Escape");
});

test("after a film has played to its end, a new title is seen, and lasts half a second", async () => {
  await app.eval(() => {
    const { App } = window;
    // The film's length isn't a whole number of frames.
    App.edit("Phim", () => App.Project.setComp({ duration: 3.01, autoFit: false }));
    App.Engine.seek(2.6);
  });
  await app.keys(" ");
  await app.page.waitForFunction(() => window.App.state.time > 2.7 && !window.App.state.playing);
  await app.keys("Control+Alt+T");
  await app.click(await app.at(900, 500));
  const [isShown, dur, length] = await app.eval(() => {
    const { App } = window;
    const [title] = App.project.layers;
    return [App.Renderer.isActive(title!, App.state.time), title!.dur, App.project.comp.duration];
  });
  expect([isShown, dur, length]).toEqual([true, expect.closeTo(0.5), 3.01]);
  await app.page.keyboard.press("Escape");
});

/** Plays a film of a minute, with a moving picture and a second clip. */
const playLongFilm = () =>
  app.eval(() => {
    const { App } = window;
    App.edit("Phim", () => {
      App.Project.setComp({ duration: 60, autoFit: false });
      const layer = App.Project.addLayer("solid", { name: "ảnh", dur: 50 });
      layer.scale = [30, 30];
      App.Anim.setKey(layer, "pos", 0, [960, 540]);
      App.Project.addLayer("solid", { name: "sau", start: 4, dur: 2, aboveRow: "__bottom" });
      App.setSelection([layer.id]);
    });
    App.Engine.seek(1);
    App.Engine.play();
  });

test("a drag of an animated picture while the film plays writes one keyframe, and the film pauses there", async () => {
  await playLongFilm();
  await app.page.waitForFunction(() => window.App.state.time > 1.2);
  await app.drag(await app.at(960, 540), { dx: 90, dy: 20 }, 30);
  const [keys, time, playing] = await app.eval(() => {
    const { App } = window;
    const layer = App.project.layers.find(({ name }) => name === "ảnh")!;
    return [layer.keys["pos"]!.map(({ t }) => t), App.state.time, App.state.playing];
  });
  expect([keys, playing]).toEqual([[0, time], false]);
});

test("a clip that is dragged while the film plays stays under the hand, though playback passes the edge", async () => {
  await playLongFilm();
  await app.page.waitForFunction(() => window.App.state.time > 1.2);
  await app.eval(() => window.App.Timeline!.setPps(80));
  const clip = app.page.locator('.tl-bar:has-text("sau")');
  // The timeline only shows its new zoom with the next frame.
  await expect.poll(async () => (await clip.boundingBox())?.width).toBeCloseTo(160, -1);
  const bar = (await clip.boundingBox())!;
  const middle = { x: bar.x + bar.width / 2, y: bar.y + bar.height / 2 };
  await app.page.mouse.move(middle.x, middle.y);
  await app.page.mouse.down();
  // Move the playhead close to the right edge of the visible part. Playback would then soon scroll the timeline.
  const edge = await app.eval(() => {
    const { App } = window;
    const { right } = document.querySelector(".tl-scroll")!.getBoundingClientRect();
    const time = App.Timeline!.xToTime(right);
    App.Engine.seek(time - 0.2);
    return time;
  });
  await app.page.waitForFunction((time) => window.App.state.time > time + 0.1, edge);
  const perSecond = await app.eval(() => window.App.Timeline!.getPps());
  await app.page.mouse.move(middle.x + perSecond, middle.y, { steps: 5 });
  await app.page.mouse.up();
  const start = await app.eval(() => {
    const { App } = window;
    App.Engine.pause();
    return App.project.layers.find(({ name }) => name === "sau")!.start;
  });
  expect(start).toBeCloseTo(5, 1);
});

test("a layer that isn't shown is centred and fitted, and its anchor centred, as when it is shown", async () => {
  const result = await app.eval(() => {
    const { App } = window;
    const { Project, Anim, Renderer } = App;
    const addLate = (name: string) => Project.addLayer("solid", { name, start: 4, dur: 1 });
    const [a, b, c] = App.edit("Cảnh", () => {
      const mover = Project.addLayer("null", { name: "cha", start: 0, dur: 10 });
      for (const [t, x] of [
        [0, 0],
        [4, 500],
      ] as const)
        Anim.setKey(mover, "pos", t, [x, 100]);
      const late = ["a", "b", "c"].map(addLate);
      for (const layer of late) Project.setParent(layer, mover, false);
      return late as [(typeof late)[0], (typeof late)[0], (typeof late)[0]];
    });
    const where = (id: string, t = 4) => {
      const { x, y } = Renderer.anchorWorld(App.getLayer(id)!, t);
      return [Math.round(x), Math.round(y)];
    };
    App.Engine.seek(0);
    App.setSelection([a.id]);
    App.runCommand("layer.center");
    App.setSelection([b.id]);
    App.runCommand("layer.fit");
    const before = where(c.id);
    App.setSelection([c.id]);
    App.edit("Neo", () => App.PanBehind.setAnchor(App.getLayer(c.id)!, [50, 0], 4));
    App.runCommand("layer.anchorCenter");
    return [where(a.id), where(b.id), where(c.id).join() === before.join()];
  });
  expect(result).toEqual([[960, 540], [960, 540], true]);
});

test("dropped files land where they were dropped, though the user opens another composition meanwhile", async () => {
  const result = await app.eval(async () => {
    const { App } = window;
    const other = App.Project.createComp({ name: "khác" });
    App.edit("Nền", () => App.Project.addLayer("solid", { name: "nền" }));
    const canvas = new OffscreenCanvas(40, 30);
    canvas.getContext("2d")!.fillRect(0, 0, 40, 30);
    const file = new File([await canvas.convertToBlob()], "ảnh.png", { type: "image/png" });
    App.Engine.seek(2);
    const home = App.project.openId;
    const imported = App.importFiles([file], { add: true });
    App.Project.openComp(other);
    App.Engine.seek(1);
    await imported;
    const layers = (id: string) =>
      App.Project.getCompData(id)!.layers.map(({ name, start }) => [name, start]);
    const { openId } = App.project;
    return [layers(home), layers(other), openId === other, App.state.time, App.state.selection];
  });
  expect(result).toEqual([
    [
      ["ảnh.png", 2],
      ["nền", 0],
    ],
    [],
    true,
    1,
    [],
  ]);
});
