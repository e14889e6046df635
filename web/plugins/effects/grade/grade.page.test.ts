/*
 * Renders small scenes and compares the colours of single pixels, so layers, drawing stages and
 * adjustment layers are checked together. Most tests build a scene, paint it at a time and look at
 * points inside and outside a layer. Others count calls to show that work is saved, or check how
 * targets survive edits and what is handed to After Effects. The correction runs pixel by pixel
 * throughout.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import "../../../ui";
import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { Renderer } from "../../../engine/renderer/api";
import { box, type Fields, layerOf, paint, scene } from "../../../engine/renderer/test-kit";
import { remapRefs } from "../../../model/refs";
import { AdjLayer, Color } from "../grade-api";
import ".";
import "../../../engine/playback";
import "../../../layers";
import { defaultComp } from "../../../model/comp";

const RED = [255, 0, 0];
/**
 * Red without saturation keeps its luma: 0.299 · 255 = 76.2.
 */
const GREY = [76, 76, 76];
/**
 * Halfway between RED and GREY: (255 + 76) / 2 = 165.5, and 76 / 2 = 38.
 */
const HALF = [166, 38, 38];

/** Creates an adjustment layer that removes all colour from the layers below it. */
const adjustment = (id: string, fields: Fields = {}): Layer =>
  layerOf("adjustment", id, { saturation: -100, ...fields });
const rgb = (x = 20, y = 10, t = 0) => paint(t)(x, y).slice(0, 3);
const ticked = (...targets: string[]) => ({ adj: { mode: "sel" as const, targets } });

// The results then don't depend on a graphics card, and the spies on getImageData and
// applyPerPixel see the work.
beforeEach(() => {
  Color.forcePerPixel = true;
});
afterEach(() => vi.restoreAllMocks());

test("a grade acts on the layer's own pixels alone, and is listed once it is used", () => {
  const layer = box("a", { w: 20 }, { opacity: 50, saturation: -100 });
  scene(layer, box("b", {}));
  // Layer a is 20 wide around x = 20, so x = 2 shows b alone. At x = 20, half grey lies over red.
  // Had b been corrected too, the pixel would be plain grey.
  expect([rgb(20), rgb(2)]).toEqual([[165, 38, 38], RED]);
  const gradeRows = () => App.Anim.listProps(layer).filter(({ prop }) => Color.NAMES.includes(prop as never));
  expect(gradeRows()).toEqual([{ prop: "saturation", label: "Bão hòa" }]);
  layer.colorOn = false;
  expect(rgb()).toEqual(RED);
  Color.resetLayer(layer);
  expect([layer.colorOn, gradeRows()]).toEqual([true, []]);
});

// The second drawing lies at x = 80, outside the 40 pixels of the composition, and must cause no
// reading at all.
test("of a picture only the pixels around it are read, its soft edges included", () => {
  const layer = layerOf("drawing", "d", { saturation: -100, rotation: 30, pos: [32.3, 10.6] });
  layer.data = { w: 12, h: 6 };
  scene(layer, layerOf("drawing", "outside", { ...layer, id: "outside", pos: [80, 10] }));
  for (const one of App.project.layers) {
    App.layerType(one)!.init!(one);
    const pen = one.rt.canvas!.getContext("2d")!;
    pen.fillStyle = "#f00";
    pen.fillRect(0, 0, 12, 6);
  }
  const read = vi.spyOn(CanvasRenderingContext2D.prototype, "getImageData");
  const at = paint();
  // One reading, well below the 800 pixels of the frame. Turned by 30 degrees, the 12 × 6 drawing
  // needs a box of about 13.4 × 11.2.
  expect(read.mock.calls.map(([, , w, h]) => w * h < 300)).toEqual([true]);
  const seen = Array.from({ length: 800 }, (_, i) => at(i % 40, Math.floor(i / 40))).filter((p) => p[3]);
  expect(seen.length).toBeGreaterThan(70);
  // A box that cut off the soft edge would leave reddish pixels there, with r unlike g and b.
  expect(seen.every(([r, g, b]) => r === g && g === b)).toBe(true);
});

