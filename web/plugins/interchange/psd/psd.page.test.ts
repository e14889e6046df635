import "../../../model";
import "../../../engine";
import "../../../layers";
import "../../../ui";
import "../../characters/auto-rig";
import "../../shapes/masks";
import "../../effects/grade";
import { getLayerImageData, type Layer as Node, type Psd, readPsd, writePsd } from "ag-psd";
import { beforeEach, describe, expect, test, vi } from "vitest";
import { ascii, join, type Part, u32 } from "../../../engine/mp4/test-kit";
import "./index";
import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { Media } from "../../../engine/media/api";
import { Renderer } from "../../../engine/renderer/api";
import { defaultComp } from "../../../model/comp";
import { UI } from "../../../ui/api";
import { PSD, PsdExport } from "../psd-api";
import { pack } from "./export/pack";
import { durationOf } from "./import/dialog";
import { picturesIn, readDocument, uniqueNames } from "./import/read";

const toast = vi.fn();
UI.toast = toast;

const SIZE = { width: 40, height: 20 };

beforeEach(() => {
  App.project.replace([{ comp: { ...defaultComp(), ...SIZE, id: "C1" }, layers: [] }], "C1");
  App.state.time = 0;
  Media.reset();
  App.History.clear();
  toast.mockClear();
});

/** A node filled with one colour. */
function box(
  name: string,
  [left, top, width, height]: number[],
  colour: number[],
  more: Partial<Node> = {},
): Node {
  const data = Uint8ClampedArray.from({ length: width! * height! * 4 }, (_, i) => colour[i % 4]!);
  const bounds = { left, top, right: left! + width!, bottom: top! + height! };
  return { name, ...bounds, imageData: { data, width: width!, height: height! }, ...more };
}
const [RED, GREEN, BLUE] = [
  [255, 0, 0, 255],
  [0, 255, 0, 255],
  [0, 0, 255, 255],
];

function fileOf(children: Node[], name = "nv.psd", more: Partial<Psd> = {}): File {
  const imageData = box("", [0, 0, 40, 20], BLUE!).imageData;
  return new File([writePsd({ ...SIZE, imageData, children, ...more }, { psb: /b$/i.test(name) })], name);
}

/** Imports the way a user does, with these things changed in the dialog. */
async function bring(file: File, change: Partial<Record<string, boolean | string>> = {}, button = "Nhập") {
  const done = Media.importFiles([file]);
  await vi.waitFor(() => expect(document.querySelector("#psd-mode")).not.toBeNull());
  for (const [id, value] of Object.entries(change)) {
    const input = document.querySelector<HTMLInputElement>(`#psd-${id}`)!;
    if (typeof value === "boolean") {
      if (input.checked !== value) input.click();
    } else input.value = value!;
  }
  const buttons = [...document.querySelectorAll<HTMLButtonElement>(".dlg-foot .btn")];
  buttons.find(({ textContent }) => textContent === button)!.click();
  await done;
}

function colourAt(x: number, y: number, t = 0): number[] {
  const ctx = new OffscreenCanvas(App.project.comp.width, App.project.comp.height).getContext("2d")!;
  Renderer.render(ctx as unknown as CanvasRenderingContext2D, t);
  return [...ctx.getImageData(x, y, 1, 1).data];
}
async function loaded(): Promise<void> {
  const ready = App.Project.allLayers().map((layer) => App.layerType(layer)?.whenReady?.(layer));
  await Promise.all(ready);
}
const inside = (layer: Layer | undefined) => App.Project.getCompData(layer?.data.compId as string)!;

/** A document written by hand: the format puts the lowest layer first. */
function byHand(...names: string[]): File {
  const u16 = (n: number) => [n >> 8, n & 255];
  const record = (name: string): Part => {
    const text = [name.length, ...ascii(name)];
    while (text.length % 4) text.push(0);
    const channels = [0, 1, 2].flatMap((id) => [...u16(id), ...u32(3)]);
    const extra = [...u32(0), ...u32(0), ...text];
    const looks = [...ascii("8BIMnorm"), 255, 0, 0, 0, ...u32(extra.length)];
    return [...u32(0), ...u32(0), ...u32(1), ...u32(1), ...u16(3), ...channels, ...looks, ...extra];
  };
  const pixels = names.flatMap(() => [0, 0, 9, 0, 0, 9, 0, 0, 9]);
  const info = [...u16(names.length), ...names.flatMap((name) => [...record(name)]), ...pixels];
  if (info.length % 2) info.push(0);
  const layers = [...u32(info.length), ...info, ...u32(0)];
  const head = [
    ...ascii("8BPS"),
    ...u16(1),
    0,
    0,
    0,
    0,
    0,
    0,
    ...u16(3),
    ...u32(1),
    ...u32(1),
    ...u16(8),
    ...u16(3),
  ];
  return new File([join(head, u32(0), u32(0), u32(layers.length), layers, [0, 0, 1, 2, 3])], "tay.psd");
}

