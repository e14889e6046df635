/*
 * Paints small scenes with masked layers and checks the alpha of single pixels. Most tests use
 * `masked` to set up a layer 40 pixels wide whose middle is at x = 20 of the picture, so x in the
 * picture is x in the layer plus 20. `alphas` then reads the row at y = 10. The tests cover
 * combining modes, soft edges, layer transforms, nested compositions and the box that a masked
 * layer reports.
 */
import { afterEach, expect, test, vi } from "vitest";
import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { util } from "../../../core/util";
import { drawStages, Renderer } from "../../../engine/renderer/api";
import { box, layerOf, paint, scene } from "../../../engine/renderer/test-kit";
import "../../../ui";
import "../../../shell";
import "../../../layers";
import { type FlatPath, rect } from "../../../model/path/bezier";
import { type Mask, Masks } from "../masks-api";
import ".";

// Some tests replace members of objects that all tests share, such as `util`, so these must be
// restored.
afterEach(() => vi.restoreAllMocks());

/**
 * Opens a red layer of 40 × 20 pixels in the centre of the composition, with these masks. By default, a mask covers
 * the right half.
 */
function masked(...masks: Partial<Mask>[]): Layer {
  const layer = box("a", {});
  scene(layer);
  // `half` is declared further down, which works because `masked` runs only after the module has
  // loaded.
  for (const { path = half(0, 20), ...fields } of masks) Object.assign(Masks.add(layer, path), fields);
  return layer;
}

const half = (from: number, to: number): FlatPath => rect(from, -10, to, 10);

/** Returns the alpha of the picture at these x positions. */
const alphas = (...xs: number[]) => {
  // One painting serves all positions, so the values come from the same picture.
  const at = paint();
  return xs.map((x) => at(x, 10)[3]);
};

const LEFT = half(-20, 0);
const MIDDLE = half(-10, 10);

// The positions 2, 13, 27 and 37 are -18, -7, 7 and 17 in the layer. `LEFT` covers the first two,
// `MIDDLE` the second and third, and the default mask the last two. For "grown", the mask starts
// at 12 - 8 = 4 and so reaches 7. For "shrunk", it spans -16 to -4, which leaves out -18 but keeps
// -7.
test.each<[string, Partial<Mask>[], number[]]>([
  ["add", [{}], [0, 0, 255, 255]],
  ["add twice", [{ path: LEFT }, {}], [255, 255, 255, 255]],
  ["a first subtract", [{ mode: "subtract" }], [255, 255, 0, 0]],
  ["a first subtract without strength", [{ mode: "subtract", opacity: 0 }], [255, 255, 255, 255]],
  ["a first intersect", [{ mode: "intersect" }], [0, 0, 255, 255]],
  ["add, then intersect", [{}, { mode: "intersect", path: MIDDLE }], [0, 0, 255, 0]],
  ["add, then half an intersect", [{}, { mode: "intersect", path: MIDDLE, opacity: 50 }], [0, 0, 128, 0]],
  ["add, then subtract", [{}, { mode: "subtract", path: MIDDLE }], [0, 0, 0, 255]],
  ["subtract, then add", [{ mode: "subtract", path: MIDDLE }, {}], [255, 0, 255, 255]],
  ["inverted", [{ inverted: true }], [255, 255, 0, 0]],
  ["half strength", [{ opacity: 50 }], [0, 0, 128, 128]],
  ["grown", [{ path: half(12, 20), expansion: 8 }], [0, 0, 255, 255]],
  ["shrunk", [{ path: LEFT, expansion: -4 }], [0, 255, 0, 0]],
  ["none", [{ mode: "none" }], [255, 255, 255, 255]],
  ["open", [{ closed: false }], [255, 255, 255, 255]],
  ["a lone vertex", [{ path: [0, 0, 0, 0, 0, 0] }], [255, 255, 255, 255]],
  ["none beside a real one", [{}, { mode: "none", path: LEFT }], [0, 0, 255, 255]],
])("%s", (_, masks, expected) => {
  masked(...masks);
  expect(alphas(2, 13, 27, 37)).toEqual(expected);
});

test("a soft mask stays right however large its layer is shown", () => {
  const layer = masked({ path: half(0, 20), feather: 10 });
  layer.scale = [51_000, 51_000];
  // The pixel lies on the mask's edge, where about half the strength is expected. A precision of
  // -2 accepts a difference of less than 50.
  expect(alphas(20)[0]).toBeCloseTo(128, -2);
});

test("what is bent or drawn beyond the layer's frame is not cut there", () => {
  const layer = masked({ inverted: true, path: half(-1, 1) });
  // The frame now spans 17 to 23 in the picture, and the inverted mask hides 19 to 21. Of the
  // positions read, only 18 shows the layer.
  layer.data.w = 6;
  expect(alphas(8, 18, 20, 32)).toEqual([0, 255, 0, 0]);
  // This stage stretches the content sixfold, to 2 to 38, while the hole stays at 19 to 21.
  // Positions 8 and 32 become visible only if the masks stage doesn't cut at the original frame.
  const remove = drawStages.add({
    id: "wide",
    order: 50,
    run(ctx, _, next) {
      ctx.scale(6, 1);
      next(ctx);
    },
  });
  expect(alphas(8, 18, 20, 32)).toEqual([255, 255, 0, 255]);
  // Stages are registered globally, so the later tests would be stretched too.
  remove();
});

