/*
 * Takes PSD documents through the running application in a browser page: in by the file import and
 * its dialog, out by the export. Helpers build the documents in memory, with the ag-psd library or
 * byte by byte, answer the dialog and read single pixels of the rendered composition. The results
 * are checked in the project, the media list, the messages to the user and the pixels. All tests
 * share one project, media list and undo history, which are emptied before each test. Pictures
 * load asynchronously, so a test waits for them between an import and the first look at a colour.
 */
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
import { planners, Renderer } from "../../../engine/renderer/api";
import { defaultComp } from "../../../model/comp";
import { UI } from "../../../ui/api";
import { PSD, PsdExport } from "../psd-api";
import { pack } from "./export/pack";
import { durationOf } from "./import/dialog";
import { picturesIn, readDocument, uniqueNames } from "./import/read";

/**
 * Stands in for the message function of the user interface, so that tests can read the text and
 * the kind of each message. Its calls are cleared before each test, which lets a test speak of the
 * last message without seeing older ones.
 */
const toast = vi.fn();
UI.toast = toast;

/**
 * Composition and documents have this same size by default, so an imported document lies at full
 * scale and a pixel has the same coordinates in both.
 */
const SIZE = { width: 40, height: 20 };

// The application objects live as long as the page, so without this a test would find the layers,
// media and undo steps of the one before it. The empty history also makes a single undo take back
// just what the test did.
beforeEach(() => {
  App.project.replace([{ comp: { ...defaultComp(), ...SIZE, id: "C1" }, layers: [] }], "C1");
  App.state.time = 0;
  Media.reset();
  App.History.clear();
  toast.mockClear();
});

/** Returns a layer of a PSD document that is filled with one colour. */
function box(
  name: string,
  [left, top, width, height]: number[],
  colour: number[],
  more: Partial<Node> = {},
): Node {
  // Repeats the four bytes red, green, blue and alpha over the whole area, so a box of 4 × 4
  // pixels has 64 bytes.
  const data = Uint8ClampedArray.from({ length: width! * height! * 4 }, (_, i) => colour[i % 4]!);
  // The right and bottom edges lie just outside the box: left 10 with width 4 gives right 14, and
  // 13 is the last painted column.
  const bounds = { left, top, right: left! + width!, bottom: top! + height! };
  return { name, ...bounds, imageData: { data, width: width!, height: height! }, ...more };
}
const [RED, GREEN, BLUE] = [
  [255, 0, 0, 255],
  [0, 255, 0, 255],
  [0, 0, 255, 255],
];

/**
 * Writes a document whose children are listed from the lowest to the topmost. The picture of the
 * whole is plain blue whatever the children show. What is passed in "more" comes last and so
 * replaces the size or that picture. A name that ends in "b" selects the large document format.
 */
function fileOf(children: Node[], name = "nv.psd", more: Partial<Psd> = {}): File {
  const imageData = box("", [0, 0, 40, 20], BLUE!).imageData;
  return new File([writePsd({ ...SIZE, imageData, children, ...more }, { psb: /b$/i.test(name) })], name);
}

/** Imports a file as a user does, with these changes in the import dialog. */
async function bring(file: File, change: Partial<Record<string, boolean | string>> = {}, button = "Nhập") {
  // The import ends only after the dialog is answered, so its promise is kept here and awaited
  // after the click. Awaiting it at once would wait forever.
  const done = Media.importFiles([file]);
  await vi.waitFor(() => expect(document.querySelector("#psd-mode")).not.toBeNull());
  // A checkbox is clicked only if it differs from the wanted state, since a click toggles it. Text
  // fields and lists get their value set directly, without an event.
  for (const [id, value] of Object.entries(change)) {
    const input = document.querySelector<HTMLInputElement>(`#psd-${id}`)!;
    if (typeof value === "boolean") {
      if (input.checked !== value) input.click();
    } else input.value = value!;
  }
  const buttons = [...document.querySelectorAll<HTMLButtonElement>(".dlg-foot .btn")];
  // The button is found by its exact label, so "Hủy" cancels the dialog. If no button has that
  // label, the test fails here instead of hanging.
  buttons.find(({ textContent }) => textContent === button)!.click();
  await done;
}