describe("reading", () => {
  test("the lowest layer comes first", async () => {
    const { children } = await readDocument(byHand("duoi", "giua", "tren"));
    expect(picturesIn(children).map(({ name }) => name)).toEqual(["duoi", "giua", "tren"]);
  });

  test("groups give their layers a path, and hide and fade them; what has no pixels is left out", () => {
    const eye = box("Mắt", [1, 2, 3, 4], RED!, { opacity: 0.5 });
    const group: Node = { name: "Đầu", opacity: 0.5, hidden: true, children: [eye, { name: "Màu" }] };
    const found = picturesIn([group, { children: [box("", [0, 0, 1, 1], RED!)] }]);
    expect(found).toMatchObject([
      { name: "Đầu/Mắt", left: 1, top: 2, hidden: true, opacity: 0.25 },
      { name: "Lớp/Lớp", hidden: false, opacity: 1 },
    ]);
  });

  test("names taken before get the first free number", () => {
    expect(uniqueNames(["A", "A", "A (2)", "A"])).toEqual(["A", "A (2)", "A (2) (2)", "A (3)"]);
  });

  test.each([
    ["", 10],
    ["0", 10],
    ["0.2", 0.5],
    ["2,5", 2.5],
  ])("a duration of %j is %s s", (text, seconds) => expect(durationOf(text)).toBe(seconds));

  test("what is no such document is named in the user's language", async () => {
    const log = vi.spyOn(console, "error").mockImplementation(() => {});
    await Media.importFiles([new File(["không phải"], "a.psd")]);
    expect(toast).toHaveBeenLastCalledWith(
      expect.stringContaining("tệp bị hỏng hoặc không phải PSD"),
      "error",
    );
    expect(log).toHaveBeenCalledOnce();
    log.mockRestore();
  });
});

