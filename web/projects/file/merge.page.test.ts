import { beforeEach, expect, test } from "vitest";
import { App } from "../../core/app";
import type { Layer } from "../../core/records";
import type { CompItem } from "../../model/media-item";
import type { ProjectJSON, SavedLayer } from "../../model/project/api";
import { addMedium, clipFile, fresh, paint, painted, said } from "./test-kit";

import.meta.glob("../../plugins/*/*/refs.ts", { eager: true });
// This plugin needs the drawing module, so it is loaded after the other imports.
await import("../../plugins/rig/ik");

const { Project, Media, ProjectFile, Zip } = App;

beforeEach(fresh);

/** Returns a project file whose main composition shows a video, a drawing and a nested composition. */
async function makeFile(): Promise<File> {
  await addMedium(new File([await clipFile()], "clip.mp4"));
  Project.addMedia(Media.get("m1")!);
  paint(Project.addLayer("drawing"), 1);
  const compId = Project.createComp({ name: "Trong" });
  Project.withComp(compId, () => Project.addLayer("solid", { name: "Nền" }));
  Project.addLayer("comp", { compId });
  return new File([(await ProjectFile.buildPackage()).blob], "Phim.svl");
}

const importIt = async (file: File) => (await Media.importFiles([file]))[0] as CompItem;
const layersOf = (id: string) => Project.getCompData(id)!.layers;
const ofType = (id: string, type: string) => layersOf(id).find((layer) => layer.type === type)!;

test("a file imported twice gives two compositions of their own and its media once; undo leaves the media", async () => {
  const file = await makeFile();
  Project.newProject();
  const first = await importIt(file);
  const again = await importIt(file);
  expect(first).toMatchObject({ kind: "comp", name: "Phim", compId: first.id });
  expect(said()).toEqual([
    'Đã nhập "Phim.svl" thành bố cục "Phim" (+1 bố cục lồng) • media: 1 mới',
    'Đã nhập "Phim.svl" thành bố cục "Phim" (+1 bố cục lồng) • media: 0 mới, 1 dùng lại',
  ]);
  expect(Media.list()).toMatchObject([{ group: "Phim.kivrel", name: "clip.mp4" }]);
  expect(Media.groupComp("Phim.kivrel")).toBe(again.id);
  await ProjectFile.settled();
  const ids = Project.allLayers().map(({ id }) => id);
  expect([ids.length, new Set(ids).size]).toEqual([8, 8]);
  for (const { id } of [first, again]) {
    expect(layersOf(id).map(({ type }) => type)).toEqual(["comp", "drawing", "video"]);
    expect(layersOf(ofType(id, "comp").data.compId!)[0]?.name).toBe("Nền");
    expect(painted(ofType(id, "drawing"), 1)).toBe("255,0,0,255");
  }
  expect(ofType(first.id, "comp").data.compId).not.toBe(ofType(again.id, "comp").data.compId);
  App.History.undo();
  expect(Media.groupComp("Phim.kivrel")).toBe(first.id);
  App.History.undo();
  expect([Project.allComps().length, Media.list().length]).toEqual([1, 1]);
});

test("a medium that differs only in its last bytes is another one; an absent one finds its namesake", async () => {
  const clip = await clipFile();
  const other = new File([clip.slice(0, -1), "?"], "clip.mp4");
  const file = await makeFile();
  Project.newProject();
  await addMedium(other);
  const json = JSON.parse(await (await Zip.read(file)).text("project.json")) as ProjectJSON;
  const lost = {
    ...json,
    media: [
      { ...json.media![0]!, asset: undefined },
      { ...json.media![0]!, id: "m2", name: "b.mp4" },
    ],
  };
  const text = JSON.stringify(lost);
  await importIt(file);
  await importIt(new File([(await Zip.build([{ name: "project.json", text }])).blob], "Mất.kivrel"));
  expect(Media.list().map(({ id, name, missing }) => [id, name, missing])).toEqual([
    ["m1", "clip.mp4", false],
    ["m2", "clip.mp4", false],
    ["m3", "b.mp4", true],
  ]);
});

