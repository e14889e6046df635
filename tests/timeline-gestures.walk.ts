/*
 * Plays mouse and keyboard gestures on the timeline in a running page and checks the project that
 * results. One page and one scene of four clips serve the whole run, so the tests depend on their
 * order and put the scene back, mostly by undo, before the next one starts. Positions are measured
 * on the page, frames become pixels through the current zoom, and the outcome is read from
 * `window.App` as text in frames, 30 to the second. The last test rewinds the whole history,
 * including the edit that built the scene.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { Driver, media } from "./driver";

let app: Driver;

/** Returns the clips from the top, with their times in frames. */
const clips = () =>
  app.eval(() => {
    const frames = (t: number) => Math.round(t * 30);
    return window.App.project.layers.map(
      ({ name, row, start, dur, srcOffset }) =>
        `${name} ${row} ${frames(start)}+${frames(dur)}${srcOffset ? ` from ${frames(srcOffset)}` : ""}`,
    );
  });

/**
 * Reads the last layer, which is "biển" as long as the scene is in its starting order, because
 * that clip was placed lowest.
 */
const keyFrames = () =>
  app.eval(() => window.App.project.layers.at(-1)!.keys["opacity"]!.map(({ t }) => Math.round(t * 30)));

const steps = () => app.eval(() => window.App.History.undoStack.length);

async function box(selector: string, index = 0) {
  const element = app.page.locator(selector).nth(index);
  return (await element.boundingBox())!;
}

/**
 * `text-is` compares the whole label, so a clip whose name merely contains `name` is not matched.
 */
async function bar(name: string) {
  return box(`.tl-bar:has(> .tl-bar-label:text-is("${name}"))`);
}

/** Drags a clip by a number of frames and `dy` pixels. `grip` is the part of the clip where the mouse is pressed. */
async function drag(name: string, frames: number, dy = 0, grip: "body" | "head" | "tail" = "body") {
  const { x, y, width, height } = await bar(name);
  // The head and tail are gripped 2 pixels inside the edge of the clip, where a drag trims it
  // instead of moving it.
  const from = { body: x + width / 2, head: x + 2, tail: x + width - 2 }[grip];
  // The zoom is read for each drag because tests may change it. At 80 pixels per second, 88 frames
  // become 88 * 80 / 30, about 235 pixels.
  const perFrame = await app.eval(() => window.App.Timeline!.getPps() / 30);
  await app.drag({ x: from, y: y + height / 2 }, { dx: frames * perFrame, dy });
}

/**
 * The key goes up after `work` has ended, so it is still held when the mouse button is released
 * and the drop is decided.
 */
async function held(key: string, work: () => Promise<void>): Promise<void> {
  await app.page.keyboard.down(key);
  await work();
  await app.page.keyboard.up(key);
}

const rowHeight = async () => (await box(".tl-row.layer")).height;

beforeAll(async () => {
  app = await Driver.open({ width: 1600, height: 900 });
  await app.eval(() => {
    const { App } = window;
    App.Project.setComp({ duration: 20, autoFit: false });
    App.edit("Cảnh", () => {
      const add = (type: string, name: string, start: number, dur: number) =>
        App.Project.addLayer(type, { name, start, dur, aboveRow: "__bottom" });
      add("solid", "trời", 1, 2);
      add("solid", "đất", 4, 2);
      add("text", "chữ", 1, 3);
      const sea = add("solid", "biển", 0, 8);
      sea.expanded = true;
      // In frames these keys stand at 30, 60, 90 and 150, the numbers that the keyframe test
      // starts from.
      for (const t of [1, 2, 3, 5]) App.Anim.setKey(sea, "opacity", t, t * 10);
    });
    App.setSelection([]);
  });
  // Puts the playhead at 6 s, frame 180, given 80 pixels per second. The snapping test relies on
  // this place.
  await app.click({ x: (await box(".tl-ruler")).x + 6 * 80, y: (await box(".tl-ruler")).y + 8 });
});

afterAll(() => app.close());