test("a still picture is graded once for frames that look the same, and anew after each change", () => {
  const layer = layerOf("drawing", "d", { saturation: -100 });
  layer.data = { w: 40, h: 20 };
  scene(layer);
  App.layerType(layer)!.init!(layer);
  const fill = (color: string) => {
    const pen = layer.rt.canvas!.getContext("2d")!;
    pen.fillStyle = color;
    pen.fillRect(0, 0, 40, 20);
    // Painting on the canvas changes no field of the layer, so the event has to announce the new
    // pixels.
    App.emit("layer:pixels", { id: layer.id });
  };
  const grading = vi.spyOn(Color, "applyPerPixel");
  const frames = () => Array.from({ length: 4 }, (_, i) => rgb(20, 10, i / 30));
  const all = (color: number[]) => [color, color, color, color];
  fill("#f00");
  // Four frames take two corrections, so the others reuse a kept picture.
  expect([frames(), grading.mock.calls.length]).toEqual([all(GREY), 2]);
  fill("#fff");
  expect(frames()).toEqual(all([255, 255, 255]));
  fill("#f00");
  expect(frames()).toEqual(all(GREY));
  layer.saturation = 0;
  layer.brightness = 100;
  // Brightness 100 adds a full 1 to each channel, which turns red into white. A picture kept from
  // the old values would still be grey.
  expect(frames()).toEqual(all([255, 255, 255]));
  layer.pos = [90, 10];
  // The layer has left the frame, so its kept picture must not appear at the old place.
  expect(frames()).toEqual(all([0, 0, 0]));
});

test("values from keys and expressions count as they are, and what is no number as nothing", () => {
  const layer = box("a", {}, { brightness: 400, hue: Number.NaN });
  // Brightness isn't limited to 100 here, while NaN becomes 0 and so can't spread through the
  // formula.
  expect(Color.gradeAt(layer, 0)).toMatchObject({ brightness: 400, hue: 0 });
});

test("without grades no pixel is read and no canvas is lent", () => {
  // One adjustment has no effect and the other is invisible, so neither may cost anything, even
  // over 100 frames.
  scene(adjustment("off", { saturation: 0 }), adjustment("hidden", { visible: false }), box("a", {}));
  const target = document.createElement("canvas").getContext("2d")!;
  const read = vi.spyOn(CanvasRenderingContext2D.prototype, "getImageData");
  const lend = vi.spyOn(Renderer, "canvas");
  for (let frame = 0; frame < 100; frame++) Renderer.render(target, frame / 30);
  expect([read.mock.calls.length, lend.mock.calls.length]).toEqual([0, 0]);
});

