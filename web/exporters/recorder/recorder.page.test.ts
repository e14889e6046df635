import { UI } from "../../ui/api";
import "../../model";
import "../../engine";
import "../../layers";
import "..";
import { afterEach, expect, test, vi } from "vitest";
import { numberIn } from "../../../tests/counter";
import { App } from "../../core/app";
import { openFilm } from "../../engine/film";
import { Renderer } from "../../engine/renderer/api";
import { clip, importCounter, open } from "../video/test-kit";

afterEach(() => {
  vi.restoreAllMocks();
  Reflect.deleteProperty(navigator, "deviceMemory");
});

function record() {
  const options = { noAudio: true, format: "webm" };
  const context = { comp: App.project.comp, options, onProgress: () => {}, signal: null };
  return App.reg.exporters.get("video")!.run(context);
}

test("a recorded film begins with its freeze frame, even if that comes slowly from the disk", async () => {
  UI.toast = () => {};
  await importCounter();
  open(18);
  const stills = [0, 1, 2].map((i) => clip({ start: i / 5, dur: 0.2 }));
  for (const [i, { data }] of stills.entries()) Object.assign(data, { freeze: true, freezeAt: i + 1 });
  App.Project.reinitAllMedia();
  const [first] = stills;
  await vi.waitFor(() => expect(stills.every(({ rt }) => rt.freezeCanvas)).toBe(true));
  Object.defineProperty(navigator, "deviceMemory", { value: 1e-9, configurable: true });
  App.Engine.seek(0.35);
  await vi.waitFor(() =>
    expect([first!.rt.freezeCanvas, !first!.rt.freezeStored]).toEqual([undefined, false]),
  );

  const { createImageBitmap: read } = window;
  vi.spyOn(window, "createImageBitmap").mockImplementation(async (...given: unknown[]) => {
    if (given[0] === first!.rt.freezeStored!.file) await new Promise((done) => setTimeout(done, 500));
    return Reflect.apply(read, window, given);
  });
  const { blob } = await record();
  const film = await openFilm(URL.createObjectURL(blob!));
  expect(numberIn((await film.at(0))!)).toBe(30);
  film.close();
});

test("a recorded film is equally sharp from its first picture to its last", async () => {
  open(6);
  const drawn = new Set<boolean>();
  const { render } = Renderer;
  vi.spyOn(Renderer, "render").mockImplementation((...what) => {
    if (App.Engine.exporting) drawn.add(Renderer.isBrief);
    render(...what);
  });
  await record();
  expect(drawn.size).toBe(1);
});
