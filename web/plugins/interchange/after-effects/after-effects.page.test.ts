/*
 * Exports small projects to After Effects, runs the generated script in the test kit's host and
 * compares the rebuilt layers with what the app's own renderer shows. The imports without names
 * are there for their side effects: they load the features whose layers, fields and `App` members
 * the tests use. `add` fills the open composition, `AEExport.build` turns the project into a
 * model, files, a script and warnings, and `compare` steps through the frames of the rebuilt film.
 * Tests about structure rather than pictures read the model or the warnings directly. The open
 * project is shared state, so it is renewed before each test.
 */
import "../../../ui";
import "../../../model";
import "../../../engine";
import "../../../layers";
import "../../../panels/viewer";
import "../../effects/distort";
import "../../animation/expressions";
import "../../animation/motion-path";
import "../../rig/ik";
import "../../rig/skeleton";
import "../../shapes/masks";
import "../../sound/amplitude";
import "../../sound/volume";
import ".";
import { beforeEach, expect, test, vi } from "vitest";
import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { planners } from "../../../engine/renderer/api";
import { markPieces } from "../../../model/pieces";
import { UI } from "../../../ui/api";
import type { AEBuildResult } from "../after-effects-api";
import { type HostOptions, runInAfterEffects } from "./script/test-kit";
import type { Property } from "./script/test-properties";

UI.toast = vi.fn();
const { Project, Renderer } = App;
/**
 * The plugin's index puts `build` on this object. Imports run before this line, so the function is
 * there when the tests start.
 */
const AEExport = App.AEExport!;

beforeEach(() => {
  Project.newProject();
  // 10 frames per second for 4 seconds give the 40 frames that `compare` steps through, so these
  // numbers and its loop have to change together.
  Object.assign(App.project.comp, { name: "Phim", width: 400, height: 300, fps: 10, duration: 4 });
});

/**
 * By default a layer stands in the middle of the 400 × 300 picture and lasts for the whole film.
 * It goes into whichever composition is open at the call, so inside `Project.withComp` it lands in
 * the other one.
 */
function add(type: string, fields: Partial<Layer> = {}): Layer {
  const layer = Object.assign(Project.makeBase(type), { pos: [200, 150], dur: 4 }, fields);
  // `Object.assign` has replaced `data` as a whole, so the defaults are merged in here. A test
  // that passes only `compId` still gets a width, a height and a color.
  layer.data = { w: 40, h: 20, color: "#ff0000", ...fields.data };
  Project.ensureRt(layer);
  App.project.layers.push(layer);
  return layer;
}

/**
 * Keyframes lie 1.5 s apart: three values stand at 0, 1.5 and 3 s. With two values the property
 * rests from 1.5 s until the end of the film.
 */
const moving = (prop: string, ...values: (number | number[])[]) => ({
  [prop]: values.map((v, i) => ({
    id: `${prop}${i}`,
    t: i * 1.5,
    v,
    interp: i ? ("easeIn" as const) : ("ease" as const),
  })),
});

/**
 * Lists the files as if the package had been unpacked under `/home`, with the script beside them.
 * `options` comes last, so a test can replace these paths.
 */
const run = ({ jsx, files, folder }: AEBuildResult, options: HostOptions = {}) =>
  runInAfterEffects(jsx, {
    files: files.map(({ path }) => `/home/${folder}/${path}`),
    script: `/home/${folder}/import.jsx`,
    ...options,
  });

