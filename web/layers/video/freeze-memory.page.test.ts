/*
 * Tests that freeze frames beyond a small memory limit move to the disk and come back when they
 * are due. Before each test, six frozen clips are built from one counter film and memory is
 * limited to two pictures, so a test starts with clips 0 and 1 in memory and the others stored.
 * The tests then change the time or the layers, and read the counter's number from rendered
 * pixels.
 */
import "../../model";
import "../../engine";
import "..";
import { afterEach, beforeEach, expect, test } from "vitest";
import { COUNTER_WITH_SOUND as COUNTER, numberIn } from "../../../tests/counter";
import { App } from "../../core/app";
import type { Layer } from "../../core/records";
import { defaultComp } from "../../model/comp";

const [W, H] = [160, 32];

/** Pretends that the device has memory for this many freeze frames. */
function setRoom(pictures: number): void {
  // Inverts the 1/20 share that a computer gets: for two pictures, the limit becomes 2 * 4 * 160 *
  // 32 = 40960 bytes.
  const deviceMemory = (20 * pictures * 4 * W * H) / 2 ** 30;
  Object.defineProperty(navigator, "deviceMemory", { value: deviceMemory, configurable: true });
}

/** Six freeze frames, one after the other. Clip `i` shows picture `10 * i` of the film. */
let stills: Layer[];

const inMemory = (): number[] => stills.flatMap(({ rt }, i) => (rt.freezeCanvas ? i : []));
const inMemoryAre = (expected: number[]) => expect.poll(inMemory).toEqual(expected);

beforeEach(async () => {
  App.UI.toast = () => {};
  setRoom(2);
  const comp = { ...defaultComp(), id: "C1", width: W, height: H, fps: 30, duration: 6 };
  App.project.replace([{ comp, layers: [] }], "C1");
  App.Media.reset();
  App.state.time = 0;
  await App.Media.importFiles([new File([await (await fetch(COUNTER.url)).blob()], "a.mp4")]);
  stills = Array.from({ length: 6 }, (_, i) => {
    const layer = App.Project.addLayer("video", { mediaId: "m1", start: i, select: false });
    Object.assign(layer, { dur: 1, data: { ...layer.data, freeze: true, freezeAt: i / 3 } });
    return layer;
  });
  // The clips became frozen only after they were added, so their media is set up again to capture
  // the pictures.
  App.Project.reinitMedia("m1");
  const isRead = ({ rt }: Layer) => Boolean(rt.freezeCanvas || rt.freezeStored);
  await expect.poll(() => stills.every(isRead)).toBe(true);
  await inMemoryAre([0, 1]);
});
afterEach(() => {
  Object.assign(App.Engine, { playing: false, exporting: false });
  // Deleting the own property uncovers the browser's value again.
  Reflect.deleteProperty(navigator, "deviceMemory");
});

function frame(t: number): OffscreenCanvas {
  const canvas = new OffscreenCanvas(W, H);
  App.Renderer.render(canvas.getContext("2d") as unknown as CanvasRenderingContext2D, t);
  return canvas;
}

test("freeze frames that aren't needed soon leave the memory, and come back before they are shown", async () => {
  // Three pictures stay although only two fit: at 2.5 s, clips 1 and 3 are both 0.5 s away, and
  // `planFor` keeps everything up to the next cut.
  for (const at of [2, 4, 1]) {
    App.state.time = at + 0.5;
    App.emit("time:changed", { t: App.state.time, playing: false });
    // While paused, the user may also step back.
    await inMemoryAre([at - 1, at, at + 1]);
    expect(numberIn(frame(App.state.time))).toBe(10 * at);
  }
});

test("a freeze frame that left the memory needs its film no more, and exports wait for it", async () => {
  // The film can't be opened by this URL any more, so missing pictures must come from the disk.
  URL.revokeObjectURL(App.Media.get("m1")!.url!);
  for (const [i, layer] of stills.entries()) {
    await App.FrameStep.settle(null, { layers: App.project.layers, t: i + 0.5 });
    expect(numberIn(layer.rt.freezeCanvas!)).toBe(10 * i);
    expect(numberIn(frame(i + 0.5))).toBe(10 * i);
  }
});

// Nothing is awaited here, so the disk read that drawing starts can't finish between the checks.
test("until a freeze frame is back, the viewer shows a small copy of it, and an export misses it", () => {
  const last = stills[5]!;
  const shown = App.Renderer.within({ purpose: "show" }, () => numberIn(frame(5.5)));
  expect(shown).toBe(50);
  expect(last.rt.freezeCanvas).toBeUndefined();
  expect(App.Renderer.missingAfter(() => frame(5.5))).toBe("part");
});

test("a film that is recorded while it plays reads freeze frames early, and shows a small copy of a late one", async () => {
  Object.assign(App.Engine, { playing: true, exporting: true });
  expect(numberIn(frame(5.5))).toBe(50);
  // Clip 2 is due in 2 s, and playback allows four pictures within that span. Clip 3 is due in 3
  // s, where the limit of two applies.
  App.emit("time:changed", { t: 0, playing: true });
  await inMemoryAre([0, 1, 2]);
});

test("a deleted freeze frame leaves the memory, and undo brings it back", async () => {
  const { id, rt } = stills[1]!;
  App.edit("Xóa", () => App.Project.removeLayers([id]));
  App.emit("layer:left", rt);
  await expect.poll(inMemory).not.toContain(1);
  App.History.undo();
  await App.FrameStep.settle(null, { layers: App.project.layers, t: 1.5 });
  expect(numberIn(frame(1.5))).toBe(10);
});