describe("importing", () => {
  const document = () =>
    fileOf([
      box("Nền", [0, 0, 40, 20], GREEN!),
      {
        name: "Đầu",
        children: [box("Mắt", [10, 5, 4, 4], RED!), box("Mắt", [20, 5, 4, 4], BLUE!, { hidden: true })],
      },
    ]);

  test("makes one composition that looks like the document, as one undo step", async () => {
    await bring(document());
    const [host] = App.project.layers;
    const { comp, layers } = inside(host);
    expect([App.project.layers.length, comp.name, comp.width, comp.height]).toEqual([1, "nv", 40, 20]);
    expect(layers.map(({ name, visible }) => [name, visible])).toEqual([
      ["Đầu/Mắt (2)", false],
      ["Đầu/Mắt", true],
      ["Nền", true],
    ]);
    expect(Media.list().map(({ name, group }) => [name, group])[1]).toEqual(["nv.psd/Đầu/Mắt", "nv.psd"]);
    await loaded();
    expect([colourAt(12, 7), colourAt(21, 7), colourAt(9, 4)]).toEqual([RED, GREEN, GREEN]);
    App.History.undo();
    expect([App.project.layers.length, App.project.comps.size, Media.list().length]).toEqual([0, 1, 3]);
  });

  test("spreads the layers in the document's order, above the selected row", async () => {
    const own = App.Project.addLayer("solid", { name: "cũ" });
    App.Project.addLayer("solid", { name: "trên" });
    App.setSelection([own.id]);
    await bring(document(), { comp: false, hidden: false, dur: "20" });
    expect(App.project.layers.map(({ name }) => name)).toEqual(["trên", "Đầu/Mắt", "Nền", "cũ"]);
    expect([App.project.comp.duration, App.state.selection]).toEqual([20, []]);
  });

  test("puts the whole picture below the layers, hidden; alone it is visible", async () => {
    await bring(document(), { mode: "both" });
    expect(inside(App.project.layers[0]).layers.at(-1)).toMatchObject({ name: "PSD gộp", visible: false });
    await bring(document(), { mode: "flat", comp: false });
    expect(App.project.layers[0]).toMatchObject({ name: "PSD gộp", visible: true });
    expect(new Set(Media.list().map(({ group }) => group))).toEqual(new Set(["nv.psd", "nv.psd (2)"]));
  });

  test("of a flattened document the whole picture comes in", async () => {
    await bring(fileOf([]));
    expect(Media.list().map(({ name }) => name)).toEqual(["nv.psd/(Ảnh gộp)"]);
  });

  test("without a picture of the whole document says so, and goes on with the layers if it can", async () => {
    const imageResources = {
      versionInfo: { hasRealMergedData: false, readerName: "", writerName: "", fileVersion: 1 },
    };
    const file = () => fileOf([box("a", [0, 0, 2, 2], RED!)], "nv.psd", { imageResources });
    await bring(file(), { mode: "flat" });
    expect(toast).toHaveBeenLastCalledWith(expect.stringContaining("Tương thích tối đa"), "warn");
    expect(Media.list()).toEqual([]);
    await bring(file(), { mode: "both" });
    expect(Media.list().map(({ name }) => name)).toEqual(["nv.psd/a"]);
  });

  test.each([
    [1001, 777, [1000, 776]],
    [4097, 20, [40, 20]],
  ])("a document of %s × %s sizes an empty composition to %j", async (width, height, size) => {
    const imageData = { width, height, data: new Uint8ClampedArray(width * height * 4) };
    await bring(fileOf([box("a", [0, 0, 2, 2], RED!)], "nv.psd", { width, height, imageData }));
    const { comp, layers } = App.project;
    expect([comp.width, comp.height]).toEqual(size);
    expect(inside(layers[0]).comp).toMatchObject({ width, height });
    const scale = Math.min(1, size[0]! / width, size[1]! / height) * 100;
    expect(layers[0]!.scale[0]).toBeCloseTo(scale, 6);
  });

  test("links missing media again and places nothing; a cancelled dialog changes nothing", async () => {
    await bring(document(), {}, "Hủy");
    expect(Media.list()).toEqual([]);
    await bring(document());
    const before = App.project.layers.length;
    const saved = Media.toJSON();
    Media.fromJSON(saved, new Map());
    expect(Media.list().map(({ missing, psd }) => [missing, psd?.psdW])).toEqual(Array(3).fill([true, 40]));
    await bring(document());
    expect(toast).toHaveBeenLastCalledWith("Đã liên kết lại 3 lớp PSD.");
    expect([App.project.layers.length, Media.list().filter(({ missing }) => missing).length]).toEqual([
      before,
      0,
    ]);
  });

  test.each([
    ["hides what is black in it", 255, 0, [255, 0]],
    ["hides all around it", 0, 255, [0, 255]],
  ])("a mask %s", async (_, defaultColor, grey, [around, within]) => {
    const mask = { ...box("", [4, 4, 4, 4], [grey, grey, grey, 255]), defaultColor };
    await bring(fileOf([box("a", [2, 2, 10, 10], RED!, { mask })]), { comp: false });
    const picture = await createImageBitmap(Media.list()[0]!.file!);
    const ctx = new OffscreenCanvas(10, 10).getContext("2d")!;
    ctx.drawImage(picture, 0, 0);
    expect([0, 3].map((at) => ctx.getImageData(at, at, 1, 1).data[3])).toEqual([around, within]);
  });

  test("large documents and rigged characters come in as well", async () => {
    const parts = ["hong", "than", "dau", "tay_tren_L", "tay_duoi_L", "tay_tren_R"];
    await bring(
      fileOf(
        parts.map((name, i) => box(name, [i * 6, 0, 5, 9], RED!)),
        "x.PSB",
      ),
    );
    expect(inside(App.project.layers[0]).comp).toMatchObject({
      name: "x",
      rig: { rootId: expect.any(String) },
    });
  });

  test("every group of media has exactly one button for the timeline", async () => {
    await bring(document(), { add: false });
    const buttons = (group: string) =>
      Media.groupActions.filter(({ label, show }) => label === "+ Timeline" && show!(group)).length;
    expect(["nv.psd", "khác"].map(buttons)).toEqual([1, 1]);
    await PSD.addGroup("nv.psd");
    expect(inside(App.project.layers[0]).layers).toHaveLength(3);
  });

  test("a failed placement leaves no half-made composition", async () => {
    const log = vi.spyOn(console, "error").mockImplementation(() => {});
    vi.spyOn(App.Project, "addLayer").mockImplementationOnce(() => {
      throw new Error("hết chỗ");
    });
    await bring(document());
    expect(log).toHaveBeenCalledOnce();
    vi.restoreAllMocks();
    expect(toast).toHaveBeenLastCalledWith(expect.stringContaining("hết chỗ"), "error");
    expect([App.project.comps.size, App.project.openId, Media.list().length]).toEqual([1, "C1", 3]);
  });
});