/** Checks that the corners and the opacity of each layer are the same in the exported project, in every frame. */
async function compare(layers: Layer[], options?: HostOptions) {
  const result = await AEExport.build();
  const film = run(result, options);
  const made = film.comp(App.project.comp.name);
  for (const layer of layers) {
    const there = made.layer(layer.name);
    const { w, h } = Renderer.layerSize(layer, 0);
    for (let frame = 0; frame < 40; frame++) {
      const t = frame / 10;
      // The first and the third corner lie opposite each other: they match the top left and the
      // bottom right of the layer's own rectangle, before it is flipped or rotated.
      const [first, , third] = Renderer.corners(layer, t);
      // A layer with a width counts its points from its top left corner, one without a width from
      // its middle. A 40 × 20 layer therefore begins at [0, 0] or at [-20, -10].
      const off = there.width ? [0, 0] : [-w / 2, -h / 2];
      const points = [there.toComp(t, [off[0]!, off[1]!]), there.toComp(t, [off[0]! + w, off[1]! + h])];
      const where = `${layer.name} ở ${t} s`;
      const wanted = [first!, third!].flatMap(({ x, y }) => [x, y]);
      points.flat().forEach((v, i) => void expect(Math.abs(v - wanted[i]!), where).toBeLessThan(0.3));
      // Positions have to agree in all frames, even outside the layer's time. Opacity is compared
      // only while the layer is active. The app counts it from 0 to 1, After Effects in percent.
      if (Renderer.isActive(layer, t)) {
        const opacity = Renderer.layerState(layer, t).opacity * 100;
        expect(Math.abs(there.at("ADBE Opacity", t)[0]! - opacity), where).toBeLessThan(0.3);
      }
    }
  }
  // These are the warnings that the script reported while it ran; those of the export itself are
  // in `result.warnings`.
  return { film, result, warnings: film.warnings };
}

test("every layer stands there where it stands here, in every frame", async () => {
  const root = add("null", {
    name: "Gốc",
    keys: { ...moving("pos", [100, 100], [250, 180], [120, 60]), ...moving("rotation", 0, 90, -40) },
    childShift: [12, -7],
  });
  // The order matters, because the model's layers are picked by position below. "Mờ chồng" lasts 1
  // s with two fades of 0.8 s, so they overlap from 0.2 to 0.8 s.
  const layers = [
    root,
    add("solid", {
      name: "Con",
      parent: root.id,
      anchor: [5, -3],
      pos: [30, 10],
      ...{ flipH: true, scale: [50, 80] },
    }),
    add("solid", { name: "Lật", flipV: true, keys: moving("scale", [100, 100], [-50, 200]), rotation: 30 }),
    add("solid", { name: "Mờ dần", opacity: 80, start: 1, dur: 2, fadeIn: 0.5, fadeOut: 1 }),
    add("solid", { name: "Mờ và khóa", keys: moving("opacity", 20, 90, 10), fadeIn: 1, fadeOut: 1 }),
    add("solid", { name: "Mờ chồng", dur: 1, fadeIn: 0.8, fadeOut: 0.8 }),
    add("solid", {
      name: "Tính",
      expr: { pos: { on: true, text: "[value[0] + 20 * time, thisComp.width / 4]" } },
    }),
    add("solid", {
      name: "Tính con",
      parent: root.id,
      expr: { pos: { on: true, text: "[10 * time, value[1]]" } },
    }),
  ];
  // "Tính" keeps its live expression, so it is checked in the model below instead of frame by
  // frame.
  const { warnings, result } = await compare(layers.filter(({ name }) => name !== "Tính"));
  const [, , , fading, , , computed, child] = result.model.comps[0]!.layers;
  // The layer runs from 1 to 3 s. Fading in for 0.5 s ends at 1.5 s, fading out for 1 s begins at
  // 2 s, and the peak is the layer's own opacity of 80. Times are those of the composition, not of
  // the layer.
  expect(fading!.xf.opacity).toEqual({
    keys: [
      { t: 1, v: 0, i: "linear" },
      { t: 1.5, v: 80, i: "linear" },
      { t: 2, v: 80, i: "linear" },
      { t: 3, v: 0, i: "linear" },
    ],
  });
  expect(computed!.xf.pos).toMatchObject({ v: [200, 150], expr: expect.stringContaining("time") });
  // A similar expression on a child of "Gốc" becomes keyframes. Its text survives only as the
  // layer's comment, and it causes the single warning expected below.
  expect(child).toMatchObject({
    baked: 1,
    comment: "Biểu thức gốc (Vị trí, đã bake): [10 * time, value[1]]",
  });
  expect(child!.xf.pos).not.toHaveProperty("expr");
  expect(warnings).toEqual([expect.stringContaining('Lớp "Tính con": biểu thức của Vị trí được bake')]);
});