describe("an adjustment layer", () => {
  test("grades everything below it and nothing above", () => {
    scene(box("top", { w: 4 }), adjustment("x"), box("a", { w: 30 }));
    App.project.comp.bg = "#ff0000";
    const at = paint(0, {});
    // The points show the top layer, layer a and the bare background. The background counts as
    // below the adjustment, so it turns grey too.
    expect([at(20, 10), at(8, 10), at(1, 10)].map((p) => p.slice(0, 3))).toEqual([RED, GREY, GREY]);
  });

  // The two colours belong to x = 21 and x = 2. Moved to x = 0, the layer ends at x = 20, so 21 is
  // just outside. Turned or halved, it covers 10 to 30. The fade began one second ago and lasts
  // two, hence half strength.
  test.each<[string, Fields, number[][]]>([
    ["half opaque", { opacity: 50 }, [HALF, HALF]],
    ["half faded in", { fadeIn: 2, start: -1 }, [HALF, HALF]],
    ["half as large", { scale: [50, 50] }, [GREY, RED]],
    ["moved", { pos: [0, 10] }, [RED, GREY]],
    ["turned", { rotation: 90 }, [GREY, RED]],
    ["over", { start: 1 }, [RED, RED]],
    ["invisible", { opacity: 0 }, [RED, RED]],
    ["off", { colorOn: false }, [RED, RED]],
  ])("%s", (_, fields, expected) => {
    scene(adjustment("x", fields), box("a", {}));
    const close = (a: number[], b: number[]) => a.every((byte, i) => Math.abs(byte - b[i]!) <= 1);
    const found = [rgb(21), rgb(2)];
    // A colour within 1 of the expected one is replaced by it, so rounding passes and a failure
    // shows the colour actually found.
    expect(found.map((one, i) => (close(one, expected[i]!) ? expected[i] : one))).toEqual(expected);
  });

  test("grades only the ticked layers below it, matted ones too", () => {
    scene(
      box("above", { w: 4 }),
      adjustment("x", ticked("above", "low")),
      box("between", { w: 12 }),
      box("low", {}, { matte: { src: "m", mode: "alpha" } }),
      box("m", { w: 30 }, { visible: false }),
    );
    // At 20 the ticked layer above stays red, at 16 the unticked one does, and at 8 the target is
    // grey. The matte begins at x = 5, so x = 1 stays empty.
    expect([rgb(20), rgb(16), rgb(8), paint()(1, 10)[3]]).toEqual([RED, RED, GREY, 0]);
  });

  test("of two with one target, the lower one comes first", () => {
    const dark = adjustment("low", { ...ticked("a"), saturation: 0, brightness: -100 });
    scene(
      adjustment("high", { ...ticked("a"), saturation: 0, brightness: 50 }),
      dark,
      box("a", { color: "#fff" }),
    );
    // White goes to 0 first and then up by half, to 127.5, rounded to 128. In the other order, the
    // brighter white would be clamped and then fall to 0.
    expect(rgb()).toEqual([128, 128, 128]);
    scene(
      dark,
      adjustment("high", { ...ticked("a"), saturation: 0, brightness: 50 }),
      box("a", { color: "#fff" }),
    );
    expect(rgb()).toEqual([0, 0, 0]);
  });

  test("covers a nested composition by that one's size, with graded layers inside each other", () => {
    const inner = { ...defaultComp(), id: "C2", width: 20, height: 20 };
    const nested = layerOf("comp", "n", { data: { compId: "C2" }, brightness: 20 });
    const outer = { ...defaultComp(), id: "C1", width: 40, height: 20 };
    const content = box("a", { w: 20, h: 20 }, { pos: [10, 10], exposure: -1 });
    const all = adjustment("x", { pos: [10, 10] });
    App.project.replace(
      [
        { comp: outer, layers: [nested] },
        { comp: inner, layers: [all, content] },
      ],
      "C1",
    );
    const cover = vi.spyOn(Renderer, "drawCoverage");
    // Exposure -1 halves red to 128, the adjustment makes it 38, and the nested layer's brightness
    // of 20 adds 51, which gives 89.
    expect(rgb()).toEqual([89, 89, 89]);
    // The adjustment fills the inner composition of 20 × 20 but not the outer one of 40 × 20.
    // Measured against the outer one, it would need a coverage canvas.
    expect(cover).not.toHaveBeenCalled();
  });

  test("keeps its ticks while it grades everything, and follows copies of its targets", () => {
    const layer = adjustment("x");
    scene(layer, box("a", {}), layerOf("null", "n"), box("b", {}));
    expect(AdjLayer.candidates(layer).map(({ id }) => id)).toEqual(["a", "b"]);
    AdjLayer.setTarget(layer, "b", true);
    AdjLayer.setTarget(layer, "a", true);
    AdjLayer.setMode(layer, "all");
    // The targets were ticked as b, then a, yet come out as a, b. Changing the mode doesn't drop
    // them.
    expect([AdjLayer.mode(layer), AdjLayer.targets(layer)]).toEqual(["all", ["a", "b"]]);
    AdjLayer.setMode(layer, "sel");
    // A reference mapped to null is removed, and b follows its copy to b2.
    remapRefs([layer], { layer: (id) => (id === "a" ? null : `${id}2`) });
    expect(layer.adj).toEqual({ mode: "sel", targets: ["b2"] });
    AdjLayer.setTarget(layer, "b2", false);
    AdjLayer.setMode(layer, "all");
    // Without targets, the mode "all" leaves nothing to store, so the field itself disappears.
    expect("adj" in layer).toBe(false);
  });

  test("grades what it graded, and nothing else, after cuts, copies and moves into other compositions", () => {
    // The targets a and c have unticked layers beside them, so a correction that spreads or gets
    // lost changes the row of four colours.
    const parts = () => [
      adjustment("x", ticked("a", "c")),
      box("b", { w: 10 }, { pos: [5, 10] }),
      box("a", { w: 10 }, { pos: [15, 10] }),
      box("c", { w: 10 }, { pos: [25, 10] }),
      box("d", { w: 10 }, { pos: [35, 10] }),
    ];
    const row = (t = 0) => [5, 15, 25, 35].map((x) => rgb(x, 10, t));
    const edits: ((ids: (...ids: string[]) => Layer[]) => unknown)[] = [
      (of) => App.Project.split(of("a")[0]!, 2),
      (of) => App.Project.duplicateAll(of("a")),
      ...["a", "a c", "a b", "c d", "x", "x a", "x b c"].map(
        (ids) => (of: (...ids: string[]) => Layer[]) => App.Project.precompose(of(...ids.split(" "))),
      ),
    ];
    // Each edit starts from a new scene, since the one before has changed the layers.
    for (const edit of edits) {
      scene(...parts());
      App.edit("", () => edit((...ids) => App.project.layers.filter(({ id }) => ids.includes(id))));
      // The split is at 2 seconds, so time 0 shows the first part and time 3 the second. Both must
      // still be corrected.
      expect([row(), row(3)]).toEqual([0, 3].map(() => [RED, GREY, GREY, RED]));
    }
  });

  test("is numbered after the highest one, from the playhead to the end", () => {
    scene(
      layerOf("adjustment", "a", { name: "Lớp điều chỉnh" }),
      layerOf("adjustment", "b", { name: "Lớp điều chỉnh 3" }),
    );
    App.project.comp.duration = 8;
    App.state.time = 2;
    const layer = App.Project.addLayer("adjustment");
    // The number follows the highest one, 3, not the count of layers. From 2 to the end at 8
    // leaves a duration of 6.
    expect([layer.name, layer.start, layer.dur, layer.pos]).toEqual(["Lớp điều chỉnh 4", 2, 6, [20, 10]]);
    App.state.time = 7.9;
    // Just 0.1 seconds remain here, but a new layer lasts at least 0.5.
    expect(App.Project.addLayer("adjustment").dur).toBe(0.5);
    App.state.time = 0;
  });
});

