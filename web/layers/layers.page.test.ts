import { Media } from "../engine/media/api";
import { Anim } from "../model/anim/api";
import "../model";
import "../engine";
import ".";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { App } from "../core/app";
import type { Layer, MediaItem } from "../core/records";
import { defaultComp } from "../model/comp";
import type { AddLayerOptions } from "../model/project/api";

beforeEach(() => {
  const comp = { ...defaultComp(), id: "C1", width: 200, height: 100 };
  App.project.replace([{ comp, layers: [] }], "C1");
  App.state.time = 0;
});
afterEach(() => vi.restoreAllMocks());

const add = (type: string, options?: AddLayerOptions): Layer => App.Project.addLayer(type, options);

function frame(t = 0): CanvasRenderingContext2D {
  const canvas = document.createElement("canvas");
  canvas.width = 200;
  canvas.height = 100;
  const ctx = canvas.getContext("2d")!;
  App.Renderer.render(ctx, t, { transparent: true });
  return ctx;
}

const pixel = (ctx: CanvasRenderingContext2D, x: number, y: number) => [...ctx.getImageData(x, y, 1, 1).data];

/** Returns the bounding box of everything that was drawn: left, top, right, bottom. */
function ink(ctx: CanvasRenderingContext2D): number[] {
  const { data } = ctx.getImageData(0, 0, 200, 100);
  const xs: number[] = [];
  const ys: number[] = [];
  for (let i = 0; i < data.length / 4; i++) {
    if (!data[i * 4 + 3]) continue;
    xs.push(i % 200);
    ys.push(Math.floor(i / 200));
  }
  return [Math.min(...xs), Math.min(...ys), Math.max(...xs), Math.max(...ys)];
}

test("what can be made anew, in the order of the menus", () => {
  const types = App.reg.layerTypes.registered().filter((type) => type.creatable);
  expect(types.map(({ id }) => App.reg.commands.get(`layer.new.${id}`)?.label)).toEqual([
    "Thêm văn bản",
    "Thêm lớp vẽ",
    "Thêm màu nền",
    "Null Object (lớp rỗng)",
  ]);
});

