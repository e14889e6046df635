import { beforeEach, expect, test, vi } from "vitest";
import { App } from "../../../core/app";
import type { Layer, MediaItem } from "../../../core/records";
import {
  addMedium,
  clipFile,
  folder,
  fresh,
  onDisk,
  paint,
  painted,
  pictureFile,
  said,
} from "../../../projects/file/test-kit";
import "../../characters/switch-layer";
import ".";

const { Project, Media, LayerClip, History } = App;

beforeEach(fresh);

const film = async (name = "phim.mp4") => addMedium(new File([await clipFile()], name));
const picture = async (name: string) => addMedium(new File([await pictureFile(), name], name));
const show = (type: string, fields: Record<string, unknown>) => Project.addLayer(type, fields);
const within = <T>(id: string, work: () => T) => Project.withComp(id, work);

/** Adds layers that refer to media and compositions in all possible ways. */
async function fill(): Promise<Layer[]> {
  const [a, b] = [await film(), await picture("hình.png")] as [MediaItem, MediaItem];
  const [outer, inner] = [Project.createComp({ name: "Ngoài" }), Project.createComp({ name: "Trong" })];
  within(inner, () => show("image", { mediaId: b.id }));
  within(outer, () => {
    show("comp", { compId: inner });
    paint(show("drawing", {}), 3);
  });
  const items = [{ mediaId: b.id, name: "hình" }];
  return [
    show("video", { mediaId: a.id }),
    show("comp", { compId: outer }),
    show("switch", { data: { w: 8, h: 4, index: 0, items } }),
  ];
}

async function paste(): Promise<Layer[]> {
  const before = new Set(App.project.layers);
  App.runCommand("layer.paste");
  await vi.waitFor(() => expect(App.project.layers.some((layer) => !before.has(layer))).toBe(true));
  return App.project.layers.filter((layer) => !before.has(layer));
}

/** Returns the names of the media and compositions that the pasted layers show, and the colour of their drawing. */
function seen(layers: readonly Layer[]) {
  const [clip, host, change] = ["video", "comp", "switch"].map((type) =>
    layers.find((layer) => layer.type === type),
  );
  const outer = Project.getCompData(host!.data.compId)!;
  const drawing = outer.layers.find(({ type }) => type === "drawing")!;
  const inner = Project.getCompData(outer.layers.find(({ type }) => type === "comp")!.data.compId)!;
  const [item] = change!.data["items"] as { mediaId: string }[];
  const media = [clip!.data.mediaId, inner.layers[0]!.data.mediaId, item!.mediaId];
  return [...media.map((id) => Media.get(id)?.name), outer.comp.name, inner.comp.name, painted(drawing, 3)];
}
const ALL = ["phim.mp4", "hình.png", "hình.png", "Ngoài", "Trong", "255,0,0,255"];

test("layers from another project bring what they show, once and in one step", async () => {
  LayerClip.copy(await fill());
  Project.newProject();
  await picture("khác.png");
  const first = await paste();
  await App.ProjectFile.settled();
  expect(seen(first)).toEqual(ALL);
  const names = () => Media.list().map(({ name }) => name);
  expect([names(), App.project.comps.size, History.undoStack.length]).toEqual([
    ["khác.png", "phim.mp4", "hình.png"],
    3,
    1,
  ]);
  expect(seen(await paste())).toEqual(ALL);
  expect([names().length, App.project.comps.size]).toEqual([3, 3]);

  History.undo();
  History.undo();
  expect([App.project.layers.length, App.project.comps.size]).toEqual([0, 1]);
  // Two quick pastes wait for the same media.
  App.runCommand("layer.paste");
  App.runCommand("layer.paste");
  await vi.waitFor(() => expect(App.project.layers.length).toBe(6));
  await App.ProjectFile.settled();
  const halves = [App.project.layers.slice(0, 3), App.project.layers.slice(3)];
  expect([...halves.map(seen), names().length, App.project.comps.size]).toEqual([ALL, ALL, 3, 3]);
  await picture("mới.png");
  expect(seen(App.project.layers)).toEqual(ALL);
});

test("a film that can't be read any more is missed under a number of its own, and importing it mends the clip", async () => {
  const source = await addMedium(await onDisk("C0001.mp4", await clipFile()));
  LayerClip.copy([show("video", { mediaId: source.id })]);
  Project.newProject();
  const other = new File([await clipFile(), "khác"], "C0001.mp4");
  const own = await addMedium(other);
  await folder.removeEntry("C0001.mp4");
  said();
  const [clip] = await paste();
  const missing = Media.get(clip!.data.mediaId)!;
  expect([missing === own, missing.missing, said()[0]]).toEqual([
    false,
    true,
    expect.stringContaining('"C0001.mp4"'),
  ]);
  expect((await paste())[0]!.data.mediaId).toBe(missing.id);
  await film("C0001.mp4");
  expect([missing.missing, Media.list().length, own.file!.size]).toEqual([false, 2, other.size]);
});

test("in the same project, opened again, nothing comes twice; what was changed since comes as it was copied", async () => {
  LayerClip.copy(await fill());
  const { blob } = await App.ProjectFile.buildPackage();
  const open = () => App.ProjectFile.openFile(new File([blob], "a.kivrel"));
  await open();
  await App.ProjectFile.settled();
  const names = () => [...App.project.comps.values()].map(({ comp }) => comp.name);
  expect(seen(await paste())).toEqual(ALL);
  expect([names(), Media.list().length]).toEqual([["Bố cục 1", "Ngoài", "Trong"], 2]);

  await open();
  await App.ProjectFile.settled();
  paint(Project.getCompData("C2")!.layers.find(({ type }) => type === "drawing")!, 3, "#00f");
  const pasted = await paste();
  await App.ProjectFile.settled();
  expect(seen(pasted)).toEqual(ALL);
  expect(names()).toEqual(["Bố cục 1", "Ngoài", "Trong", "Ngoài"]);
});

test("what was deleted after the copy comes back with the paste", async () => {
  const layers = await fill();
  const parent = show("null", {});
  layers[0]!.parent = parent.id;
  LayerClip.cut(layers);
  App.edit("Xóa", () => Project.removeComp("C2"));
  for (const { id } of Media.list()) Media.remove(id);
  expect([App.project.comps.size, Media.list().map(({ name }) => name)]).toEqual([2, ["hình.png"]]);
  const pasted = await paste();
  await App.ProjectFile.settled();
  expect(seen(pasted)).toEqual(ALL);
  expect(pasted.find(({ type }) => type === "video")!.parent).toBe(parent.id);
  expect(App.project.comps.size).toBe(3);
});