test("all that masks leave of a picture lies in the box that it is read from, and that is no larger than needed", () => {
  const layer = layerOf("drawing", "d", { rotation: 10 });
  layer.data = { w: 40, h: 20 };
  scene(layer);
  App.layerType(layer)!.init!(layer);
  layer.rt.canvas!.getContext("2d")!.fillRect(0, 0, 40, 20);
  const mask = Object.assign(Masks.add(layer, rect(-14, -3, -9, 3)), { feather: 3, expansion: 1 });
  // Returns whether all visible pixels of the row at y = 8 lie inside the reported box, and
  // whether this box is narrower than 25 pixels.
  const look = () => {
    const at = paint();
    const { left, width } = Renderer.boxOn(document.createElement("canvas").getContext("2d")!, layer, 0)!;
    const seen = Array.from({ length: 40 }, (_, x) => x).filter((x) => at(x, 8)[3]);
    // Makes sure that the row really crosses the visible part.
    expect(seen.length).toBeGreaterThan(4);
    return [seen[0]! >= left && seen.at(-1)! < left + width, width < 25];
  };
  expect(look()).toEqual([true, true]);
  // Inverted, the mask hides only a small spot, so the box must be wide again.
  mask.inverted = true;
  expect(look()).toEqual([true, false]);
});

test("the layer's opacity counts once, and its place carries the masks", () => {
  // The half turn brings the masked right half to the left. Opacity applied twice would give about
  // 64 instead of 128.
  Object.assign(masked({}), { opacity: 50, rotation: 180 });
  expect(alphas(2, 37)).toEqual([128, 0]);
});

test.each([true, false])("a soft edge, also where the browser can't blur (it can: %s)", (works) => {
  // With false, the blur comes from `util.blurCanvas` instead of the canvas filter.
  vi.spyOn(util, "canvasFilterOK", "get").mockReturnValue(works);
  masked({ feather: 8 });
  // The edge is at 20, and a feather of 8 blurs with a radius of 4 pixels. Position 5 is beyond
  // its reach, 17 gets a little, and 30 is almost fully covered.
  const [far, before, edge, behind] = alphas(5, 17, 20, 30) as [number, number, number, number];
  expect(far).toBe(0);
  expect(before).toBeGreaterThan(20);
  expect(edge).toBeGreaterThan(before);
  expect(edge).toBeLessThan(200);
  expect(behind).toBeGreaterThan(230);
});

test("a softer picture is softer at each scale alike", () => {
  masked({ feather: 8 });
  const small = paint()(17, 10)[3]!;
  // At half the scale, (8, 5) is the same spot as (17, 10) in the full picture.
  const large = paint(0, { transparent: true, scale: 0.5 })(8, 5)[3]!;
  expect(Math.abs(small - large)).toBeLessThan(40);
});

test("masks inside masked compositions have canvases of their own, also after an error and a release", () => {
  const inner = box("inner", {});
  const outer = Object.assign(App.Project.addLayer("comp", { select: false }), { id: "outer" });
  scene(outer);
  App.project.comps.set("C2", { comp: { ...App.project.comp, id: "C2" }, layers: [inner] });
  Object.assign(outer, { pos: [20, 10], data: { compId: "C2" } });
  Masks.add(inner, MIDDLE);
  // The outer mask keeps 0 to 20 and the inner one -10 to 10, so only 0 to 10 remains, which
  // contains just position 27.
  Masks.add(outer, half(0, 20));
  const expected = [0, 0, 255, 0];
  expect(alphas(2, 13, 27, 37)).toEqual(expected);
  vi.spyOn(console, "error").mockImplementation(() => {});
  // The error strikes while both compositions are being drawn, when temporary canvases are in use.
  // The pictures after it must still be right.
  const broken = vi.spyOn(App.layerType(inner)!, "draw").mockImplementation(() => {
    throw new Error("broken");
  });
  paint();
  broken.mockRestore();
  App.Renderer.release();
  expect(alphas(2, 13, 27, 37)).toEqual(expected);
  // The spy starts after a complete painting, so canvases made again after the release don't
  // count. A single new canvas shows that the temporary ones are reused.
  const create = vi.spyOn(document, "createElement");
  alphas(2);
  expect(create.mock.calls.filter(([tag]) => tag === "canvas")).toHaveLength(1);
});

test("masks and their keyframes go along when the frame of a drawing's bitmap moves", () => {
  const layer = masked({ path: [1, 2, 3, 4, 5, 6] });
  const [mask] = Masks.list(layer);
  App.Anim.setKey(layer, Masks.prop(mask!, "path"), 0, [1, 2, 3, 4, 5, 6]);
  const by = { x: 10, y: -20 };
  App.Draw.moveFrame(layer, { pixels: by, local: by });
  // Only the vertex (1, 2) moves, to (11, -18). The other four numbers are handle offsets and
  // stay.
  const moved = [11, -18, 3, 4, 5, 6];
  expect([mask!.path, layer.keys[Masks.prop(mask!, "path")]![0]!.v]).toEqual([moved, moved]);
});