test("what is no project is refused by name", async () => {
  const foreign = await Zip.build([{ name: "project.json", text: '{"format":"Khác"}' }]);
  await Media.importFiles([new File(["{}"], "a.kivrel"), new File([foreign.blob], "b.svl")]);
  expect(said().join(". ")).toBe(
    "Không nhập được a.kivrel: Tệp không phải gói .kivrel / .svl. " +
      "Không nhập được b.svl: Tệp không phải dự án Selvaro",
  );
});

type Raw = Partial<SavedLayer> & Record<string, unknown>;

/** Merges a document with L1, L2 and these layers into a project that has layers with the same ids. */
function merge(...layers: Raw[]) {
  for (let i = 0; i < 4; i++) Project.addLayer("null");
  const plain = Project._ser(App.project.layers[0]!);
  const all = [{ id: "L1" }, { id: "L2" }, ...layers].map((one) => ({ ...plain, row: one.id, ...one }));
  const json = { ...Project.toJSON(), layers: all } as ProjectJSON;
  const { compId, idMap } = ProjectFile.mergeComps(json, new Map([["m1", "m7"]]), { name: "x" });
  return {
    merged: layersOf(compId).slice(2) as (Layer & Record<string, never>)[],
    compId,
    id: (old: string) => idMap.get(old),
  };
}

test("every reference follows its layer, and one whose target did not come along goes", () => {
  const key = { id: "k1", t: 0, v: 1, mb: "b1" };
  const { merged, compId, id } = merge(
    { id: "L3", type: "không có", parent: null },
    {
      id: "L4",
      parent: "L1",
      matte: { src: "L2", mode: "alpha" },
      ik: { on: true, upper: "L1", end: null, target: "L9", tip: null, flip: false },
      bone: { s: "L2" },
    },
    {
      id: "L5",
      parent: "L3",
      matte: { src: "L9", mode: "alpha" },
      ik: { on: true, upper: "L9", end: null, target: "L1", tip: null, flip: false },
      ikLower: "L4",
    },
    {
      id: "L6",
      motion: { on: true, src: { layerId: "L9" } },
      links: [{ amp: "L1" }, { amp: "L9" }, { prop: "x" }] as never,
    },
    {
      id: "L7",
      wb: { hl: { id: "L2" }, ch: { media: "m1" } },
      rig: { parts: { dau: "L1" } },
    },
    {
      id: "L8",
      mblk: [{ id: "b1" }],
      mstr: { tr: [{ c: "C1", l: "L8", blk: "b1" }] },
      keys: { opacity: [key] },
    },
  );
  const [a, b, c, d, e] = merged as unknown as Record<string, unknown>[];
  expect(merged.map((layer) => layer.id)).toEqual(["L4", "L5", "L6", "L7", "L8"].map(id));
  expect(a).toMatchObject({
    parent: id("L1"),
    matte: { src: id("L2") },
    ik: { upper: id("L1"), target: null },
    bone: { s: id("L2") },
  });
  ProjectFile.remapBoneRefs(merged[0]!, new Map([[id("L2")!, "L99"]]));
  expect(a!.bone).toEqual({ s: "L99" });
  // Layers of unknown types are kept, although the program can't show them.
  expect(b).toMatchObject({ parent: id("L3"), ikLower: id("L4") });
  expect([b!.matte, b!.ik]).toEqual([undefined, undefined]);
  expect(c).toMatchObject({ motion: { on: false }, links: [{ amp: id("L1") }, { prop: "x" }] });
  expect(d).toMatchObject({
    wb: { hl: { id: id("L2") }, ch: { media: "m7" } },
    rig: { parts: { dau: id("L1") } },
  });
  const block = (e!.mblk as { id: string }[])[0]!.id;
  expect(block).not.toBe("b1");
  expect(e).toMatchObject({
    mstr: { tr: [{ c: compId, l: id("L8"), blk: block }] },
    keys: { opacity: [{ mb: block }] },
  });
});

test("compositions of older files get their duration from what they hold, others keep what they say", () => {
  const json = Project.toJSON();
  const merged = (autoFit?: boolean) => {
    const comp = { ...json.comp, autoFit } as typeof json.comp;
    if (autoFit === undefined) delete (comp as { autoFit?: boolean }).autoFit;
    return ProjectFile.mergeComps({ ...json, comp }, new Map(), { name: "x" }).comp.autoFit;
  };
  expect([merged(), merged(false), merged(true)]).toEqual([true, false, true]);
});