test("a clip lands on the playhead, unless Alt is held; a click records nothing", async () => {
  const before = await steps();
  await app.click(`.tl-bar:has-text("trời")`);
  expect(await steps()).toBe(before);
  // From frame 30 the clip would come to 118 and end at 178. Snapping adds the two missing frames,
  // so that its end meets the playhead at 180.
  await drag("trời", 88);
  expect((await clips())[0]).toBe("trời R1 120+60");
  await app.keys("Control+z");
  await held("Alt", () => drag("trời", 88));
  expect((await clips())[0]).toBe("trời R1 118+60");
  await app.keys("Control+z");
  expect(await steps()).toBe(before);
});

test("a clip joins a row of its kind where it fits; elsewhere a new row opens", async () => {
  const start = await clips();
  const height = await rowHeight();
  // "trời" covers frames 30 to 90 and "đất" begins at 120, so the second row has room for both.
  await drag("trời", 0, height);
  expect(await clips()).toEqual(["trời R2 30+60", "đất R2 120+60", "chữ R3 30+90", "biển R4 0+240"]);
  // The neighbour stops the clip: it cannot pass "đất" at frame 120, so with its 60 frames it gets
  // no further than 60.
  await drag("trời", 200);
  expect((await clips())[0]).toBe("trời R2 60+60");
  // The row below holds a text clip, which is of another kind, so a new row opens between "đất"
  // and "chữ".
  await drag("trời", 0, height);
  expect((await clips()).map((clip) => clip.split(" ")[0])).toEqual(["đất", "trời", "chữ", "biển"]);
  await app.keys("Control+z", "Control+z", "Control+z");
  expect(await clips()).toEqual(start);
  // Dropping a clip anywhere in the empty area below the last row creates a new row.
  const { y } = await bar("trời");
  // Without `.layer` the selector also counts the property rows of the expanded "biển", so this is
  // the true end of the list.
  const last = await app.page.locator(".tl-row").last().boundingBox();
  for (const below of [6, 22]) {
    await drag("trời", 0, last!.y + last!.height + below - (y + height / 2));
    expect((await clips()).at(-1)).toMatch(/^trời R\d+ 30\+60$/);
    await app.keys("Control+z");
    expect(await clips()).toEqual(start);
  }
});

test("Escape and undo in the middle of a drag leave no trace of it", async () => {
  const [start, before] = [await clips(), await steps()];
  const { x, y } = await bar("đất");
  await app.page.mouse.move(x + 60, y + 10);
  await app.page.mouse.down();
  await app.page.mouse.move(x + 200, y + 40, { steps: 4 });
  expect(await clips()).not.toEqual(start);
  await app.keys("Escape");
  // The button is still down here. Moving on must not bring the cancelled drag back to life.
  await app.page.mouse.move(x + 300, y + 40);
  await app.page.mouse.up();
  expect([await clips(), await steps()]).toEqual([start, before]);

  await drag("đất", 30);
  const moved = await clips();
  // The clip is 160 pixels wide and has just moved 80 to the right, so this point lies 20 pixels
  // inside it, clear of the trimming grip at its head.
  await app.page.mouse.move(x + 100, y + 10);
  await app.page.mouse.down();
  await app.page.mouse.move(x + 200, y + 10, { steps: 4 });
  // Undo during a drag drops just that drag. The finished move by 30 frames keeps its step, and
  // the next undo takes it back.
  await app.keys("Control+z");
  await app.page.mouse.move(x + 300, y + 10);
  await app.page.mouse.up();
  expect([await clips(), await steps()]).toEqual([moved, before + 1]);
  await app.keys("Control+z");
  expect([await clips(), await steps()]).toEqual([start, before]);
});

test("a clip that is cut in two under the pointer does not stay lit", async () => {
  await app.click(`.tl-bar:has-text("đất")`);
  const { x, y, width } = await bar("đất");
  await app.page.mouse.move(x + width - 2, y + 10);
  const lit = () => app.page.locator(".tl-bar:hover").count();
  await expect.poll(lit).toBe(1);
  const time = await app.eval(() => window.App.state.time);
  // Second 5 is the middle of "đất", which runs from 4 to 6, so the cut falls inside the clip
  // while the pointer rests near its tail.
  await app.eval(() => window.App.Engine.seek(5));
  await app.keys("Control+Shift+d");
  await app.page.mouse.move(x, y + 300);
  await expect.poll(lit).toBe(0);
  await app.keys("Control+z", "Escape");
  // Seeking is not undone with the cut, so the playhead is put back by hand.
  await app.eval((t) => window.App.Engine.seek(t), time);
});

