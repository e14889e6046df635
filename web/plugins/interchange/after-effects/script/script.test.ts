/*
 * Generates the import script from small models, runs it in a fake After Effects and checks the
 * project that comes out. The builders at the top give a model with one composition, and a test
 * overrides only the fields it is about. build joins the two steps and returns the compositions,
 * warnings, counters and summary of the run. The first tests read the script's source instead, as
 * the old engine knows only the third edition of the language.
 */
import { parse } from "acorn";
import { describe, expect, test } from "vitest";
import type { AEComp, AELayer, AEModel, AEProperty } from "../../after-effects-api";
import { script } from "./generate";
import { type HostOptions, runInAfterEffects } from "./test-kit";
import type { Group, Property, TextDoc } from "./test-properties";

/**
 * A property that does not move, in the shape setProp expects: a value under v and no keys.
 */
const still = <T>(v: T) => ({ v });
/**
 * A function rather than a constant, so that layers do not share one object. The position [50, 40]
 * is the middle of the 100 × 80 composition below.
 */
const xf = () => ({
  anchor: still([0, 0]),
  pos: still([50, 40]),
  scale: still([100, 100]),
  rotation: still(0),
  opacity: still(100),
});

/**
 * Counts on through the whole file, so that layers built in different tests do not share an id,
 * which parents and mattes refer to.
 */
let ids = 0;
/**
 * A red solid of 20 × 10 pixels. The fields in more come last and win; the cast is needed because
 * they may turn it into another kind of layer.
 */
const layer = (more: object): AELayer =>
  ({
    id: `L${++ids}`,
    name: `Lớp ${ids}`,
    start: 0,
    dur: 2,
    srcOffset: 0,
    enabled: true,
    masks: [],
    parent: null,
    kind: "solid",
    color: [1, 0, 0],
    w: 20,
    h: 10,
    xf: xf(),
    ...more,
  }) as unknown as AELayer;
const comp = (layers: AELayer[], more: Partial<AEComp> = {}): AEComp => ({
  id: "C1",
  name: "Phim",
  w: 100,
  h: 80,
  fps: 120,
  dur: 4,
  bg: [0, 0, 0],
  layers,
  ...more,
});
/**
 * The root must name the composition's id, C1. Fields in more replace whole entries: media given
 * there takes the place of the empty list.
 */
const model = (layers: AELayer[], more: Partial<AEModel> = {}): AEModel => ({
  version: "1",
  projectName: "Phim",
  folderName: "Phim",
  root: "C1",
  media: [],
  comps: [comp(layers)],
  warnings: [],
  ...more,
});
const build = (layers: AELayer[], more?: Partial<AEModel>, options?: HostOptions) =>
  runInAfterEffects(script.generate(model(layers, more)), options);

type Node = { type: string; [field: string]: unknown };
/**
 * Goes through arrays as well as nodes, since Object.values reads both. Only objects with a type
 * reach visit, parents before their children.
 */
function walk(node: unknown, visit: (node: Node) => void): void {
  if (typeof node !== "object" || node === null) return;
  if ("type" in node) visit(node as Node);
  for (const child of Object.values(node)) walk(child, visit);
}

describe("the script runs in the old engine", () => {
  const code = script.generate(model([layer({ name: 'a"\\\n\u2028Đỏ 😀' })]));

  test("it is plain ASCII and of the third edition of the language, reserved names included", () => {
    expect(code).toMatch(/^[\n -~]+$/);
    expect(code).toContain(String.raw`a\"\\\n\u2028\u0110\u1ecf \ud83d\ude00`);
    expect(() => parse(code, { ecmaVersion: 3, allowReserved: "never" })).not.toThrow();
  });

  test("it mixes no operators that the old engine groups otherwise, and calls nothing that came later", () => {
    const wrong: string[] = [];
    const later = /^(forEach|map|filter|reduce|some|every|trim|bind|isArray|includes|startsWith)$/;
    // With preserveParens a bracketed part is a node of its own. An inner node of the same type
    // directly below another therefore had no brackets: "a && b || c" is caught, "(a && b) || c"
    // passes, and so does "a && b && c".
    walk(parse(script.runtimeSource(), { ecmaVersion: 3, preserveParens: true }), (node) => {
      const { type, operator } = node;
      const inner = Object.values(node).filter((one) => (one as Node | null)?.type === type) as Node[];
      if (type === "ConditionalExpression" && inner.length) wrong.push("condition in a condition");
      if (type === "LogicalExpression" && inner.some((one) => one.operator !== operator))
        wrong.push("&& and ||");
      // Only the name of a called method counts for the list of later functions. Reading a field
      // such as rec.trim is allowed.
      const called = (node.callee as Partial<Record<string, Node>> | undefined)?.property?.name;
      for (const name of [called, node.name]) {
        if (later.test(String(called)) || name === "JSON" || name === "Object") wrong.push(String(name));
      }
    });
    expect(wrong).toEqual([]);
  });

  test("texts arrive as they were", () => {
    const name = 'a"\\\n\u2028Đỏ 😀';
    expect(build([layer({ name })]).comps[0]!.all[0]!.name).toBe(name);
  });
});

