import "../../model";
import "..";
import { Mp4OutputFormat } from "mediabunny";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { encodedSound } from "../../../tests/gapped-sound";
import ac3Url from "../../../tests/media/ac3-sound.mp4?url";
import clipUrl from "../../../tests/media/clip.mp4?url";
import counterUrl from "../../../tests/media/counter.mp4?url";
import soundUrl from "../../../tests/media/counter-sound.mp4?url";
import hevcUrl from "../../../tests/media/hevc.mp4?url";
import pictureUrl from "../../../tests/media/picture.png?url";
import silentUrl from "../../../tests/media/silent.mp4?url";
import songUrl from "../../../tests/media/song.mp3?url";
import coverUrl from "../../../tests/media/sound-with-cover.mp4?url";
import toneUrl from "../../../tests/media/tone.ogg?url";
import { type Remux, remux } from "../../../tests/remux";
import { App } from "../../core/app";
import type { MediaItem } from "../../core/records";
import { defaultComp } from "../../model/comp";
import { newLayer } from "../../model/layer";
import { UI } from "../../ui/api";
import { Zip } from "../zip/api";
import { Media } from "./api";

const UNREADABLE = "(có thể codec không được hỗ trợ)";
const toast = vi.fn();
UI.toast = toast;

const bytes = async (url: string) => (await fetch(url)).blob();
const file = async (url: string, name: string, type = "") =>
  new File([(await bytes(url)).slice(0)], name, { type });
const broken = (name: string, type = "") => new File(["không phải media"], name, { type });

/** Returns a WAV file of a voice recorder, whose sound has the codec with this number. */
function recording(codec: number): ArrayBuffer {
  const wav = Media._wav(new AudioBuffer({ length: 1000, sampleRate: 8000 }));
  new DataView(wav).setUint16(20, codec, true);
  return wav;
}

/** Returns what a document stores of a medium whose file isn't included. */
const saved = (id: string, name: string, size = 1) =>
  ({ id, name, size, kind: "image", width: 9, height: 9, duration: 0 }) as const;

async function readable(item: MediaItem | undefined): Promise<boolean> {
  const answer = await fetch(item?.url ?? "blob:none").catch(() => null);
  return Boolean(answer?.ok);
}

/** Whether the item's URL is revoked, but only after everything that loads from it has had time to finish. */
async function released(item: MediaItem | undefined): Promise<boolean> {
  const atOnce = !(await readable(item));
  vi.advanceTimersByTime(10_000);
  return !atOnce && !(await readable(item));
}