test("selected clips are trimmed together", async () => {
  const track = await box(".tl-track");
  // The selection frame starts in the empty space at 7 s and goes back to 1.25 s. Two and a half
  // rows down it touches the first three clips and leaves out "biển" in the fourth row.
  await app.drag({ x: track.x + 560, y: track.y + 2 }, { dx: -460, dy: (await rowHeight()) * 2.5 });
  // Each selected clip starts 30 frames later, lasts 30 less and skips 30 of its source, so what
  // remains of it keeps its time.
  await drag("chữ", 30, 0, "head");
  expect((await clips()).slice(0, 3)).toEqual([
    "trời R1 60+30 from 30",
    "đất R2 150+30 from 30",
    "chữ R3 60+60 from 30",
  ]);
  await app.keys("Control+z");
});

test("files from the desktop stand one after another; a sound opens no further than its first moment", async () => {
  const before = await clips();
  const track = await box(".tl-track");
  const picture = media("picture.png");
  // 640 pixels are 8 s, frame 240. The pictures last 150 frames each, so the second starts at 390
  // and the song at 540.
  await app.drop({ x: track.x + 640, y: track.y + 2 }, picture, picture, media("song.mp3"));
  await expect.poll(async () => (await clips()).length).toBe(before.length + 3);
  const [song, first, second] = await clips();
  // The row is taken from the first picture, so the comparison also proves that the second one
  // shares it.
  const row = / R\d+ /.exec(first!)![0];
  expect([first, second]).toEqual([`picture.png${row}240+150`, `picture (1).png${row}390+150`]);
  expect(song).toMatch(/^song\.mp3 R\d+ 540\+12[01]$/);
  // The song begins at 18 s, 1440 pixels into the track, so its clip would reach past the window
  // at the old zoom.
  await app.eval(() => window.App.Timeline!.fit());
  await app.click({ x: track.x + 5, y: track.y + 14 });
  await drag("song.mp3", 60, 0, "head");
  // After the first trim the head is at frame 600. Going back 200 would reach 400, but the sound
  // has nothing before its first moment, so the head stops at 540.
  await drag("song.mp3", -200, 0, "head");
  expect((await clips())[0]).toBe(song);
  // One undo is for the whole drop and one for each of the two trims.
  await app.keys("Control+z", "Control+z", "Control+z");
  expect(await clips()).toEqual(before);
  // The zoom is no part of the history. The next test counts on 80 pixels per second.
  await app.eval(() => window.App.Timeline!.setPps(80));
});

test("keyframes move together, stretch with Alt and replace those that they land on", async () => {
  const key = async (index: number) => {
    const { x, y, width, height } = await box('.kf[data-prop="opacity"]', index);
    return { x: x + width / 2, y: y + height / 2 };
  };
  await app.click(await key(0));
  await held("Shift", async () => {
    await app.click(await key(1));
    await app.click(await key(2));
  });
  // 160 pixels are 60 frames. The last key goes from 90 to 150, so the distances from the first
  // key double: 60 becomes 90. The unselected key already at 150 is replaced.
  await held("Alt", async () => app.drag(await key(2), { dx: 160, dy: 0 }));
  expect(await keyFrames()).toEqual([30, 90, 150]);
  await app.keys("Control+z");
  expect(await keyFrames()).toEqual([30, 60, 90, 150]);
  // The three keys are still selected after the undo. The drag asks for 150 frames to the left,
  // but the first key stops at 0, so the whole group moves by 30.
  await app.drag(await key(1), { dx: -400, dy: 0 });
  expect(await keyFrames()).toEqual([0, 30, 60, 150]);
  await app.keys("Control+z");
});

test("everything can be undone and done again", async () => {
  await drag("trời", 20);
  await drag("đất", -20, 0, "tail");
  const end = await clips();
  const count = await steps();
  // The count takes in the steps made while the scene was built, so the undoing ends with no clips
  // at all.
  for (let i = 0; i < count; i++) await app.keys("Control+z");
  expect(await clips()).toEqual([]);
  for (let i = 0; i < count; i++) await app.keys("Control+Shift+z");
  expect(await clips()).toEqual(end);
});