describe("keyframes", () => {
  const key = (t: number, v: unknown, i: string) => ({ t, v, i });
  // What the editor shows at the fraction u of a stretch. At 0.5 ease gives 0.5, easeIn 0.25 and
  // easeOut 0.75, while hold stays at 0 until the next key.
  const curves: Record<string, (u: number) => number> = {
    linear: (u) => u,
    ease: (u) => u * u * (3 - 2 * u),
    easeIn: (u) => u * u,
    easeOut: (u) => 1 - (1 - u) ** 2,
    hold: () => 0,
  };

  test.each(Object.keys(curves))("%s moves as in the editor, in every property", (i) => {
    // The curve under test runs from second 1 to second 3. Position also has a linear stretch
    // before it, so that its middle key has two different sides.
    const moving = {
      ...xf(),
      pos: { keys: [key(0, [0, 0], "linear"), key(1, [30, 40], i), key(3, [60, 0], "linear")] },
      scale: { keys: [key(1, [100, 50], i), key(3, [200, -50], "linear")] },
      rotation: { keys: [key(1, 10, i), key(3, 370, "linear")] },
    };
    const { comps, warnings, stats } = build([layer({ xf: moving })]);
    const [made] = comps[0]!.all;
    // For u = 0.5 the time is 2. With easeIn 0.25 of the way is done then: position [37.5, 30],
    // scale [125, 25] and rotation 100.
    for (const u of [0.1, 0.5, 0.8]) {
      const done = curves[i]!(u);
      const near = (match: string, values: number[]) =>
        made!.at(match, 1 + 2 * u).forEach((v, d) => void expect(v).toBeCloseTo(values[d]!, 3));
      near("ADBE Position", [30 + 30 * done, 40 - 40 * done]);
      near("ADBE Scale", [100 + 100 * done, 50 - 100 * done]);
      near("ADBE Rotate Z", [10 + 360 * done]);
      // The stretch before must stay linear, although its last key also carries the ease of the
      // next one.
      expect(made!.at("ADBE Position", u)[0]).toBeCloseTo(30 * u, 3);
    }
    // Three keys for position and two each for scale and rotation make 7. Only the three of
    // position are straightened.
    expect([warnings, stats.keys]).toEqual([[], 7]);
    expect((made!.transform.children[1] as Property).straight).toBe(3);
  });

  test("an expression that fails there is switched off and told", () => {
    const rotation: AEProperty<number> = { v: 5, expr: "time * 10" };
    const opacity: AEProperty<number> = { v: 5, expr: "lỗi" };
    // Both expressions are counted, as counting comes with the assignment and the error is read
    // afterwards.
    const { comps, warnings, stats } = build([layer({ xf: { ...xf(), rotation, opacity } })]);
    const [, , , turn, fade] = comps[0]!.all[0]!.transform.children as Property[];
    expect([turn!.expressionEnabled, fade!.expressionEnabled, stats.expr]).toEqual([true, false, 2]);
    expect(warnings).toEqual(["Biểu thức ở do mo bị lỗi trong AE: Error at line 1"]);
  });
});