test("limbs that follow a target, and what follows a sound, are written as they are seen", async () => {
  const a = add("solid", { name: "Vai", pos: [100, 100], rotation: 10, start: 1, dur: 1 });
  const b = add("solid", { name: "Khuỷu", pos: [50, 0], rotation: 20, parent: a.id });
  const c = add("solid", { name: "Tay", pos: [40, 0], parent: b.id });
  const { target } = App.IK!.create({ layers: [c] })!;
  // The target's keyframes lie 50, about 63 and about 45 pixels from the shoulder at [100, 100],
  // which segments of 50 and 40 pixels can reach.
  target.keys = moving("pos", [130, 140], [80, 160], [60, 120]);
  // One byte per frame: 40 values at 10 per second cover the 4 s. They begin with 0, 47, 94, 141,
  // 188, 235 and then wrap around to 26, so the loudness jumps.
  const values = btoa(String.fromCharCode(...Array.from({ length: 40 }, (_, i) => (i * 47) % 256)));
  const loud = add("amplitude", { name: "Biên độ", data: { fps: 10, count: 40, values } });
  const jumping = add("solid", {
    name: "Nhảy",
    links: [{ prop: "posY", amp: loud.id, min: 0, max: -60, thr: 0.2 }],
  });
  const path = [0, 0, 0, 0, 40, 0, 60, 80, 0, -30, 0, 0, -50, 40, 0, 0, 0, 0];
  const way = { id: "w", name: "Đường", mode: "none" as const, inverted: false, closed: false, path };
  // The path belongs to a rotated layer, so whatever runs along it has to follow the layer's
  // transform too. `pathId` below refers to the mask's `id`, not to its name.
  const road = add("solid", {
    name: "Đường",
    rotation: 15,
    masks: [{ ...way, feather: 0, opacity: 100, expansion: 0 }],
  });
  const running = add("solid", {
    name: "Chạy",
    motion: {
      ...{ on: true, orient: true, rotOffset: 5, offset: [3, 4], loop: false, progress: 0 },
      src: { layerId: road.id, pathId: "w" },
    },
    keys: moving("motion:progress", 0, 100),
  });
  const { result, warnings } = await compare([a, b, c, jumping, running]);
  expect(result.model.comps[0]!.layers.find(({ name }) => name === "Nhảy")).toMatchObject({ baked: 1 });
  // "Chạy" is named twice, because `orient` bakes its rotation as well as its position. The hand
  // "Tay" isn't named: the limb's pose lies in the rotations of the two layers above it.
  expect(warnings.filter((text) => text.includes("bake"))).toEqual([
    'Lớp "Vai": IK 2 khúc → Xoay được bake thành keyframe từng khung.',
    'Lớp "Khuỷu": IK 2 khúc → Xoay được bake thành keyframe từng khung.',
    'Lớp "Nhảy": Liên kết biên độ → Vị trí được bake thành keyframe từng khung.',
    'Lớp "Chạy": Chuyển động theo đường → Vị trí được bake thành keyframe từng khung.',
    'Lớp "Chạy": Chuyển động theo đường (tự xoay) → Xoay được bake thành keyframe từng khung.',
  ]);
});

test("what the film leaves out is switched off there; layers that work on others are not", async () => {
  // `planners` outlives the project that `beforeEach` renews, so `stop` has to remove this planner
  // again, or it would hide layers in later tests.
  const stop = planners.add({
    id: "hand",
    plan: ({ layers, hidden }) => {
      for (const layer of layers) if (layer.name !== "Nền") hidden.add(layer);
    },
  });
  add("solid", { name: "Tay" });
  add("adjustment", { name: "Chỉnh màu" });
  add("solid", { name: "Nền" });
  const { model } = await AEExport.build();
  stop();
  // The planner hides both "Tay" and "Chỉnh màu", but only the solid is switched off.
  expect(model.comps[0]!.layers.map(({ name, enabled }) => [name, enabled])).toEqual([
    ["Tay", false],
    ["Chỉnh màu", true],
    ["Nền", true],
  ]);
});

