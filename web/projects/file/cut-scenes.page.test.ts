import { beforeEach, expect, test, vi } from "vitest";
import { App } from "../../core/app";
import type { Layer } from "../../core/records";
import { ProjectFile } from "./api";
import { addMedium, clipFile, fresh, paint, painted } from "./test-kit";

const { History, Project } = App;

beforeEach(fresh);

const file = (blob: Blob) => new File([blob], "phim.kivrel");
const EMPTY = "0,0,0,0";

/** Creates a scene of drawings that are shown for two seconds each. */
function sceneOf(drawings: Layer[]): Layer {
  for (const [i, layer] of drawings.entries()) Object.assign(layer, { start: 2 * i, dur: 2 });
  return App.edit("Gộp", () => Project.precompose(drawings))!;
}

const cut = (clip: Layer, time: number): Layer => App.edit("Chia", () => Project.split(clip, time))!;

/** Makes a part of a cut scene longer, and returns the drawings in it. */
async function grow({ id }: Layer, dur: number): Promise<Layer[]> {
  App.edit("Kéo", () => Object.assign(App.getLayer(id)!, { dur }));
  const { layers } = Project.getCompData(App.getLayer(id)!.data.compId)!;
  await Promise.all(layers.map(({ rt }) => rt.loading));
  return layers;
}

/** For each drawing, the places that are painted among the first four. */
const marks = (layers: readonly Layer[]) =>
  layers.map((layer) => [0, 1, 2, 3].filter((x) => painted(layer, x) !== EMPTY).join("")).sort();

const hiddenLayers = () => Project.storedLayers().filter((layer) => !Project.allLayers().includes(layer));

test("what a cut has taken comes back as it was then, whatever was painted on its copies since", async () => {
  const [first, last] = [Project.addLayer("drawing"), Project.addLayer("drawing")];
  paint(first, 0);
  paint(last, 1);
  const scene = sceneOf([first, last]);
  const second = cut(scene, 2);
  const [rest] = Project.getCompData(second.data.compId)!.layers;
  paint(rest!, 2);
  paint(first, 3);
  expect(marks(await grow(scene, 4))).toEqual(["03", "1"]);
  History.undo();
  History.undo();
  expect(marks(Project.getCompData(App.getLayer(scene.id)!.data.compId)!.layers)).toEqual(["03", "1"]);
  cut(App.getLayer(scene.id)!, 2);
  expect(marks(await grow(scene, 4))).toEqual(["03", "1"]);
});

test("a drawing that was painted on while it was loading comes back with both", async () => {
  const [first, last] = [Project.addLayer("drawing"), Project.addLayer("drawing")];
  paint(last, 1);
  const scene = sceneOf([first, last]);
  const { blob } = await ProjectFile.buildPackage();
  await ProjectFile.openFile(file(blob));
  const loading = App.findLayer(last.id)!;
  expect(loading.rt.loading).toBeTruthy();
  paint(loading, 2);
  cut(App.getLayer(scene.id)!, 2);
  expect(marks(await grow(scene, 4))).toEqual(["", "12"]);
});

test("drawings that cut scenes keep aside are saved once, and only read when the project is opened", async () => {
  const drawings = [0, 1, 2, 3].map((x) => {
    const layer = Project.addLayer("drawing");
    paint(layer, x);
    layer.rt.strokeLog = [{ id: `nét ${x}`, e: 0, c: "#ff0000", w: 4, a: 1, p: [1, 1, 2, 2] }];
    return layer;
  });
  const scene = sceneOf(drawings);
  let part = scene;
  for (const time of [2, 4, 6]) {
    App.edit("Tên", () => void (Project.getCompData(part.data.compId)!.layers[0]!.name = `lúc ${time}`));
    part = cut(part, time);
  }
  for (const again of [false, true]) {
    expect(hiddenLayers().length).toBeGreaterThan(4);
    expect(hiddenLayers().filter(({ rt }) => "canvas" in rt)).toEqual([]);
    const { blob, entries } = await ProjectFile.buildPackage();
    expect(entries).toHaveLength(1 + drawings.length);
    const text = await (await App.Zip.read(blob)).text("project.json");
    expect(text.match(/"nét \d"/g)).toHaveLength(drawings.length);
    if (again) break;
    const decode = vi.spyOn(window, "createImageBitmap");
    await ProjectFile.openFile(file(blob));
    await ProjectFile.settled();
    expect(decode).toHaveBeenCalledTimes(drawings.length);
    decode.mockRestore();
  }
  const back = await grow(scene, 8);
  expect(marks(back)).toEqual(["0", "1", "2", "3"]);
  expect(back.map(({ rt }) => rt.strokeLog![0]!.id).sort()).toEqual(["nét 0", "nét 1", "nét 2", "nét 3"]);
});

test("a film that a cut scene keeps aside has no player until it comes back", async () => {
  await addMedium(new File([await clipFile()], "a.mp4", { type: "video/mp4" }));
  const films = [0, 2].map((start) =>
    Object.assign(Project.addMedia(App.Media.get("m1")!)!, { start, dur: 2 }),
  );
  const scene = App.edit("Gộp", () => Project.precompose(films))!;
  cut(scene, 2);
  const players = () => hiddenLayers().filter(({ rt }) => rt.video).length;
  expect([hiddenLayers().filter(({ type }) => type === "video").length, players()]).toEqual([2, 0]);
  Project.reinitAllMedia();
  History.undo();
  History.redo();
  expect(players()).toBe(0);
  const { blob } = await ProjectFile.buildPackage();
  await ProjectFile.openFile(file(blob));
  expect(players()).toBe(0);
  expect((await grow(scene, 4)).map(({ rt }) => Boolean(rt.video))).toEqual([true, true]);
});
