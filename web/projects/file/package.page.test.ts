import { beforeEach, expect, test, vi } from "vitest";
import { App } from "../../core/app";
import type { SavedPicture } from "../../core/saved-picture";
import type { ProjectJSON } from "../../model/project/api";
import { addMedium, clipFile, fresh, paint, painted, pictureFile, said } from "./test-kit";

const { Project, Media, ProjectFile, Zip } = App;
const file = (blob: Blob, name = "phim.kivrel") => new File([blob], name);

beforeEach(fresh);

async function documentOf(blob: Blob): Promise<ProjectJSON> {
  return JSON.parse(await (await Zip.read(blob)).text("project.json"));
}

test("an empty project is a package of one entry", async () => {
  const { entries, mediaEntries } = await ProjectFile.buildPackage();
  expect([entries.map(({ name }) => name), mediaEntries]).toEqual([["project.json"], []]);
});

test("media and drawings stand beside the document, byte for byte; the open project stays as it was", async () => {
  await addMedium(new File([await clipFile()], "Cảnh 1.MP4"));
  await addMedium(new File([await pictureFile()], "ảnh.longname", { type: "image/png" }));
  await addMedium(new File([await pictureFile()], "mất.png"));
  Object.assign(Media.get("m3")!, { missing: true, file: undefined, url: undefined });
  const inner = Project.withComp(Project.createComp(), () => Project.addLayer("drawing"));
  const outer = Project.addLayer("drawing");
  paint(outer, 1);
  const before = JSON.stringify({ ...Project.toJSON(), savedAt: 0 });

  const { blob, mediaEntries, entries } = await ProjectFile.buildPackage();
  expect(JSON.stringify({ ...Project.toJSON(), savedAt: 0 })).toBe(before);
  expect(entries.map(({ name }) => name)).toEqual([
    "project.json",
    "media/m1.mp4",
    "media/m2",
    `drawings/${outer.id}.png`,
    `drawings/${inner.id}.png`,
  ]);
  const json = await documentOf(blob);
  expect(json).toMatchObject({ format: "Selvaro", package: { format: "svl", version: 1, app: App.version } });
  expect(json.media).toMatchObject([
    { asset: "media/m1.mp4", mime: "video/mp4", fileName: "Cảnh 1.MP4", thumb: /^data:image/ },
    { asset: "media/m2", mime: "image/png" },
    { missing: true },
  ]);
  expect(json.media?.[2]).not.toHaveProperty("asset");
  expect(json.layers[0]?.data.png).toBe(`@asset:drawings/${outer.id}.png`);
  const { offset, size } = mediaEntries[0]!;
  const clip = new Uint8Array(await (await clipFile()).arrayBuffer());
  expect(new Uint8Array(await blob.slice(offset, offset + size).arrayBuffer())).toEqual(clip);
});

test("a package opens as it was saved, and what was painted on a drawing still loading is saved with it", async () => {
  await addMedium(new File([await clipFile()], "clip.mp4"));
  Project.addMedia(Media.get("m1")!);
  paint(Project.addLayer("drawing", { name: "Nét" }), 1);
  const { blob } = await ProjectFile.buildPackage();
  Project.newProject();
  expect(await ProjectFile.openFile(file(blob))).toBe(true);
  const drawing = () => App.project.layers.find(({ type }) => type === "drawing")!;
  paint(drawing(), 2, "#00f");
  const again = await ProjectFile.buildPackage();
  expect(await ProjectFile.openFile(file(again.blob))).toBe(true);
  await ProjectFile.settled();
  expect([painted(drawing(), 1), painted(drawing(), 2)]).toEqual(["255,0,0,255", "0,0,255,255"]);
  const { file: medium, missing, thumb } = Media.get("m1")!;
  expect([medium?.size, missing]).toEqual([(await clipFile()).size, false]);
  expect(thumb).toMatch(/^data:image/);
  expect(said()).toContain("Đã mở phim.kivrel (1 media)");
});

/** Returns a project file that contains only this document. */
async function pack(json: object): Promise<File> {
  return file((await Zip.build([{ name: "project.json", text: JSON.stringify(json) }])).blob);
}

test("pictures that are absent or lie on other servers leave an empty drawing, and nobody is called", async () => {
  const layer = Project.addLayer("drawing");
  const json = Project.toJSON();
  const foreign = "https://example.com/theo-doi.png";
  const meta = { id: "m1", name: "a.png", kind: "image", thumb: foreign, url: foreign };
  const layers = ["@asset:drawings/L9.png", foreign].map((png, i) => {
    const data = { w: 8, h: 4, png };
    return { ...json.layers[0], id: `L${i + 1}`, row: `r${i}`, data };
  });
  await ProjectFile.openFile(await pack({ ...json, layers, media: [meta] }));
  await ProjectFile.settled();
  expect(App.project.layers.map((one) => painted(one, 0))).toEqual(["0,0,0,0", "0,0,0,0"]);
  expect([Media.get("m1")?.thumb, Media.get("m1")?.url]).toEqual([undefined, undefined]);
  expect(said()).toEqual([
    "Đã mở phim.kivrel (1 media)",
    expect.stringMatching(/^Tệp "phim.kivrel" bị hỏng, thiếu hình của lớp /),
  ]);
  expect(layer.id).toBe("L1");
});

test("on tablets videos and sounds of a package are held in memory, up to a size", async () => {
  await addMedium(new File([await clipFile()], "clip.mp4"));
  await addMedium(new File([await pictureFile()], "picture.png"));
  const { blob } = await ProjectFile.buildPackage();
  const reads: string[] = [];
  const read = Zip.read;
  vi.spyOn(Zip, "read").mockImplementation(async (source) => {
    const zip = await read(source);
    const bytes = (name: string) => zip.bytes(name).finally(() => reads.push(name));
    return { ...zip, bytes };
  });
  App.Touch = { on: true } as never;
  await ProjectFile.openFile(file(blob));
  App.Touch = undefined;
  vi.restoreAllMocks();
  expect(reads).toEqual(["media/m1.mp4"]);
  expect(await Media.get("m1")!.file!.slice(4, 8).text()).toBe("ftyp");
});

test("a layer of a missing plugin keeps its picture through opening and merging, and is saved again", async () => {
  const log = vi.spyOn(console, "warn").mockImplementation(() => {});
  App.registerLayerType({ ...App.reg.layerTypes.get("drawing")!, id: "later" });
  const layer = Project.addLayer("later");
  paint(layer, 1);
  const { blob } = await ProjectFile.buildPackage();
  const picture = await (Project.toJSON().layers[0]!.data.png as SavedPicture).file();
  const png = await App.util.dataAddress(picture);
  App.reg.layerTypes.remove("later");
  expect(await ProjectFile.openFile(file(blob))).toBe(true);
  expect([Project.allLayers(), Project.toJSON().layers[0]!.data.png]).toEqual([[], png]);
  await Media.importFiles([file(blob)]);
  const again = await ProjectFile.buildPackage();
  expect(again.entries.map(({ name }) => name)).toEqual([
    "project.json",
    `drawings/${layer.id}.png`,
    expect.stringMatching(/^drawings\/L\d+.png/),
  ]);
  log.mockRestore();
});