test("compositions that are not open are read in their own time, sounds in decibels", async () => {
  const inner = Project.createComp({ name: "Trong", width: 200, height: 100, fps: 10, duration: 2 });
  Project.withComp(inner, () =>
    add("solid", {
      name: "Bên trong",
      pos: [50, 50],
      keys: moving("rotation", 0, 45),
      expr: { scale: { on: true, text: "anchorX" } },
    }),
  );
  const host = add("comp", { name: "Vỏ", srcOffset: 0.5, dur: 1, volume: 50, data: { compId: inner } });
  const sounding = add("comp", {
    name: "To dần",
    data: { compId: inner },
    keys: moving("volume", 0, 100),
    fadeOut: 1,
  });
  const { film, result } = await compare([host]);
  // The keyframe at 1.5 s stays at 1.5 s of the inner composition, although its host skips the
  // first 0.5 s.
  expect(film.comp("Trong").layer("Bên trong").at("ADBE Rotate Z", 1.5)).toEqual([45]);
  const [quiet, rising] = result.model.comps[0]!.layers;
  // Half the volume is 20 · log10(0.5) = -6.0206 dB.
  expect([quiet!.audio, quiet!.srcOffset]).toEqual([{ v: -6.0206 }, 0.5]);
  const levels = film.comp("Phim").layer(sounding.name).property("ADBE Audio Group") as never as {
    children: Property[];
  };
  for (const t of [0, 0.7, 1.5, 3.5, 4]) {
    // The layer ends at 4 s, so silence is expected there. Silence has no finite logarithm; it
    // counts as -100 dB, which is exactly the level of the limit 0.00001.
    const gain = t < 4 ? App.Volume!.gainOf(sounding, t) : 0;
    const decibels = gain < 0.00001 ? -100 : 20 * Math.log10(gain);
    expect(Math.abs((levels.children[0]!.at(t) as number[])[0]! - decibels)).toBeLessThan(0.5);
  }
  expect(rising!.hasSource).toBe(true);
});

test("a layer keeps its matte where the clip that cuts it out was cut itself", async () => {
  const inner = Project.createComp({ name: "Trong", duration: 9 });
  const first = add("solid", { name: "Khuôn", dur: 1.5, visible: false });
  const second = add("solid", { name: "Khuôn", start: 1.5, dur: 2.5, visible: false });
  markPieces(first, second);
  const matte = { src: first.id, mode: "luma" };
  add("comp", { name: "Phim con", start: 1, dur: 2, srcOffset: 3, data: { compId: inner }, matte });
  const { model } = await AEExport.build();
  // The clip runs from 1 to 3 s and its matte was cut at 1.5 s, so it becomes two layers. The
  // second starts 0.5 s later in its source, at 3.5 instead of 3, and takes the second piece as
  // its matte. The first two layers are the pieces themselves.
  expect(model.comps[0]!.layers.slice(2)).toMatchObject([
    { start: 1, dur: 0.5, srcOffset: 3, matte: { src: first.id, type: "LUMA" } },
    { start: 1.5, dur: 1.5, srcOffset: 3.5, matte: { src: second.id, type: "LUMA" } },
  ]);
});

test("texts stand by their letters, wherever those lie in the line", async () => {
  const text = { size: 100, font: "Arial", lineHeight: 1.2, align: "center", strokeWidth: 0 };
  for (const [i, letters] of ["xuân", "ĐÊM", "gy", " "].entries())
    add("text", { name: String(i), data: { ...text, text: letters } });
  const { model } = await AEExport.build();
  const [low, high, deep, none] = model.comps[0]!.layers.map(
    (layer) => layer.kind === "text" && layer.text.middle,
  );
  // y grows downward: accented capitals have their middle above that of "xuân", and the descenders
  // of "gy" pull theirs below it.
  expect([
    (low as number[])[1]! > (high as number[])[1]!,
    (deep as number[])[1]! > (low as number[])[1]!,
  ]).toEqual([true, true]);
  expect(none).toEqual([0, 0]);
});