describe("text", () => {
  const text = (fields: Record<string, unknown>) => {
    const layer = add("text", { size: 20 });
    Object.assign(layer.data, fields);
    return layer;
  };
  const size = (layer: Layer) => App.Renderer.layerSize(layer, 0);

  test("an empty line counts as one", () => {
    expect(size(text({ text: "A" })).h).toBe(40);
    expect(size(text({ text: "A\n" })).h).toBe(64);
    expect(size(text({ text: "", strokeWidth: 2 })).h).toBe(44);
    expect(size(text({ text: "" })).w).toBeGreaterThan(20);
  });

  test("lines keep to their side of the box", () => {
    const layer = text({ text: "MMMMMM\n.", align: "left" });
    const { w } = size(layer);
    const lower = () => {
      const ctx = frame();
      ctx.clearRect(0, 0, 200, 50);
      return ink(ctx);
    };
    expect(lower()[2]).toBeLessThan(100 - w / 2 + 20);
    layer.data.align = "right";
    expect(lower()[0]).toBeGreaterThan(100 + w / 2 - 20);
    layer.data.align = "center";
    expect(Math.abs(lower()[0]! - 100)).toBeLessThan(5);
  });

  test("the outline shows with its full width outside the letters", () => {
    const layer = text({ text: "I", size: 40 });
    const [left, , right] = ink(frame());
    Object.assign(layer.data, { strokeWidth: 5, stroke: "#ff0000" });
    const ctx = frame();
    const outlined = ink(ctx);
    expect([left! - outlined[0]!, outlined[2]! - right!]).toEqual([5, 5]);
    expect(pixel(ctx, 100, 50)).toEqual([255, 255, 255, 255]);
  });

  test("a fading text shines through evenly: neither its outline nor other letters are seen through it", () => {
    const layer = text({ text: "WAVES\nẬgjy", size: 40, lineHeight: 0.7, strokeWidth: 5, stroke: "#ff0000" });
    layer.rotation = 10;
    const whole = frame().getImageData(0, 0, 200, 100).data;
    layer.opacity = 40;
    const faded = frame().getImageData(0, 0, 200, 100).data;
    const off = whole.map((byte, i) => (i % 4 === 3 ? Math.abs(byte * 0.4 - faded[i]!) : 0));
    expect(Math.max(...off)).toBeLessThanOrEqual(2);
    const inside = whole.findIndex(
      (_, i) => i % 4 === 0 && whole.slice(i, i + 4).every((byte) => byte === 255),
    );
    expect([...faded.slice(inside, inside + 4)]).toEqual([255, 255, 255, 102]);
  });

  test("the outline of one line leaves the letters of the next one whole", () => {
    text({ text: "█\n█", size: 40, lineHeight: 0.9, strokeWidth: 12, stroke: "#ff0000" });
    const { data } = frame().getImageData(100, 20, 1, 60);
    expect(data.filter((_, i) => i % 4 === 1).every((green) => green === 255)).toBe(true);
  });

  test("a title that moves or grows slowly doesn't hop", () => {
    const layer = text({ text: "HH", size: 40 });
    /** Returns the centre of the letters. */
    const centre = (t: number) => {
      const { data } = frame(t).getImageData(0, 0, 200, 100);
      let [sum, x, y] = [0, 0, 0];
      for (let i = 0; i < data.length / 4; i++) {
        const alpha = data[i * 4 + 3]!;
        sum += alpha;
        x += alpha * (i % 200);
        y += alpha * Math.floor(i / 200);
      }
      return [x / sum, y / sum] as const;
    };
    for (const rotation of [0, 90]) {
      layer.rotation = rotation;
      for (const [prop, from, to] of [
        ["pos", [100, 50], [101, 51]],
        ["scale", [100, 100], [105, 105]],
      ] as const) {
        layer.keys = {};
        Anim.setKey(layer, prop, 0, [...from]);
        Anim.setKey(layer, prop, 1, [...to]);
        const [x, y] = centre(0);
        for (let t = 0; t < 1; t += 0.1) {
          const way = prop === "pos" ? t : 0;
          const errors = centre(t).map((place, i) => Math.abs(place - [x, y][i]! - way));
          expect(Math.max(...errors)).toBeLessThan(0.3);
        }
      }
    }
  });

  test("a title that has come to rest doesn't jump where its clip is cut", () => {
    const layer = text({ text: "HH" });
    Anim.setKey(layer, "pos", 0, [0, 50.4]);
    Anim.setKey(layer, "pos", 1, [100, 50.4]);
    const seen = () => [2, 4].map((t) => frame(t).getImageData(0, 0, 200, 100).data.join());
    const before = seen();
    App.edit("Cắt", () => App.Project.split(layer, 3));
    expect(seen()).toEqual(before);
    expect(before[0]).toBe(before[1]);
  });

  test("a title that is scaled to no width isn't seen", () => {
    Object.assign(text({ text: "HH" }), { scale: [0, 100] });
    expect(frame().getImageData(0, 0, 200, 100).data.some(Boolean)).toBe(false);
  });

  test("lines of a small text keep their distance when they are seen from close by", () => {
    const layer = text({ text: "H\nH\nH", size: 6 });
    for (const t of [1, 2]) Anim.setKey(layer, "anchor", t, [t, 0]);
    layer.scale = [400, 400];
    const ctx = frame();
    const rows = Array.from({ length: 100 }, (_, y) => ctx.getImageData(0, y, 200, 1).data.some(Boolean));
    const tops = rows.flatMap((isPainted, y) => (isPainted && !rows[y - 1] ? y : []));
    const distances = tops.slice(1).map((top, i) => top - tops[i]!);
    expect(distances).toHaveLength(2);
    expect(Math.max(...distances) - Math.min(...distances)).toBeLessThan(2);
  });

  test("letters of moving titles stand on the edge of a pixel, also at both ends of a long line", () => {
    const layer = text({ text: Array(40).fill("HH").join(" ") });
    for (const t of [1, 2]) Anim.setKey(layer, "anchor", t, [t, 0]);
    for (const fontSize of [20, 21, 22, 23, 24]) {
      layer.data.size = fontSize;
      for (const scale of [100, 200]) {
        const half = (size(layer).w / 2) * (scale / 100);
        for (const x of [half, 200 - half]) {
          Object.assign(layer, { pos: [x, 50], scale: [scale, scale] });
          const ctx = frame();
          const lowest = ctx.getImageData(0, ink(ctx)[3]!, 200, 1).data;
          expect(Math.max(...lowest.filter((_, i) => i % 4 === 3))).toBeGreaterThan(250);
        }
      }
    }
  });

  test.each([
    "AV. To  Wa, Tế AV. To  Wa, Tế AV. To  Wa, Tế AV. To  Wa, Tế AV. To  Wa, Tế",
    "ab שלום עולם 12 שלום עולם ab שלום עולם 12 שלום עולם ab שלום עולם 12 שלום עולם",
  ])("the words of a long line stand where the browser puts them: %s", (line) => {
    const { w } = size(text({ text: line }));
    expect(w).toBeGreaterThan(600);
    App.project.layers[0]!.pos[0] = w / 2;
    const expected = document.createElement("canvas").getContext("2d")!;
    expected.font = 'bold 20px "Arial", sans-serif';
    expected.textAlign = "center";
    expected.setTransform(1, 0.001, 0, 1, w / 2, 50);
    expected.fillText(line, 0, 0);
    /** Returns how much ink there is in each column of pixels. */
    const columns = (ctx: CanvasRenderingContext2D) => {
      const { data } = ctx.getImageData(0, 0, 200, 100);
      const sums = new Array<number>(200).fill(0);
      for (let i = 3; i < data.length; i += 4) sums[((i - 3) / 4) % 200]! += data[i]! / 255;
      return sums;
    };
    const wanted = columns(expected);
    const off = columns(frame()).map((sum, i) => Math.abs(sum - wanted[i]!));
    expect(Math.max(...wanted)).toBeGreaterThan(5);
    expect(Math.max(...off)).toBeLessThan(4);
  });
});

