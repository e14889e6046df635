import "../model";
import ".";
import "../layers";
import { beforeEach, expect, test, vi } from "vitest";
import { COUNTER_WITH_SOUND as COUNTER, numberIn } from "../../tests/counter";
import { App } from "../core/app";
import type { Layer } from "../core/records";
import { defaultComp } from "../model/comp";
import { allRuntimes } from "./stand-ins";

const FILM = { width: 160, height: 32 };

/**
 * Two places, one above the other, show the same nested film. The lower one begins half a second later.
 */
beforeEach(async () => {
  App.emit("media:released");
  const film = { ...defaultComp(), ...FILM, id: "C2", fps: 30, duration: 2 };
  const comp = { ...film, id: "C1", height: 64, duration: 3 };
  App.project.replace(
    [
      { comp, layers: [] },
      { comp: film, layers: [] },
    ],
    "C1",
  );
  App.Media.reset();
  App.state.time = 0;
  const [item] = await App.Media.importFiles([new File([await (await fetch(COUNTER.url)).blob()], "a.mp4")]);
  App.Project.withComp("C2", () => App.Project.addLayer("video", { mediaId: item!.id, start: 0 }));
  for (const [i, start] of [0, 0.5].entries())
    Object.assign(App.Project.addLayer("comp", { compId: "C2", start }), { pos: [80, 16 + 32 * i] });
  App.Engine.start();
});

const clip = (): Layer => App.Project.getCompData("C2")!.layers[0]!;

/** Returns the numbers of the film's pictures that are visible in the two places. */
function numbersIn(picture: CanvasImageSource): number[] {
  return [0, 32].map((y) => {
    const part = new OffscreenCanvas(FILM.width, FILM.height);
    part.getContext("2d")!.drawImage(picture, 0, -y);
    return numberIn(part);
  });
}

function shown(): number[] {
  App.Engine.render();
  return numbersIn(App.Engine.canvas);
}

test("each place shows the picture of its own time when the playhead rests, in single frames and in films", async () => {
  // At the playhead only one place has begun, so the other's player is made for this frame and called back at once.
  expect(numbersIn((await App.FrameStep.frameOf("C1", 1.1))!)).toEqual([33, 18]);
  App.Engine.seek(1);
  await expect.poll(shown).toEqual([30, 15]);
  App.Engine.seek(45 / 30);
  await expect.poll(shown).toEqual([45, 30]);
  expect(numbersIn((await App.FrameStep.frameOf("C1", 40 / 30))!)).toEqual([40, 25]);

  const release = App.Engine.holdExport();
  App.FrameStep.openDecoders();
  const film: number[][] = [];
  for (const frame of [14, 15, 16, 59, 60]) {
    App.state.time = frame / 30;
    await App.FrameStep.prepareFrame();
    film.push(shown());
  }
  App.FrameStep.closeDecoders();
  release();
  expect(film.map(([first]) => first)).toEqual([14, 15, 16, 59, 0]);
  expect(film.map(([, second]) => second)).toEqual([0, 0, 1, 44, 45]);
});

test("a frame waits for no film that nobody sees, but for hidden mattes", async () => {
  const layers = App.project.layers;
  const decoded = async () => {
    App.FrameStep.openDecoders();
    await App.FrameStep.prepareFrame();
    const { dec, seek } = App.FrameStep.decStats;
    App.FrameStep.closeDecoders();
    return dec + seek;
  };
  App.state.time = 1;
  expect(await decoded()).toBe(2);
  layers[0]!.visible = false;
  expect(await decoded()).toBe(1);
  layers[1]!.visible = false;
  expect(await decoded()).toBe(0);
  const title = App.Project.addLayer("solid");
  title.matte = { src: layers[1]!.id, mode: "alpha" };
  expect(await decoded()).toBe(1);
});

test("a reversed clip shows each place its own picture", async () => {
  clip().reverse = true;
  expect(await App.VideoReverse.build(clip())).toBe(true);
  App.Engine.seek(1);
  await App.FrameStep.settle();
  const [first, second] = shown();
  expect(second! - first!).toBe(15);
});

test("both places play and sound at their own time, and further players are freed when nobody needs them", async () => {
  const elements = () => allRuntimes().flatMap(({ video }) => video ?? []);
  App.Engine.seek(0.6);
  await expect.poll(() => elements().length).toBe(2);
  App.Engine.play();
  await expect.poll(() => elements().every(({ paused }) => !paused)).toBe(true);
  await expect.poll(() => allRuntimes().filter(({ gain }) => gain && gain.gain.value > 0.9).length).toBe(2);
  await expect.poll(() => App.state.time).toBeGreaterThan(1);
  const [one, other] = elements().map(({ currentTime }) => currentTime);
  expect(Math.abs(one! - other!)).toBeGreaterThan(0.3);
  expect(Math.abs(one! - other!)).toBeLessThan(0.7);
  App.Engine.pause();
  expect(elements().every(({ paused }) => paused)).toBe(true);
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  App.project.layers.length = 1;
  App.Engine.seek(1);
  vi.advanceTimersByTime(5000);
  vi.useRealTimers();
  expect(elements().length).toBe(1);
});