test("media lie in the package once, other files of the same name beside them", async () => {
  const file = (text: string) => new File([text], "tiếng nói.wav", { type: "audio/wav" });
  const item = (id: string, content: string) =>
    App.Media.items.set(id, {
      id,
      name: "tiếng nói.wav",
      kind: "audio",
      file: file(content),
      size: 3,
      width: 0,
      height: 0,
      duration: 1,
    });
  // "m2" equals "m1" in name and content. "m3" has the same name and size but another last byte,
  // so only comparing the contents tells it apart.
  for (const [id, text] of [
    ["m1", "abc"],
    ["m2", "abc"],
    ["m3", "abd"],
  ] as const)
    item(id, text);
  for (const mediaId of ["m1", "m2", "m3", "m1"]) add("audio", { name: mediaId, data: { mediaId } });
  const drawn = add("drawing", { name: "Vẽ 1" });
  const { files, model } = await AEExport.build();
  expect(files.map(({ path }) => path)).toEqual([
    "import_Phim.jsx",
    "DOC_TOI_DAY.txt",
    "media/tieng_noi.wav",
    "media/tieng_noi_2.wav",
    `media/drawings/Ve_1_${drawn.id}.png`,
  ]);
  expect(model.comps[0]!.layers.map((layer) => layer.kind === "footage" && layer.media)).toEqual([
    "m:m1",
    "m:m1",
    "m:m3",
    "m:m1",
    `d:${drawn.id}`,
  ]);
  const readMe = files[1]!.text!;
  expect([readMe.startsWith("\uFEFFSelvaro"), /[^\r]\n/.test(readMe)]).toEqual([true, false]);
});

test("an export that is given up ends before anything is written", async () => {
  add("solid");
  const stop = new AbortController();
  // The first progress report aborts the export, so `build` has to notice the signal while it is
  // working. Writing is a separate call that is never reached.
  const work = AEExport.build({ signal: stop.signal, onProgress: () => stop.abort() });
  add("solid");
  await expect(work).rejects.toThrow("Đã hủy");
});

test.each<[string, Partial<Layer>]>([
  ["tốc độ 200 %", { speed: 2 }],
  ["phát ngược", { reverse: true }],
  ["Distort", { distort: [0.1, 0, 0, 0, 0, 0, 0, 0] }],
  ["Warp", { keys: { warp: [{ id: "k", t: 0, v: Array(18).fill(0) }] } }],
  ['biểu thức của "A › Mở rộng"', { expr: { "mask:a:expansion": { on: true, text: "time" } } }],
  [
    "đổi số đỉnh",
    {
      keys: {
        "mask:a:path": [12, 12, 18].map((n, t) => ({ id: `k${t}`, t, v: Array(n).fill(0) })),
      },
    },
  ],
])("what does not come along is told: %s", async (text, fields) => {
  const mask = {
    id: "a",
    name: "A",
    mode: "add",
    inverted: false,
    path: [0, 0, 0, 0, 0, 0],
    feather: 0,
    opacity: 100,
  };
  add("solid", { name: "Lớp", masks: [{ ...mask, expansion: 0 }] as Layer["masks"], ...fields });
  const { model, warnings } = await AEExport.build();
  // Exactly one warning may name the layer; warnings with another beginning are ignored.
  expect(warnings.filter((one) => one.startsWith('Lớp "Lớp": '))).toEqual([expect.stringContaining(text)]);
  const [path] = model.comps[0]!.layers[0]!.masks;
  // A vertex takes six numbers, so the keyframes have 2, 2 and 3 vertices. Only those before the
  // change remain.
  if (text === "đổi số đỉnh") expect(path!.path).toMatchObject({ keys: [{ t: 0 }, { t: 1 }] });
});