test("null layers count on from the highest number and are not drawn", () => {
  for (const name of ["Null 1", "Null 7", "Null 9b"]) add("null", { name });
  const layer = add("null");
  expect(layer.name).toBe("Null 8");
  expect(frame().getImageData(0, 0, 200, 100).data.some(Boolean)).toBe(false);
  expect(App.Renderer.corners(layer, 0)[0]).toEqual({ x: 50, y: 0 });
});

describe("pictures", () => {
  const item = (fields: Partial<MediaItem>) => {
    const media = { id: "m1", name: "p.png", kind: "image", duration: 0, size: 1, ...fields } as MediaItem;
    vi.spyOn(Media, "get").mockReturnValue(media);
  };

  test.each([
    [400, 100, 50],
    [10, 10, 1000],
    [0, 0, 100],
  ])("%s × %s fits the composition at %s %%", (width, height, scale) => {
    item({ width, height });
    expect(add("image", { mediaId: "m1" }).scale).toEqual([scale, scale]);
  });

  test("a missing picture leaves a dark box of its size", () => {
    item({ width: 100, height: 100 });
    const at = frame;
    add("image", { mediaId: "m1" });
    expect([pixel(at(), 100, 50), pixel(at(), 20, 50)]).toEqual([
      [42, 42, 42, 255],
      [0, 0, 0, 0],
    ]);
  });
});

describe("nested compositions", () => {
  /** Creates a composition with a red square that is visible only in the third second. */
  function child(): string {
    const id = App.Project.createComp({ width: 50, height: 50, duration: 4 });
    App.Project.withComp(id, () => {
      const solid = add("solid", { start: 2, dur: 1, select: false });
      solid.data.color = "#ff0000";
    });
    return id;
  }

  test("show their own time from the source offset on", () => {
    const layer = add("comp", { compId: child(), start: 1 });
    expect(layer.dur).toBe(4);
    expect([1, 3.5, 4.5].map((t) => pixel(frame(t), 100, 50)[3])).toEqual([0, 255, 0]);
    layer.srcOffset = 2;
    layer.scale = [200, 200];
    expect([pixel(frame(1), 52, 50)[3], pixel(frame(1), 45, 50)[3]]).toEqual([255, 0]);
  });

  test("one inside itself draws six levels, each smaller, and then an outline", () => {
    const dot = add("solid", { pos: [0, 0] });
    Object.assign(dot, { data: { color: "#ff0000", w: 100, h: 100 }, pos: [50, 50] });
    const layer = add("comp", { compId: "C1", dur: 5 });
    Object.assign(layer, { pos: [150, 50], scale: [50, 50] });
    const ctx = frame();
    // Each nesting level fills the right half of the level around it. The left half is red.
    const reds = [50, 125, 162, 181, 190, 195, 197].map((x) => pixel(ctx, x, 50)[0]! > 200);
    expect(reds).toEqual(Array(7).fill(true));
    expect(App.Renderer._depth).toBe(0);
  });

  test("a missing one is an outline", () => {
    add("comp", { compId: "C99" });
    expect(App.Renderer.layerSize(App.project.layers[0]!, 0)).toEqual({ w: 640, h: 360 });
    expect(pixel(frame(), 100, 50)[3]).toBe(0);
  });
});