describe("layers", () => {
  test("children stand where they stood, whatever origin their parent has there", () => {
    // The child's anchor [-10, -5] is half its size, counted from its centre, and so its top left
    // corner. Turned by 90°, its place [10, 0] becomes [0, 10]; added to the parent's [50, 40]
    // that gives [50, 50].
    const parent = layer({ kind: "null", xf: { ...xf(), rotation: still(90) } });
    const child = layer({
      parent: parent.id,
      xf: { ...xf(), pos: still([10, 0]), anchor: still([-10, -5]) },
    });
    const { comps } = build([child, parent]);
    // The child's top left corner is its anchor point. It lies 10 pixels from the parent's centre, and the parent is
    // rotated by 90°.
    comps[0]!.all[0]!.toComp(0, [0, 0]).forEach((v, i) => void expect(v).toBeCloseTo([50, 50][i]!));
  });

  test("the order stays, locked layers are filled first, and what is missing is told", () => {
    // No composition C9 exists, so this layer cannot be made and its child loses its parent. The
    // child must still be created, with its comment set and its lock on at the end.
    const lost = layer({ kind: "precomp", comp: "C9", name: "Mất" });
    const child = layer({ parent: lost.id, name: "Con", locked: true, comment: "ghi chú" });
    const { comps, warnings, undo } = build([lost, child, layer({ name: "Dưới", start: 9, dur: 1 })]);
    expect(comps[0]!.all.map(({ name, locked, comment }) => [name, locked, comment])).toEqual([
      ["Con", true, "ghi chú"],
      ["Dưới", false, ""],
    ]);
    expect(warnings).toEqual([
      'Không tạo được lớp "Mất" trong "Phim": thieu bo cuc long',
      'Không tìm thấy lớp cha của "Con"',
    ]);
    expect(undo).toBe(0);
  });

  test("texts get their outline below the letters, and no second boldness", () => {
    // The font is bold by itself, so the bold flag must not add a false boldness. Italic is not in
    // the font's name and has to be imitated.
    const text = { text: "a\rb", font: "Arial-BoldMT", size: 20, color: [1, 1, 1], stroke: [0, 0, 0] };
    const more = { strokeWidth: 3, bold: true, italic: true, align: "left", leading: 24, middle: [2, 6] };
    const { comps } = build([layer({ kind: "text", text: { ...text, ...more } })]);
    const doc = (comps[0]!.all[0]!.property("ADBE Text Properties") as Group).children[0] as Property;
    // The width goes from 3 to 6 because the outline lies below the letters, which cover its inner
    // half.
    expect(doc.value as TextDoc).toMatchObject({
      strokeWidth: 6,
      strokeOverFill: false,
      fauxBold: false,
      fauxItalic: true,
      justification: 1,
    });
    // The fake After Effects reports (0, −10) as the centre of the letters.
    expect(comps[0]!.all[0]!.at("ADBE Anchor Point", 0)).toEqual([-2, -16]);
  });

  test("masks and effects come in their order, effects of older versions by their other name", () => {
    const mask = (name: string, mode: string) => ({
      name,
      mode,
      inv: false,
      closed: true,
      path: still([0, 0, 1, 2, 3, 4, 5, 5, 0, 0, 0, 0]),
      feather: still(2),
      opacity: still(50),
      expansion: still(0),
    });
    const effect = {
      match: "ADBE Brightness & Contrast 2",
      fallback: "ADBE Brightness & Contrast",
      name: "Sáng",
      props: [
        { match: "ADBE BrightnessContrast-0001", alt: "Brightness", rec: still(12) },
        { match: "không có", alt: "Lạ", rec: still(1) },
      ],
    };
    const { comps, warnings } = build([
      layer({ masks: [mask("A", "add"), mask("B", "subtract")], effects: [effect] }),
    ]);
    const [, masks, effects] = comps[0]!.all[0]!.parts as Group[];
    expect((masks!.children as Group[]).map(({ name, maskMode }) => [name, maskMode])).toEqual([
      ["A", 1],
      ["B", 2],
    ]);
    const [path, feather] = (masks!.children[0] as Group).children as Property[];
    expect([path!.value, feather!.value]).toMatchObject([
      {
        vertices: [
          [10, 5],
          [15, 10],
        ],
      },
      [2, 2],
    ]);
    expect(((effects!.children[0] as Group).children[0] as Property).value).toBe(12);
    expect(warnings).toEqual([expect.stringContaining('"Lạ" trong hieu ung')]);
  });
});

test("effects whose parameters are numbered otherwise there get each value in the right place", () => {
  const prop = (match: string, alt: string, v: number) => ({ match, alt, rec: still(v) });
  const effects = [
    {
      match: "ADBE HUE SATURATION",
      name: "Hue/Saturation",
      props: [
        prop("ADBE HUE SATURATION-0002", "Master Hue", 30),
        prop("ADBE HUE SATURATION-0003", "Master Saturation", -20),
      ],
    },
    {
      match: "ADBE Color Balance",
      name: "Color Balance",
      props: [prop("ADBE Color Balance-0004", "Midtones Red", 7)],
    },
  ];
  const { comps, warnings } = build([layer({ effects })]);
  const made = comps[0]!.all[0]!.parts[2] as Group;
  const values = (made.children as Group[]).map(({ children }) =>
    (children as Property[]).map((one) => one.value),
  );
  // The number in a match name is not the place to rely on: the value for 0004 must land on the
  // first of three parameters and leave the others at 0. The first entry of Hue/Saturation is
  // skipped, as the model gives it no value.
  expect([values[0]!.slice(1), values[1], warnings]).toEqual([[30, -20], [7, 0, 0], []]);
});