describe("exporting", () => {
  const solid = (name: string, more: Partial<Layer> = {}): Layer =>
    Object.assign(App.Project.addLayer("solid", { name, start: 0 }), more);
  const namesOf = (nodes: Node[] = []): unknown[] =>
    nodes.map(({ name, children }) => (children ? [name, namesOf(children)] : name));

  test("names make groups, neighbours share them", () => {
    for (const name of ["A/x", "A/y", "B", "A/z"]) solid(name);
    expect(namesOf(PsdExport.build().psd.children)).toEqual([["A", ["x", "y"]], "B", ["A", ["z"]]]);
  });

  test("layers keep full strength beside their opacity, and lie where they are seen", () => {
    const layer = solid("a", { opacity: 40, pos: [30, 10], scale: [10, 10] });
    layer.data = { ...layer.data, w: 100, h: 100 };
    solid("ngoài", { pos: [-500, 0], scale: [1, 1] });
    solid("ẩn", { visible: false });
    const { psd, report } = PsdExport.build({ hidden: false });
    const [seen, away] = psd.children!;
    expect(seen).toMatchObject({ name: "a", hidden: false, opacity: 0.4 });
    expect(getLayerImageData(seen!)!.data[3]).toBe(255);
    expect([away!.right, away!.bottom, away!.rawData]).toEqual([0, 0, undefined]);
    expect([report.layers, report.skipped]).toEqual([2, ["ẩn (ẩn)"]]);
  });

  test("a nested composition is a group, but one picture when something acts on it", () => {
    const nested = App.Project.createComp({ name: "con" });
    App.Project.withComp(nested, () => void solid("trong"));
    const host = App.Project.addLayer("comp", { compId: nested, start: 0, name: "con" });
    expect(namesOf(PsdExport.build().psd.children)).toEqual([["con", ["trong"]]]);
    host.masks = [{ id: "k1", path: { closed: true, points: [] }, mode: "add" }] as never;
    const { matte } = host;
    host.masks = [] as never;
    host.matte = { src: solid("mờ").id, mode: "alpha" } as never;
    expect(namesOf(PsdExport.build().psd.children)).toEqual(["con", "mờ"]);
    host.matte = matte;
  });

  test("what goes out comes back in with the same picture and names", async () => {
    await bring(
      fileOf([
        box("Nền", [0, 0, 40, 20], GREEN!),
        { name: "Đầu", children: [box("Mắt", [10, 5, 4, 4], RED!, { opacity: 0.5 })] },
      ]),
    );
    await loaded();
    const before = [colourAt(12, 7), colourAt(1, 1)];
    const { blob, filename } = await PsdExport.toBlob();
    const { children } = readPsd(await blob.arrayBuffer(), { useImageData: true });
    expect(namesOf(children)).toEqual([["nv", ["Nền", ["Đầu", ["Mắt"]]]]]);
    App.project.replace([{ comp: { ...defaultComp(), ...SIZE, id: "C1" }, layers: [] }], "C1");
    await bring(new File([blob], filename));
    await loaded();
    expect([colourAt(12, 7), colourAt(1, 1)]).toEqual(before);
    const { layers } = inside(App.project.layers[0]);
    expect(layers.map(({ name, opacity }) => [name, opacity])).toEqual([
      ["nv/Đầu/Mắt", expect.closeTo(50, 0)],
      ["nv/Nền", 100],
    ]);
  });

  test("pixels of every kind survive the packing", () => {
    const image = new ImageData(300, 4);
    const noise = (i: number) => (i * 7919 + (i >> 3) * 31) & 255;
    for (let i = 0; i < 1200; i++) {
      // Runs of all lengths in some rows, none in others.
      const value = i < 600 ? (Math.sqrt(i) | 0) & 255 : noise(i);
      image.data.set([value, 255 - value, noise(i), i % 300 < 290 ? 255 : value], i * 4);
    }
    const node = { left: 0, top: 0, right: 299, bottom: 3, rawData: pack(image, 1, 1, 299, 3) };
    const rows = [1, 2, 3].flatMap((y) => [...image.data.subarray((y * 300 + 1) * 4, (y + 1) * 300 * 4)]);
    expect([...getLayerImageData(node)!.data]).toEqual(rows);
  });

  test("parts of characters leave a mark where they turn", () => {
    solid("tay", { rig: { part: "tay_tren_L" }, pos: [30.4, 10.6] });
    solid("pivot:dau", { rig: { guide: "dau" } });
    const marks = PsdExport.build().psd.children!.filter(({ name }) => name?.startsWith("pivot:"));
    expect(marks).toMatchObject([
      { name: "pivot:tay_tren_L", hidden: true, left: 28, top: 9, right: 32, bottom: 13 },
    ]);
    expect(PsdExport.build({ pivots: false }).psd.children).toHaveLength(1);
  });
});
