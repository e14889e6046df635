import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { App } from "../../../core/app";
import { addMedium, clipFile, fresh, paint } from "../../file/test-kit";
import { Projects } from "../api";
import "..";
import { attach } from "../session";
import { database, STORES } from "../shelf/writing";
import { convertChangedLayers } from "./ahead";
import { endWorker } from "./beside";
import { MIN_WORKER_LENGTH } from "./document";

const { Project } = App;
Object.defineProperty(navigator, "webdriver", { get: () => false });

const LAYERS = 40;
const put = vi.spyOn(IDBObjectStore.prototype, "put");

/** Opens a project whose document is long. */
beforeEach(async () => {
  await fresh();
  Object.assign(Projects, { hideHome: vi.fn(), _warned: false });
  App.Projects = Projects;
  await database.transact(STORES, "readwrite", (all) => {
    for (const name of STORES) all.objectStore(name).clear();
  });
  Project.newProject();
  attach(null, true);
  await addMedium(new File([await clipFile()], "a.mp4", { type: "video/mp4" }));
  App.edit("Chữ", () => {
    for (let i = 0; i < LAYERS; i++)
      Project.addLayer("text").data.text = "chữ ".repeat(MIN_WORKER_LENGTH / LAYERS / 3);
  });
  const drawing = Project.addLayer("drawing");
  drawing.rt.strokeLog = [{ id: "s1", e: 0, c: "#000000", w: 4, a: 1, p: [1, 2, 3.5, 4] }];
  paint(drawing, 1);
  put.mockClear();
});

afterEach(endWorker);

const storedDocument = (): Promise<string> =>
  database.run<string>("json", "readonly", (store) => store.get(Projects.current!));

const layersNow = () => JSON.parse(JSON.stringify(Project.toJSON().layers));

/** Returns the stored layers, and the value that is stored in place of the drawing's picture. */
async function storedLayers() {
  const { layers } = JSON.parse(await storedDocument());
  const picture = layers[0].data.png;
  return { layers, picture };
}

const writesOfThePage = () => put.mock.contexts.map((store) => (store as IDBObjectStore).name);

test("a long document is stored beside the page, each time as it is by then", async () => {
  const check = async () => {
    expect(await Projects.save()).toBe(true);
    const { layers, picture } = await storedLayers();
    const now = layersNow();
    now[0].data.png = picture;
    expect(picture).toBe(`@asset:drawings/${now[0].id}.png`);
    expect(layers).toEqual(now);
  };
  App.markDirty();
  await check();
  App.edit("Tên", () => void (App.project.layers[3]!.name = "Đổi"));
  await check();
  App.History.undo();
  await check();
  App.edit("Xóa", () => Project.removeLayers([App.project.layers[5]!.id]));
  await check();
  expect(writesOfThePage()).toEqual([]);
});

test("what is stored is one moment, also when the user goes on while it is written ahead", async () => {
  const ends = (layers: { name: string }[]) => [layers.at(1)!.name, layers.at(-1)!.name];
  const rename = (name: string) =>
    App.edit("Tên", () => {
      for (const layer of [App.project.layers.at(1)!, App.project.layers.at(-1)!]) layer.name = name;
    });
  const ahead = convertChangedLayers();
  for (const name of ["một", "hai", "ba"]) {
    rename(name);
    const saved = Projects.save();
    await new Promise((resolve) => setTimeout(resolve));
    rename("sau");
    await saved;
    const [first, last] = ends((await storedLayers()).layers);
    expect(first).toBe(last);
    expect([name, "sau"]).toContain(first);
  }
  await ahead;
  await Projects.save();
  expect(ends((await storedLayers()).layers)).toEqual(["sau", "sau"]);
});

test("where a worker can't be had, the page writes the document", async () => {
  const post = vi.spyOn(Worker.prototype, "postMessage").mockImplementation(function (this: Worker) {
    setTimeout(() => this.dispatchEvent(new Event("error", { cancelable: true })));
  });
  App.markDirty();
  expect(await Projects.save()).toBe(true);
  post.mockRestore();
  expect(writesOfThePage()).toContain("json");
  expect((await storedLayers()).layers.length).toBe(LAYERS + 1);
});