describe("in After Effects", () => {
  const effects = (fields: Fields) => Color.aeEffects(box("a", {}, fields));

  test("temperature becomes a weaker colour balance, with a note", () => {
    const [effect, ...others] = effects({ temperature: 50 });
    expect(others).toEqual([]);
    expect(effect!.name).toBe("Color Balance");
    // Temperature 50 arrives as 35 for red and -35 for blue, with green left at 0.
    expect(effect!.props.map(({ alt, rec }) => [alt, rec])).toEqual([
      ["Midtones Red", { v: 35 }],
      ["Midtones Blue", { v: -35 }],
      ["Midtones Green", { v: 0 }],
    ]);
    expect(effect!.note).toContain("midtones");
  });

  test("keys go along with their times; what is unused or switched off does not", () => {
    const layer = box("a", {});
    App.Anim.setKey(layer, "brightness", 0, 0);
    // A single key with the value 0 changes nothing, so no effect is written. The second key, with
    // 20, makes the value used.
    expect(Color.aeEffects(layer)).toEqual([]);
    App.Anim.setKey(layer, "brightness", 1, 20);
    const { props } = Color.aeEffects(layer)[0]!;
    const keys = [0, 1].map((t) => ({ t, v: 20 * t, i: "ease" }));
    // The animated value keeps its key times, while the effect's other value is written as a plain
    // 0.
    expect(props.map(({ rec }) => rec)).toEqual([{ keys }, { v: 0 }]);
    layer.colorOn = false;
    expect(Color.aeEffects(layer)).toEqual([]);
  });
});