/**
 * Draws the whole composition at the time t into a new canvas and returns red, green, blue and
 * alpha of one pixel, each from 0 to 255. Nothing is kept between two calls.
 */
function colourAt(x: number, y: number, t = 0): number[] {
  const ctx = new OffscreenCanvas(App.project.comp.width, App.project.comp.height).getContext("2d")!;
  Renderer.render(ctx as unknown as CanvasRenderingContext2D, t);
  return [...ctx.getImageData(x, y, 1, 1).data];
}
/**
 * Waits for the layers whose type offers whenReady. For other types the list holds undefined,
 * which Promise.all takes as already done.
 */
async function loaded(): Promise<void> {
  const ready = App.Project.allLayers().map((layer) => App.layerType(layer)?.whenReady?.(layer));
  await Promise.all(ready);
}
/**
 * An import normally leaves one layer in the open composition, which refers by id to the new
 * composition with the document's layers. This follows that id.
 */
const inside = (layer: Layer | undefined) => App.Project.getCompData(layer?.data.compId as string)!;

/** Returns the colour profile of wide-gamut displays, taken from a picture that the browser has written. */
async function wideProfile(): Promise<Uint8Array> {
  const canvas = new OffscreenCanvas(1, 1);
  canvas.getContext("2d", { colorSpace: "display-p3" })!.fillRect(0, 0, 1, 1);
  const bytes = new Uint8Array(await (await canvas.convertToBlob()).arrayBuffer());
  // Each byte becomes one character, so the index in the text is also the offset in the file. The
  // canvas has just one pixel, which keeps the file short enough to be spread into arguments.
  const at = String.fromCharCode(...bytes).indexOf("iCCP");
  // A PNG chunk has its length in the four bytes before its type, in big-endian order.
  const length = new DataView(bytes.buffer).getUint32(at - 4);
  // The chunk data starts with a profile name that ends in a zero byte, followed by one byte for
  // the compression method. Adding 2 skips both, and the rest up to the chunk's end is the
  // compressed profile.
  const packed = bytes.subarray(bytes.indexOf(0, at + 4) + 2, at + 4 + length);
  const plain = new Blob([packed]).stream().pipeThrough(new DecompressionStream("deflate"));
  return new Uint8Array(await new Response(plain).arrayBuffer());
}

/** Builds a document byte by byte, with layers of one pixel each. The format stores the lowest layer first. */
function byHand(names: string[], palette: number[] = []): File {
  const u16 = (n: number) => [n >> 8, n & 255];
  // With a palette, a pixel is one number that points into it. Without one, it has three channels
  // for red, green and blue.
  const mode = palette.length ? { id: 2, channels: [0] } : { id: 3, channels: [0, 1, 2] };
  const count = mode.channels.length;
  const record = (name: string): Part => {
    // The name is stored with its length in front and padded to a multiple of four bytes: "duoi"
    // takes 5 bytes and becomes 8, "so" takes 3 and becomes 4.
    const text = [name.length, ...ascii(name)];
    while (text.length % 4) text.push(0);
    // Each channel is announced by its id and the size of its data. That size is 3: two bytes for
    // the kind of compression and one for the single pixel.
    const channels = mode.channels.flatMap((id) => [...u16(id), ...u32(3)]);
    // The two zero lengths stand for an empty mask block and empty blending ranges, which have to
    // come before the name.
    const extra = [...u32(0), ...u32(0), ...text];
    const looks = [...ascii("8BIMnorm"), 255, 0, 0, 0, ...u32(extra.length)];
    // The bounds are in the order top, left, bottom, right, here 0, 0, 1, 1. The extra length
    // written in "looks" has to match the bytes that follow it.
    return [...u32(0), ...u32(0), ...u32(1), ...u32(1), ...u16(count), ...channels, ...looks, ...extra];
  };
  // The pixels follow after all the records, in the same order of layers and channels. Each is
  // uncompressed and has the value 9, which is a dark grey in red, green and blue, or entry 9 of a
  // palette.
  const pixels = names.flatMap(() => mode.channels.flatMap(() => [0, 0, 9]));
  const info = [...u16(names.length), ...names.flatMap((name) => [...record(name)]), ...pixels];
  // The layer block needs an even length. Three names of four letters give 2 + 3 × 68 + 27 = 233
  // bytes, so one is added, and the length written next counts it.
  if (info.length % 2) info.push(0);
  const layers = [...u32(info.length), ...info, ...u32(0)];
  const sizes = [...u16(count), ...u32(1), ...u32(1), ...u16(8), ...u16(mode.id)];
  const head = [...ascii("8BPS"), ...u16(1), 0, 0, 0, 0, 0, 0, ...sizes];
  const colours = [...u32(palette.length), ...palette];
  // The order of the sections is fixed: header, palette, image resources, layers, picture of the
  // whole. The resources are empty, and the last section is uncompressed with the channel ids as
  // its pixel values.
  const parts = [head, colours, u32(0), u32(layers.length), layers, [0, 0, ...mode.channels]];
  return new File([join(...parts)], "tay.psd");
}