beforeEach(() => {
  vi.useFakeTimers({ toFake: ["setTimeout"], shouldAdvanceTime: true });
  App.project.replace([{ comp: { ...defaultComp(), id: "C1" }, layers: [] }], "C1");
  Media.reset();
  toast.mockClear();
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

describe("what people bring", () => {
  const counter = (shape: Partial<Remux>) =>
    remux(counterUrl, { format: new Mp4OutputFormat({ fastStart: "in-memory" }), ...shape });

  test.each<[string, BlobPart[], string]>([
    ["a.heic", ["?"], "(ảnh HEIC của điện thoại: hãy chuyển sang JPG hoặc PNG)"],
    ["a.avi", ["?"], "(định dạng phim cũ: hãy chuyển sang MP4 (H.264))"],
    ["a.mp4", [], "(tệp rỗng, hãy chép hoặc tải lại)"],
    ["a.wav", [recording(0x11)], "(tiếng dùng mã IMA ADPCM của máy ghi âm đời cũ: hãy chuyển sang"],
    ["a.wav", [recording(1).slice(0, 30)], "(tệp bị cắt cụt hoặc hỏng, hãy chép hoặc tải lại)"],
  ])("%s that can't be read comes with advice", async (name, parts, advice) => {
    expect(await Media.importFiles([new File(parts, name)])).toEqual([]);
    expect(toast.mock.calls[0]![0]).toContain(advice);
  });

  test("damaged and too large photos are told from others", async () => {
    const png = new Uint8Array(await (await bytes(pictureUrl)).arrayBuffer());
    const large = png.slice();
    new DataView(large.buffer).setUint32(16, 40_000);
    new DataView(large.buffer).setUint32(20, 40_000);
    const files = [png, png.slice(0, png.length * 0.6), png.slice(0, 20), large].map(
      (content, i) => new File([content], `${i}.png`, { type: "image/png" }),
    );
    expect((await Media.importFiles(files)).map(({ name }) => name)).toEqual(["0.png", "1.png"]);
    expect(toast.mock.calls.map(([text]) => text).sort()).toEqual([
      "Không đọc được tệp: 2.png (tệp bị cắt cụt hoặc hỏng, hãy chép hoặc tải lại). " +
        "Không đọc được tệp: 3.png (ảnh quá lớn, 40000 × 40000 điểm: hãy thu nhỏ ảnh)",
      'Ảnh "1.png" bị hỏng hoặc chép chưa xong: chỉ phần đọc được hiện ra.',
    ]);
  });

  test("without decoders, as on pages served over plain HTTP, only sound that players can't play is reported", async () => {
    const decoder = Object.getOwnPropertyDescriptor(globalThis, "AudioDecoder")!;
    Reflect.deleteProperty(globalThis, "AudioDecoder");
    try {
      await Media.importFiles([await file(songUrl, "a.mp3"), new File([recording(1)], "b.wav")]);
      await Media.importFiles([await file(soundUrl, "c.mp4")]);
      expect(toast).not.toHaveBeenCalled();
      await Media.importFiles([await file(ac3Url, "d.mp4")]);
      expect(toast.mock.calls.flat().join()).toContain("dùng mã AC-3");
    } finally {
      Object.defineProperty(globalThis, "AudioDecoder", decoder);
    }
  });

  test("a film is as long as what can be read of it, and begins with its first picture", async () => {
    const film = await counter({});
    const late = await counter({ timeOf: (i) => 2 + i / 30 });
    const [half, behind] = (await Media.importFiles([
      new File([film.slice(0, film.size * 0.6)], "nửa.mp4"),
      new File([late], "muộn.mp4"),
      new File([film.slice(-film.size * 0.6)], "đuôi.mp4"),
    ])) as MediaItem[];
    expect(half!.duration).toBeGreaterThan(1);
    expect(half!.duration).toBeLessThan(4);
    expect(behind!.begin).toBeCloseTo(2);
    await vi.waitFor(() => expect(toast.mock.calls.join()).toContain('"nửa.mp4" bị hỏng một phần'));
    expect(Media.list()).toHaveLength(2);
  });

  test("a coding that browsers don't know is named, and the sound alone is offered", async () => {
    const confirm = vi.fn(async () => true);
    UI.confirm = confirm;
    const films = [await file(hevcUrl, "a.mp4"), await file(ac3Url, "b.mp4")];
    expect(await Media.importFiles(films)).toMatchObject([{ name: "b.mp4", audioTrack: true }]);
    expect(toast.mock.calls.map(([text]) => text)).toEqual([
      expect.stringContaining('Tiếng của "b.mp4" dùng mã AC-3'),
      expect.stringContaining("hình dùng mã H.265 (HEVC): quay hoặc chuyển sang H.264"),
    ]);
    expect(confirm).toHaveBeenCalledOnce();
    await vi.waitFor(() => expect(Media.list()[1]).toMatchObject({ name: "a (tiếng).m4a", kind: "audio" }));
  });

  test("sounds that are named like films come in as sounds, and take the place of no film", async () => {
    const voice = new File([await encodedSound("opus", 2, (t) => Math.sin(t * 3000))], "ghi âm.webm");
    const film = { ...saved("m1", voice.name), kind: "video" } as const;
    Media.fromJSON([film], new Map());
    await Media.importFiles([
      voice,
      await file(toneUrl, "tone.ogg", "video/ogg"),
      await file(coverUrl, "bìa đĩa.mp4"),
    ]);
    const [missing, ...sounds] = Media.list();
    expect(missing).toMatchObject({ id: "m1", kind: "video", missing: true });
    expect(sounds.map(({ kind, width, duration }) => [kind, width, Math.round(duration)])).toEqual([
      ["audio", 0, 2],
      ["audio", 0, 2],
      ["audio", 0, 1],
    ]);
    expect(await Media.relinkWith("m1", voice)).toBe(false);
    expect(toast.mock.calls).toEqual([[`Tệp "${voice.name}" không cùng loại (video)`, "error"]]);
    expect(await Media.relinkWith(sounds[1]!.id, voice)).toBe(true);
  });

  test("drawings of shapes come in, but none that could not be exported", async () => {
    const svg = (inside: string) =>
      new Blob([`<svg xmlns="http://www.w3.org/2000/svg" width="40" height="20">${inside}</svg>`]);
    const page =
      '<foreignObject width="9" height="9"><p xmlns="http://www.w3.org/1999/xhtml">a</p></foreignObject>';
    // The last shape of this file shows more than a billion others.
    const nested = Array.from(
      { length: 10 },
      (_, i) => `<g id="a${i + 1}">${`<use href="#a${i}"/>`.repeat(9)}</g>`,
    );
    const endless = svg(`<circle id="a0" r="9"/>${nested.join("")}`);
    const files = [svg("<circle r='9'/>"), svg(page), endless].map((one, i) => new File([one], `${i}.svg`));
    expect(await Media.importFiles(files)).toMatchObject([{ name: "0.svg", width: 40, height: 20 }]);
    const told = "Không đọc được tệp: 2.svg (có quá nhiều hình lồng nhau, hãy xuất nó thành PNG)";
    expect(toast.mock.calls).toEqual([[expect.stringContaining(told), "error"]]);
    const meta = { ...saved("m9", "3.svg"), mime: "image/svg+xml" };
    const { ids } = await Media.bringIn([{ meta, file: endless }]);
    expect(Media.get(ids.get("m9"))).toMatchObject({ missing: true });
  });
});

describe("importing", () => {
  test("goes file by file: media are listed, others refused by name, with a notice at the end", async () => {
    const changed = vi.fn();
    const stop = App.on("media:changed", changed);
    const items = await Media.importFiles([
      await file(clipUrl, "clip.mp4"),
      broken("notes.txt"),
      await file(pictureUrl, "picture.png"),
      await file(songUrl, "song.mp3"),
    ]);
    stop();
    expect(items).toEqual(Media.list());
    expect(items).toMatchObject([
      { id: "m1", kind: "video", width: 320, height: 180, duration: 3, file: { type: "video/mp4" } },
      { id: "m2", kind: "image", duration: 0 },
      { id: "m3", kind: "audio", width: 0, file: { type: "audio/mpeg" } },
    ]);
    expect((items[2] as MediaItem).duration).toBeCloseTo(4, 0);
    expect(toast.mock.calls).toEqual([["Không hỗ trợ tệp: notes.txt", "error"]]);
    expect(changed).toHaveBeenCalled();
  });

  test("pictures keep the order in which they were given, also when a later one is read first", async () => {
    const given = await file(pictureUrl, "b.png");
    const probe = Media._probe;
    const finished: string[] = [];
    vi.spyOn(Media, "_probe").mockImplementation(async (item) => {
      if (item.name === "a.png") await vi.waitFor(() => expect(finished).toContain("c.png"));
      const isWhole = await probe(item);
      finished.push(item.name);
      return isWhole;
    });
    const names = ["a.png", "b.png", "b.png", "hỏng.png", "c.png"];
    const files = names.map((name) => (name === "hỏng.png" ? broken(name) : new File([given], name)));
    files[2] = files[1]!;
    await Media.importFiles(files);
    expect(Media.list().map(({ id, name }) => `${id} ${name}`)).toEqual([
      "m1 a.png",
      "m2 b.png",
      "m3 b.png",
      "m5 c.png",
    ]);
    expect(new Set(Media.list().map(({ url }) => url)).size).toBe(4);
  });

  test("makes thumbnails with a long side of 120", async () => {
    await Media.importFiles([await file(clipUrl, "a.mp4"), await file(silentUrl, "b.mp4")]);
    const sizes = Media.list().map(async ({ thumb }) => {
      const picture = new Image();
      picture.src = thumb ?? "";
      await picture.decode();
      return [picture.width, picture.height];
    });
    expect(await Promise.all(sizes)).toEqual([
      [120, 68],
      [90, 120],
    ]);
  });

  test("makes a film's thumbnail when the browser has a picture, which is some time after the seek", async () => {
    const { drawImage } = CanvasRenderingContext2D.prototype;
    let draws = 0;
    vi.spyOn(CanvasRenderingContext2D.prototype, "drawImage").mockImplementation(function (
      this: CanvasRenderingContext2D,
      ...to: unknown[]
    ) {
      if (++draws > 3) drawImage.apply(this, to as never);
    });
    const [item] = (await Media.importFiles([await file(clipUrl, "a.mp4")])) as MediaItem[];
    const picture = await createImageBitmap(await (await fetch(item!.thumb!)).blob());
    const pen = new OffscreenCanvas(picture.width, picture.height).getContext("2d")!;
    pen.drawImage(picture, 0, 0);
    const { data } = pen.getImageData(0, 0, picture.width, picture.height);
    expect(new Set(new Uint32Array(data.buffer)).size).toBeGreaterThan(10);
  });

  test("an unreadable file leaves nothing but its number", async () => {
    expect(await Media.importFiles([broken("a.mp4"), await file(pictureUrl, "b.png")])).toHaveLength(1);
    expect(Media.list().map((item) => item.id)).toEqual(["m2"]);
    expect(toast.mock.calls).toEqual([[`Không đọc được tệp: a.mp4 ${UNREADABLE}`, "error"]]);
  });

  test("a single message names the refused files", async () => {
    const names = Array.from({ length: 8 }, (_, i) => `${i}.jpg`);
    await Media.importFiles([...names, "a.txt"].map((name) => broken(name)));
    expect(toast.mock.calls).toEqual([[expect.any(String), "error"]]);
    expect(toast.mock.calls[0]![0]).toMatch(
      /^Không đọc được tệp: 0.jpg, 1.jpg, .*5.jpg và 2 tệp khác \(.*\)\. Không hỗ trợ tệp: a.txt$/,
    );
  });

  test("gives up on a file that never answers", async () => {
    vi.useFakeTimers();
    const url = URL.createObjectURL(new MediaSource());
    const found = Media._probe({ ...saved("m1", "a.mp4"), kind: "video", url });
    await vi.advanceTimersByTimeAsync(16_000);
    vi.useRealTimers();
    expect(await found).toBe(false);
  });

  test("finds the length of a recording that does not tell it", async () => {
    const canvas = document.createElement("canvas");
    const ctx = canvas.getContext("2d");
    const recorder = new MediaRecorder(canvas.captureStream(30), { mimeType: "video/webm" });
    const parts: Blob[] = [];
    recorder.ondataavailable = ({ data }) => parts.push(data);
    // The recorder begins with the first picture, on a busy computer some time later.
    let end = Number.POSITIVE_INFINITY;
    recorder.onstart = () => {
      end = performance.now() + 600;
    };
    recorder.start();
    for (let i = 0; performance.now() < end; i++) {
      ctx?.fillRect((i * 5) % 300, 0, 4, 50);
      await new Promise((resolve) => setTimeout(resolve, 30));
    }
    await new Promise((resolve) => {
      recorder.onstop = resolve;
      recorder.stop();
    });
    const [item] = await Media.importFiles([new File(parts, "quay.webm")]);
    expect(item.duration).toBeGreaterThan(0.2);
    expect(item.duration).toBeLessThan(60);
  });

  test("hands special files to the first handler that knows them", async () => {
    const comp = { kind: "comp", compId: "C1" };
    App.registerFileHandler({
      id: "own",
      test: ({ name }) => name.endsWith(".own"),
      handle: async () => comp,
    });
    App.registerFileHandler({
      id: "bad",
      test: ({ name }) => name.endsWith(".bad"),
      handle: () => Promise.reject(new Error("hỏng")),
    });
    vi.spyOn(console, "error").mockImplementation(() => {});
    expect(await Media.importFiles([broken("a.bad"), broken("a.own")])).toEqual([comp]);
    expect(toast).toHaveBeenCalledWith("Không nhập được a.bad: hỏng", "error");
    App.reg.fileHandlers.remove("own");
    App.reg.fileHandlers.remove("bad");
  });

  test("of a file that was still being read ends with its project", async () => {
    const files = [await file(clipUrl, "a.mp4"), await file(pictureUrl, "b.png")];
    const importing = Media.importFiles(files);
    Media.reset();
    expect(await importing).toEqual([]);
    expect(Media.list()).toEqual([]);
  });
});

describe("linking again", () => {
  test("a file with a missing item's name takes over its id", async () => {
    const name = "Thân người.png";
    Media.fromJSON([saved("m7", name)], new Map());
    const layer = { ...newLayer("L1", "image", "a", [0, 0]), data: { mediaId: "m7" } };
    App.project.layers.push(layer);
    const rebuilt = vi.spyOn(App.Project, "reinitMedia");
    await Media.importFiles([broken(name)]);
    expect(Media.get("m7")).toMatchObject({ missing: true, width: 9, url: undefined });
    // macOS stores accents in file names as separate characters.
    const [item] = await Media.importFiles([await file(pictureUrl, name.normalize("NFD"))]);
    expect(item).toBe(Media.get("m7"));
    expect(await readable(Media.get("m7"))).toBe(true);
    expect(rebuilt).toHaveBeenCalledExactlyOnceWith("m7");
    expect(toast).toHaveBeenLastCalledWith(`Đã liên kết lại: ${name}`);
  });

  test("of several missing ones with its name a file is that of its size", async () => {
    const given = await file(pictureUrl, "IMG_1.png");
    const sizes = [1, given.size, 2];
    Media.fromJSON(
      sizes.map((size, i) => saved(`m${i}`, "IMG_1.png", size)),
      new Map(),
    );
    await Media.importFiles([given, given]);
    expect(Media.list().map(({ missing }) => missing)).toEqual([false, false, true]);
  });

  test("a file that went while the project is open is mended by itself, not by another one of its name", async () => {
    const given = await file(pictureUrl, "a.png");
    const [item] = await Media.importFiles([given]);
    const unreadable = { arrayBuffer: () => Promise.reject(new DOMException("", "NotFoundError")) };
    const gone = Object.assign(new File([given], "a.png"), { slice: () => unreadable });
    Object.assign(item!, { file: gone });
    await Media.importFiles([new File([given, "khác"], "a.png")]);
    expect(Media.list().map((one) => one.file === gone)).toEqual([true, false]);
    expect((await Media.importFiles([given]))[0]).toBe(item);
    expect([Media.list().length, await readable(Media.get("m1"))]).toEqual([2, true]);
  });

  test("by hand: another file, other facts; a file that fails changes nothing", async () => {
    const [item] = (await Media.importFiles([await file(silentUrl, "a.mp4")])) as MediaItem[];
    Object.assign(item, { audioTrack: false, peaks: { dur: 2 }, audioFix: "a (tiếng).wav" });
    const before = { ...item };
    expect(await Media.relinkWith("m1", broken("b.mp4"))).toBe(false);
    expect(await Media.relinkWith("m1", broken("b.png"))).toBe(false);
    expect(toast).toHaveBeenLastCalledWith('Tệp "b.png" không cùng loại (video)', "error");
    expect(item).toEqual(before);
    expect(await readable(item)).toBe(true);

    const replaced = vi.fn();
    const stop = App.on("media:replaced", replaced);
    expect(await Media.relinkWith("m1", await file(clipUrl, "b.mp4"))).toBe(true);
    stop();
    expect(item).toMatchObject({ name: "a.mp4", width: 320, duration: 3 });
    expect([item.audioTrack, item.peaks, item.audioFix]).toEqual([true, undefined, undefined]);
    expect(replaced).toHaveBeenCalledExactlyOnceWith({ id: "m1" });
    expect(await released(before)).toBe(true);
  });
});

describe("removing", () => {
  test("is refused while any layer of any composition uses the medium", async () => {
    await Media.importFiles([await file(pictureUrl, "a.png")]);
    const layer = { ...newLayer("L1", "image", "a", [0, 0]), data: { mediaId: "m1" } };
    const inner = { comp: { ...defaultComp(), id: "C2" }, layers: [layer] };
    App.project.replace([{ comp: { ...defaultComp(), id: "C1" }, layers: [] }, inner], "C1");
    Media.remove("m1");
    expect(toast).toHaveBeenLastCalledWith(
      "Media đang được dùng trong timeline, hãy xóa lớp trước.",
      "error",
    );
    // Only the hidden copy of a composition from before a cut still uses the medium.
    Object.assign(inner.comp, { hidden: true });
    App.project.comp.cut = { duration: 10, whole: "C2" };
    Media.remove("m1");
    expect(toast).toHaveBeenLastCalledWith(
      `Phần ẩn của bố cục đã cắt "${App.project.comp.name}" vẫn cần media này.`,
      "error",
    );
    const item = Media.get("m1");
    expect(item).toBeDefined();
    inner.layers.pop();
    Media.remove("m1");
    expect([Media.get("m1"), await released(item)]).toEqual([undefined, true]);
  });

  test("is forgotten when undo brings back a clip that shows the medium", async () => {
    await Media.importFiles([await file(pictureUrl, "a.png"), await file(pictureUrl, "b.png")]);
    for (const id of ["m1", "m2"]) Media.remove(id);
    const layer = { ...newLayer("L1", "image", "a", [0, 0]), data: { mediaId: "m1" } };
    App.project.layers.push(layer);
    App.emit("project:changed", { restored: true });
    expect(Media.list().map(({ name }) => name)).toEqual(["a.png"]);
    expect(await readable(Media.get("m1"))).toBe(true);
  });
});

describe("restoring", () => {
  test("from a document gives each earlier file once, the one of equal size first", async () => {
    const small = await file(pictureUrl, "a.png");
    const large = new File([small, "thêm"], "a.png");
    await Media.importFiles([small, large]);
    const earlier = new Map(Media.items);
    const list = [saved("m2", "a.png"), saved("m5", "a.png", large.size), saved("m9", "a.png")];
    Media.fromJSON(list, Media.items);
    expect(Media.list().map((item) => item.url)).toEqual([
      earlier.get("m1")?.url,
      earlier.get("m2")?.url,
      undefined,
    ]);
    expect(Media.list().map((item) => item.missing)).toEqual([false, false, true]);
    const [next] = await Media.importFiles([await file(pictureUrl, "b.png")]);
    expect(next.id).toBe("m10");
  });

  test("from a package reads media where they lie; what is not in it is missing", async () => {
    await Media.importFiles([await file(pictureUrl, "a.png"), await file(songUrl, "b.mp3")]);
    const old = Media.get("m1");
    const list = Media.toJSON(true).map((meta) => ({ ...meta, asset: `media/${meta.name}` }));
    const { blob } = await Zip.build([{ name: "media/a.png", blob: old?.file }]);
    Media.fromPackage(list, await Zip.read(blob));
    const [picture, song] = Media.list();
    expect(picture).toMatchObject({
      name: "a.png",
      missing: false,
      file: { name: "a.png", type: "image/png" },
    });
    expect(await picture.file?.arrayBuffer()).toEqual(await (await bytes(pictureUrl)).arrayBuffer());
    expect(song).toMatchObject({ name: "b.mp3", missing: true });
    expect([await released(old), await readable(picture)]).toEqual([true, true]);
    expect(picture).not.toHaveProperty("asset");
  });

  test("brings back every field that a feature has added to an item", async () => {
    const [item] = await Media.importFiles([await file(pictureUrl, "a.png")]);
    Object.assign(item!, { own: { a: [1] }, aiSeed: 0, svlComp: null });
    const [meta] = Media.toJSON();
    expect(meta).toMatchObject({ id: item!.id, name: "a.png", kind: "image", own: { a: [1] }, aiSeed: 0 });
    for (const field of ["file", "url", "missing", "thumb", "svlComp"])
      expect(meta).not.toHaveProperty(field);
    Media.fromJSON([JSON.parse(JSON.stringify(meta))], new Map());
    expect(Media.list()).toMatchObject([{ own: { a: [1] }, missing: true }]);
  });

  test("binds a medium to the package just written without forgetting what is known of it", async () => {
    const [item] = (await Media.importFiles([await file(clipUrl, "a.mp4")])) as MediaItem[];
    item.audioTrack = true;
    const before = item.url;
    Media.rebind("m1", new Blob([await bytes(clipUrl)]));
    expect(item).toMatchObject({ audioTrack: true, file: { name: "a.mp4", type: "video/mp4" } });
    expect(item.url).not.toBe(before);
    expect(await readable(item)).toBe(true);
  });
});

test("a group finds the composition made from its project file, never the root", () => {
  const comps = ["Nhân vật", "Nhân vật", "Khác"].map((name, i) => ({
    comp: { ...defaultComp(), id: `C${i + 1}`, name },
    layers: [],
  }));
  App.project.replace(comps, "C1");
  App.project.rootId = "C1";
  expect(Media.groupComp("Nhân vật.kivrel")).toBe("C2");
  expect(Media.groupComp("Nhân vật")).toBeUndefined();
  Media.fromJSON([{ ...saved("m1", "a"), group: "Nhân vật.kivrel", svlComp: "C3" }], new Map());
  expect(Media.groupComp("Nhân vật.kivrel")).toBe("C3");
  expect(Media.dragItem("comp:C3")).toMatchObject({ kind: "comp", compId: "C3", name: "Khác" });
  expect(Media.dragItem("comp:C9")).toBeUndefined();
});

describe("sound that a phone cannot play", () => {
  test("is split off as a WAV of the same samples", async () => {
    vi.spyOn(Media, "_isIOS").mockReturnValue(true);
    const info = { ok: true, audio: true, iosOk: false, codec: "Opus" };
    vi.spyOn(App.Mp4Info, "audioInfo").mockResolvedValue(info);
    const changed = new Promise<void>((resolve) => {
      toast.mockImplementation((_, kind) => kind === "warn" && resolve());
    });
    await Media.importFiles([await file(clipUrl, "phim.mp4")]);
    await changed;
    const [video, wav] = Media.list();
    expect([video.audioFix, wav.name, wav.kind]).toEqual(["phim (tiếng).wav", "phim (tiếng).wav", "audio"]);
    expect(wav.duration).toBeCloseTo(3, 1);
    expect(toast.mock.lastCall?.[0]).toBe(
      'Tiếng trong "phim.mp4" là Opus — iPad không phát được trực tiếp. Đã tách thành "phim (tiếng).wav" trong thư viện: kéo vào timeline cùng clip (và tắt tiếng clip video).',
    );
  });

  test("writes 16-bit samples, left and right in turn", () => {
    const sound = new AudioBuffer({ numberOfChannels: 3, length: 2, sampleRate: 8000 });
    sound.copyToChannel(new Float32Array([-1, 0.5]), 0);
    sound.copyToChannel(new Float32Array([2, -0.25]), 1);
    const wav = Media._wav(sound);
    expect([...new Int16Array(wav, 44)]).toEqual([-32768, 32767, 16383, -8192]);
    expect([...new Uint32Array(wav, 24, 2)]).toEqual([8000, 32_000]);
  });
});