describe("mattes", () => {
  const source = layer({ name: "Khuôn" });
  // Shared by both tests below. It refers to the source by id, so the same source layer has to be
  // in the composition.
  const matte = { src: source.id, type: "LUMA" };

  test("newer versions take any layer, and its eye stays as it is", () => {
    const { comps } = build([layer({ name: "A", matte }), source]);
    const target = comps[0]!.layer("A");
    expect([target.trackMatteLayer?.name, target.trackMatteType, comps[0]!.layer("Khuôn").enabled]).toEqual([
      "Khuôn",
      3,
      true,
    ]);
  });

  test("older versions get a copy above each layer, unless the source stands there and serves no other", () => {
    // Puts the name of a disabled layer in brackets, so that one list shows both order and
    // visibility.
    const names = (layers: AELayer[]) =>
      build(layers, {}, { newMattes: false }).comps[0]!.all.map(({ name, enabled }) =>
        enabled ? name : `(${name})`,
      );
    // The source already stands right above its only user and is taken as it is. With two users
    // each gets a disabled copy above it, and the source stays visible as a layer of its own.
    expect(names([source, layer({ name: "A", matte })])).toEqual(["Khuôn", "A"]);
    expect(names([source, layer({ name: "A", matte }), layer({ name: "B", matte })])).toEqual([
      "Khuôn",
      "(Khuôn (khuon))",
      "A",
      "(Khuôn (khuon))",
      "B",
    ]);
  });
});

describe("media", () => {
  const media: AEModel["media"] = [
    { id: "m:1", file: "media/a b.png", kind: "image" },
    { id: "p:L1", file: "media/puppet/x/x_00000.png", kind: "seq", seq: { fps: 25, count: 2 } },
  ];
  // Starts at second 3 and skips 1 second of its source, so the layer's startTime has to be 3 − 1
  // = 2.
  const film = layer({
    name: "Ảnh",
    kind: "footage",
    media: "m:1",
    hasSource: true,
    srcOffset: 1,
    start: 3,
    dur: 1,
  });
  // The paths of the package's files as they lie in a given folder. The underscore is needed
  // because package is a reserved word in modules.
  const package_ = (folder: string) => media.map(({ file }) => `${folder}/${file}`);

  test.each([
    ["beside the script", "/home/P_AE", undefined, ""],
    ["a level below", "/home/P_AE/P_AE", undefined, ""],
    ["beside the script's folder", "/home/khác", undefined, ""],
    ["where the user says, in the folder itself", "/xa/P_AE", "/xa/P_AE/media", " (bạn đã chọn)"],
  ])("is found %s", (_, folder, picks, note) => {
    // The user is asked only in the case with picks. There the media folder itself is chosen, and
    // the summary must name the folder above it.
    const { summary, imported, asked, comps } = build([film], { media }, { files: package_(folder), picks });
    expect(imported).toEqual([
      { file: `${folder}/media/a b.png`, sequence: undefined },
      { file: `${folder}/media/puppet/x/x_00000.png`, sequence: true, fps: 25 },
    ]);
    expect(summary).toContain(`- Thư mục media: ${folder}${note}`);
    expect([asked, comps[0]!.all[0]!.startTime]).toEqual([picks ? 1 : 0, 2]);
  });

  test("is found under names with other capitals", () => {
    const files = ["/home/P_AE/Media/A B.png"];
    // The path imported is the one on the disk, with its own capitals, not the one from the model.
    expect(build([film], { media }, { files }).imported[0]!.file).toBe(files[0]);
  });

  // No files are given, so nothing is found and the user is asked once. The layer's m:1 is among
  // the ten missing ones and becomes a red solid that says why. The lists in the summary are cut
  // short: 8 of the 10 files are named and 2 counted, and of the 30 warnings 5 are only counted.
  test("that is missing leaves red places and a list", () => {
    const many = Array.from({ length: 10 }, (_, i) => ({
      id: `m:${i}`,
      file: `media/${i}.webm`,
      kind: "video" as const,
    }));
    const warnings = Array.from({ length: 30 }, (_, i) => `cảnh báo ${i}`);
    const { comps, summary, asked } = build([film], { media: many, warnings });
    expect(comps[0]!.all[0]).toMatchObject({
      name: "Ảnh",
      label: 1,
      source: { color: [0.8, 0.1, 0.1], width: 640 },
      comment: expect.stringContaining("AE khong ho tro dinh dang .webm"),
    });
    expect(asked).toBe(1);
    expect(summary).toContain("KHÔNG NHẬP ĐƯỢC 10/10 tệp media");
    expect(summary).toContain("  ... và 2 tệp khác.");
    expect(summary).toContain("... va 5 canh bao khac.");
  });
});