describe("reading", () => {
  // The document is built by hand, so the order in the file is known without relying on the
  // library that writes PSD.
  test("the lowest layer comes first", async () => {
    const { children } = await readDocument(byHand(["duoi", "giua", "tren"]));
    expect(picturesIn(children).map(({ name }) => name)).toEqual(["duoi", "giua", "tren"]);
  });

  // The opacity of the group multiplies that of the layer, 0.5 × 0.5 = 0.25, and its hidden state
  // passes down. A group or layer without a name is called "Lớp".
  test("groups give their layers a path, and hide and fade them; what has no pixels is left out", () => {
    const eye = box("Mắt", [1, 2, 3, 4], RED!, { opacity: 0.5 });
    const group: Node = { name: "Đầu", opacity: 0.5, hidden: true, children: [eye, { name: "Màu" }] };
    const found = picturesIn([group, { children: [box("", [0, 0, 1, 1], RED!)] }]);
    expect(found).toMatchObject([
      { name: "Đầu/Mắt", left: 1, top: 2, hidden: true, opacity: 0.25 },
      { name: "Lớp/Lớp", hidden: false, opacity: 1 },
    ]);
  });

  // The second "A" takes "A (2)", so the real "A (2)" after it has to become "A (2) (2)". The last
  // "A" finds 2 in use and gets 3.
  test("names taken before get the first free number", () => {
    expect(uniqueNames(["A", "A", "A (2)", "A"])).toEqual(["A", "A (2)", "A (2) (2)", "A (3)"]);
  });

  // Empty text and zero fall back to 10 seconds, a value that is too small is raised to 0.5, and a
  // decimal comma counts as a point.
  test.each([
    ["", 10],
    ["0", 10],
    ["0.2", 0.5],
    ["2,5", 2.5],
  ])("a duration of %j is %s s", (text, seconds) => expect(durationOf(text)).toBe(seconds));

  // The import is awaited directly, as reading fails before a dialog could open. The expected
  // error output is caught, so that it can be counted and stays out of the test log.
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
  // Inside this block the name hides the page's own document. The dialog helper is declared
  // outside, so it still searches the page. Two layers share a name and one of them is hidden,
  // which brings both naming and visibility into play.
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
    // The application lists the topmost layer first, the reverse of the document. Numbers are
    // given from the bottom up, so the upper "Mắt" is the one with "(2)".
    expect(layers.map(({ name, visible }) => [name, visible])).toEqual([
      ["Đầu/Mắt (2)", false],
      ["Đầu/Mắt", true],
      ["Nền", true],
    ]);
    expect(Media.list().map(({ name, group }) => [name, group])[1]).toEqual(["nv.psd/Đầu/Mắt", "nv.psd"]);
    await loaded();
    // The first point lies in the red box. The second lies in the hidden blue box and the third
    // one pixel outside the red box, so both show the green ground.
    expect([colourAt(12, 7), colourAt(21, 7), colourAt(9, 4)]).toEqual([RED, GREEN, GREEN]);
    App.History.undo();
    // Undo removes the layer and the new composition together, but the three pictures stay in the
    // media list.
    expect([App.project.layers.length, App.project.comps.size, Media.list().length]).toEqual([0, 1, 3]);
  });

  test("spreads the layers in the document's order, above the selected row", async () => {
    const own = App.Project.addLayer("solid", { name: "cũ" });
    App.Project.addLayer("solid", { name: "trên" });
    App.setSelection([own.id]);
    await bring(document(), { comp: false, hidden: false, dur: "20" });
    // A new layer goes on top, so "trên" lies above "cũ" at first. The import lands between them,
    // right above the selected row, and the hidden eye is left out.
    expect(App.project.layers.map(({ name }) => name)).toEqual(["trên", "Đầu/Mắt", "Nền", "cũ"]);
    expect([App.project.comp.duration, App.state.selection]).toEqual([20, []]);
  });

  // The second import of the same file finds the group name in use, so its media go into "nv.psd
  // (2)" and don't mix with the first.
  test("puts the whole picture below the layers, hidden; alone it is visible", async () => {
    await bring(document(), { mode: "both" });
    expect(inside(App.project.layers[0]).layers.at(-1)).toMatchObject({ name: "PSD gộp", visible: false });
    await bring(document(), { mode: "flat", comp: false });
    expect(App.project.layers[0]).toMatchObject({ name: "PSD gộp", visible: true });
    expect(new Set(Media.list().map(({ group }) => group))).toEqual(new Set(["nv.psd", "nv.psd (2)"]));
  });

  // The dialog is left as it is: with no layers to bring in, the picture of the whole is used even
  // though that mode was not chosen.
  test("of a flattened document the whole picture comes in", async () => {
    await bring(fileOf([]));
    expect(Media.list().map(({ name }) => name)).toEqual(["nv.psd/(Ảnh gộp)"]);
  });

  test("without a picture of the whole document says so, and goes on with the layers if it can", async () => {
    // This flag says that the stored picture of the whole isn't a real one, though its pixels are
    // in the file. With "flat" nothing is left to import, with "both" the layers remain.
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

  // Odd sides are rounded down to even ones, so 1001 × 777 becomes 1000 × 776. A width of 4097
  // leaves the open composition at 40 × 20. The nested composition keeps the document's size in
  // both cases, and the layer that shows it is scaled down to fit.
  test.each([
    [1001, 777, [1000, 776]],
    [4097, 20, [40, 20]],
  ])("a document of %s × %s sizes an empty composition to %j", async (width, height, size) => {
    const imageData = { width, height, data: new Uint8ClampedArray(width * height * 4) };
    await bring(fileOf([box("a", [0, 0, 2, 2], RED!)], "nv.psd", { width, height, imageData }));
    const { comp, layers } = App.project;
    expect([comp.width, comp.height]).toEqual(size);
    expect(inside(layers[0]).comp).toMatchObject({ width, height });
    // The smaller ratio decides, so that the whole document stays in view: 776 / 777 gives about
    // 99.87 percent, and 40 / 4097 about 0.98 percent. The 1 stops small documents from being
    // enlarged.
    const scale = Math.min(1, size[0]! / width, size[1]! / height) * 100;
    expect(layers[0]!.scale[0]).toBeCloseTo(scale, 6);
  });

  test("what is clipped, masked with its group, hidden all over or thinned by its fill looks as it did", async () => {
    // Makes a mask of one grey value, where 255 shows and 0 hides. Outside its bounds the default
    // 0 applies, so everything there is hidden.
    const grey = (left: number, top: number, width: number, height: number, value: number) => ({
      ...{ left, top, right: left + width, bottom: top + height, defaultColor: 0 },
      imageData: box("", [left, top, width, height], [value, value, value, 255]).imageData,
    });
    const nothing = { left: 0, top: 0, right: 0, bottom: 0, defaultColor: 0 };
    const whole = [0, 0, 40, 20];
    const body = box("Thân", [4, 4, 8, 8], GREEN!);
    const shade = box("Bóng", whole, RED!, { clipping: true });
    const more = box("Hoa văn", [8, 0, 20, 20], BLUE!, { clipping: true, opacity: 0.5 });
    const masked: Node = { name: "Tóc", mask: grey(20, 0, 6, 20, 255), children: [box("Mái", whole, RED!)] };
    const unseen = box("Ẩn", whole, BLUE!, { mask: nothing });
    const thin = box("Mờ", [30, 0, 4, 4], RED!, { fillOpacity: 0.5 });
    await bring(fileOf([body, shade, more, masked, unseen, thin]));
    await loaded();
    expect(colourAt(5, 5)).toEqual(RED);
    // Half blue over red gives about 128. The precision of -0.5 allows a difference of about 1.6,
    // enough for rounding when the picture is drawn.
    expect(colourAt(9, 5)[2]).toBeCloseTo(128, -0.5);
    // This point is outside the body, as is the one at x = 13, so the clipped layers must not
    // reach them. At x = 27 the group's mask has ended, after column 25. The black is the ground
    // of the composition.
    expect(colourAt(2, 5)).toEqual([0, 0, 0, 255]);
    expect(colourAt(13, 5)).toEqual([0, 0, 0, 255]);
    expect(colourAt(22, 5)).toEqual(RED);
    expect(colourAt(27, 5)).toEqual([0, 0, 0, 255]);
    expect(colourAt(31, 1)[0]).toBeCloseTo(128, -0.5);
    expect(toast.mock.calls.flat().join()).not.toContain("Không mang theo được");
  });

  test("what is clipped fades with the fill of the layer below, and is unseen on an empty or a hidden one", async () => {
    const whole = [0, 0, 40, 20];
    const clipped = (name: string) => box(name, whole, RED!, { clipping: true });
    const eye = box("Mắt", [4, 4, 8, 8], GREEN!);
    const light = box("Sáng", whole, BLUE!, { clipping: true, opacity: 0.5 });
    // The mask shows columns 0 to 7, while the eye covers 4 to 11. The group is therefore seen
    // from 4 to 7 only, and the point at x = 10 tests the part cut off.
    const cut = { left: 0, top: 0, right: 8, bottom: 20, defaultColor: 0 };
    const mask = { ...cut, imageData: box("", [0, 0, 8, 20], [255, 255, 255, 255]).imageData! };
    const head: Node = { name: "Đầu", opacity: 0.5, mask, children: [eye, light] };
    const thin = box("Tóc", [20, 0, 4, 4], RED!, { fillOpacity: 0.5 });
    await bring(
      fileOf([
        { name: "Rỗng" },
        clipped("Bóng 1"),
        box("Ẩn", whole, GREEN!, { hidden: true }),
        clipped("Bóng 2"),
        head,
        box("Nơ", whole, BLUE!, { clipping: true, opacity: 0 }),
        box("Kẹp", whole, BLUE!, { clipping: true, opacity: 0 }),
        thin,
        clipped("Bóng 3"),
      ]),
    );
    await loaded();
    const unseen = inside(App.project.layers[0]).layers.filter(({ visible }) => !visible);
    // The layers clipped to a hidden layer or to an empty group come in, but are switched off. The
    // empty group itself has no pixels and makes no layer.
    expect(unseen.map(({ name }) => name)).toEqual(["Bóng 2", "Ẩn", "Bóng 1"]);
    expect(colourAt(30, 15)).toEqual([0, 0, 0, 255]);
    expect(colourAt(10, 6)).toEqual([0, 0, 0, 255]);
    expect(colourAt(6, 6)[0]).toBe(0);
    // The light has opacity 0.5 in a group of 0.5, so a quarter of 255 remains, about 64.
    expect(colourAt(6, 6)[2]).toBeCloseTo(64, -0.5);
    // Two red layers at half opacity lie over each other.
    expect(colourAt(21, 2)[0]).toBeCloseTo(191, -0.5);
    expect(toast.mock.calls.at(-1)?.[0]).toContain('độ mờ chung của nhiều lớp ("Đầu", "Tóc")');
  });

  test("names what can't come along, and how to get it all the same", async () => {
    // This layer has a fill but no pixels, so there is no picture to import and the message has to
    // name it.
    const shape = { name: "Ngôi sao", vectorFill: { type: "color", color: { r: 1, g: 2, b: 3 } } } as Node;
    const glow = box("Đèn", [0, 0, 4, 4], RED!, { blendMode: "screen" });
    const unseen = box("Ẩn", [0, 0, 4, 4], RED!, { blendMode: "screen", hidden: true });
    await bring(fileOf([glow, shape, unseen]));
    const [[text, kind]] = toast.mock.calls.slice(-1) as [[string, string]];
    expect(kind).toBe("warn");
    for (const part of ["Ngôi sao", "kiểu hòa trộn", "Đèn", "Chỉ ảnh gộp"]) expect(text).toContain(part);
    // The hidden layer has the same blend mode as "Đèn", but its loss can't be seen, so it isn't
    // named.
    expect(text).not.toContain("Ẩn");
  });

  test("a layer of numbered colours has those of its palette", async () => {
    // The palette holds 256 red values, then 256 green, then 256 blue. Entry 9 lies at 9, 265 and
    // 521, where i >> 8 is 0, 1 and 2, which gives 50, 100 and 150.
    const palette = Array.from({ length: 768 }, (_, i) => (i % 256 === 9 ? 50 + (i >> 8) * 50 : 0));
    await bring(byHand(["so"], palette), { comp: false });
    await loaded();
    const { comp, layers } = App.project;
    expect(layers).toHaveLength(1);
    expect(colourAt(comp.width / 2, comp.height / 2)).toEqual([50, 100, 150, 255]);
  });

  test("colours are those of the document's profile", async () => {
    const wide = await wideProfile();
    await bring(
      fileOf([box("a", [0, 0, 40, 20], [200, 100, 50, 255])], "p3.psd", {
        imageResources: { iccProfile: wide },
      }),
    );
    await loaded();
    const [r, g, b] = colourAt(5, 5) as [number, number, number];
    // The same numbers mean stronger colours in the wide profile. Converted for the canvas, red
    // therefore rises and green falls. Unchanged numbers would mean that the profile was ignored.
    expect([r, g, b]).not.toEqual([200, 100, 50]);
    expect(r).toBeGreaterThan(208);
    expect(g).toBeLessThan(100);
  });

  test("links missing media again and places nothing; a cancelled dialog changes nothing", async () => {
    await bring(document(), {}, "Hủy");
    expect(Media.list()).toEqual([]);
    await bring(document());
    const before = App.project.layers.length;
    const saved = Media.toJSON();
    // The empty map brings no files along, so all entries come back as missing. They still carry
    // their PSD data, such as the document's width of 40, and the next import fills them instead
    // of adding layers.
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
    // The picture starts at the layer's corner, 2, while the mask is placed in the document from 4
    // to 7. Pixel 0 is therefore document pixel 2, outside the mask, and pixel 3 is document pixel
    // 5, inside it.
    expect([0, 3].map((at) => ctx.getImageData(at, at, 1, 1).data[3])).toEqual([around, within]);
  });

  test("large documents and rigged characters come in as well", async () => {
    const parts = ["hong", "than", "dau", "tay_tren_L", "tay_duoi_L", "tay_tren_R"];
    const figure = parts.map((name, i) => box(name, [i * 6, 0, 5, 9], RED!));
    // These two layers are as large as the document, but only a few of their pixels are painted.
    const [mouth, cloud] = ["Miệng", "Mây"].map((name) => box(name, [0, 0, 40, 20], [0, 0, 0, 0]));
    // Makes one pixel of row 4 opaque by setting its alpha byte: 40 pixels for each row above it,
    // four bytes for each pixel.
    const paint = ({ imageData }: Node, x: number) => void (imageData!.data[(40 * 4 + x) * 4 + 3] = 255);
    paint(mouth!, 14);
    // The head covers columns 12 to 16, so the mouth's pixel at 14 lies on it. The cloud is
    // painted at 36 and 39, right of the last part, which ends at 34. It finds no parent, though
    // its full bounds would overlap everything.
    for (const x of [36, 39]) paint(cloud!, x);
    await bring(fileOf([...figure, mouth!, cloud!], "x.PSB"));
    const { comp, layers } = inside(App.project.layers[0]);
    expect(comp).toMatchObject({ name: "x", rig: { rootId: expect.any(String) } });
    const head = layers.find(({ name }) => name === "dau")!;
    expect(layers.slice(0, 2).map(({ name, parent }) => [name, parent ?? null])).toEqual([
      ["Mây", null],
      ["Miệng", head.id],
    ]);
    expect(toast.mock.lastCall![0]).toContain('chưa gắn vào nhân vật: "Mây"');
  });

  test("every group of media has exactly one button for the timeline", async () => {
    await bring(document(), { add: false });
    const buttons = (group: string) =>
      Media.groupActions.filter(({ label, show }) => label === "+ Timeline" && show!(group)).length;
    // The second group has no media at all and must still get one button, not none and not two.
    expect(["nv.psd", "khác"].map(buttons)).toEqual([1, 1]);
    await PSD.addGroup("nv.psd");
    expect(inside(App.project.layers[0]).layers).toHaveLength(3);
  });

  test("a failed placement leaves no half-made composition", async () => {
    const log = vi.spyOn(console, "error").mockImplementation(() => {});
    // The first layer to be placed fails, after the pictures have been stored. The composition
    // made for them has to go again and the old one has to be open, while the three media stay.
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
  // Adds a solid layer on top of the others and then overwrites fields of the stored record, so a
  // test can set what it needs.
  const solid = (name: string, more: Partial<Layer> = {}): Layer =>
    Object.assign(App.Project.addLayer("solid", { name, start: 0 }), more);
  // Reduces a tree to its names: a group becomes a pair of its name and a list, a layer just its
  // name.
  const namesOf = (nodes: Node[] = []): unknown[] =>
    nodes.map(({ name, children }) => (children ? [name, namesOf(children)] : name));

  // The second "A" group appears because "B" lies between. Joining all three layers would change
  // which one covers which.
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
    // The pixels are exported opaque and the 0.4 stands beside them. If the opacity were in the
    // pixels too, it would count twice.
    expect(getLayerImageData(seen!)!.data[3]).toBe(255);
    // A layer outside of the composition keeps its place in the document, with empty bounds and no
    // pixels, and still counts in the report.
    expect([away!.right, away!.bottom, away!.rawData]).toEqual([0, 0, undefined]);
    expect([report.layers, report.skipped]).toEqual([2, ["ẩn (ẩn)"]]);
  });

  test("what the film leaves out is hidden there as well, also inside of a composition", () => {
    // This planner marks layers named "tay" as hidden while they themselves remain visible, so the
    // export has to ask the planners and not just the layer.
    const stop = planners.add({
      id: "hand",
      plan: ({ layers, hidden }) => {
        for (const layer of layers) if (layer.name === "tay") hidden.add(layer);
      },
    });
    const nested = App.Project.createComp({ name: "con" });
    App.Project.withComp(nested, () => void solid("tay"));
    App.Project.addLayer("comp", { compId: nested, start: 0, name: "con" });
    solid("tay");
    const seen = (nodes: Node[] = []): unknown[] =>
      nodes.map(({ name, hidden, children }) => [name, hidden, ...(children ? seen(children) : [])]);
    expect(seen(PsdExport.build().psd.children)).toEqual([
      ["con", false, ["tay", true]],
      ["tay", true],
    ]);
    expect(PsdExport.build({ hidden: false }).report.skipped).toEqual(["tay (ẩn)", "tay (ẩn)"]);
    // Planners are shared by all tests and aren't reset between them, so this one has to be
    // removed.
    stop();
  });

  test("a document is made layer by layer, and can be given up between two of them", async () => {
    for (const name of ["a", "b", "c"]) solid(name);
    const stop = new AbortController();
    const seen: number[] = [];
    // push returns the new length, so the export is stopped at the second report. With three
    // layers the steps are quarters, and 0.75 must not follow.
    const step = (fraction: number) => void (seen.push(fraction) === 2 && stop.abort());
    await expect(PsdExport.toBlob({}, { signal: stop.signal, step })).rejects.toThrow();
    expect(seen).toEqual([0.25, 0.5]);
    const { blob, report } = await PsdExport.toBlob();
    const { children } = readPsd(await blob.arrayBuffer());
    expect([report.layers, namesOf(children)]).toEqual([3, ["a", "b", "c"]]);
  });

  test("a nested composition is a group, but one picture when something acts on it", () => {
    const nested = App.Project.createComp({ name: "con" });
    App.Project.withComp(nested, () => void solid("trong"));
    const host = App.Project.addLayer("comp", { compId: nested, start: 0, name: "con" });
    expect(namesOf(PsdExport.build().psd.children)).toEqual([["con", ["trong"]]]);
    host.masks = [{ id: "k1", path: { closed: true, points: [] }, mode: "add" }] as never;
    const { matte } = host;
    host.masks = [] as never;
    // With a matte acting on the composition as a whole, its layers can't go out separately, so it
    // becomes one picture. The matte's source is a layer of its own and is exported as well.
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
    // The composition becomes the outer group, and the slash in "Đầu/Mắt" makes a group inside it.
    // On the way back these groups are joined into paths such as "nv/Đầu/Mắt".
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
      // Some rows contain runs of equal pixels of all lengths, others contain none.
      const value = i < 600 ? (Math.sqrt(i) | 0) & 255 : noise(i);
      image.data.set([value, 255 - value, noise(i), i % 300 < 290 ? 255 : value], i * 4);
    }
    // One column on the left and one row on top are cut off, so packing has to start inside the
    // image and skip to the next row correctly. The expected rows start at column 1 for the same
    // reason.
    const node = { left: 0, top: 0, right: 299, bottom: 3, rawData: pack(image, 1, 1, 299, 3) };
    const rows = [1, 2, 3].flatMap((y) => [...image.data.subarray((y * 300 + 1) * 4, (y + 1) * 300 * 4)]);
    expect([...getLayerImageData(node)!.data]).toEqual(rows);
  });

  test("parts of characters leave a mark where they turn", () => {
    solid("tay", { rig: { part: "tay_tren_L" }, pos: [30.4, 10.6] });
    solid("pivot:dau", { rig: { guide: "dau" } });
    const marks = PsdExport.build().psd.children!.filter(({ name }) => name?.startsWith("pivot:"));
    // The position is rounded to 30 and 11, and the mark reaches two pixels to each side: 28 to 32
    // and 9 to 13. The list holds a single mark, so the guide layer "pivot:dau" doesn't go out
    // itself.
    expect(marks).toMatchObject([
      { name: "pivot:tay_tren_L", hidden: true, left: 28, top: 9, right: 32, bottom: 13 },
    ]);
    expect(PsdExport.build({ pivots: false }).psd.children).toHaveLength(1);
  });
});
