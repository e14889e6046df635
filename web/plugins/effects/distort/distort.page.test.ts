/*
 * Checks layer deformation end to end, by painting scenes and reading pixels back, and by sending
 * presses to the viewer tool. The first group sets `distort` or `warp` directly on a layer, so it
 * tests drawing without the editing code. The second group goes through the registered
 * "distort-warp" press handler, the undo history and the selection. Its tests depend on the setup
 * before each one, which selects layer "a", empties the history and turns on corner editing.
 */
import "../../../ui";
import "../../../model";
import "../../../engine";
import "../../../layers";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { App } from "../../../core/app";
import { newBitmap } from "../../../core/bitmap";
import type { Layer } from "../../../core/records";
import { BORDER } from "../../../engine/mesh/mesh";
import { Renderer } from "../../../engine/renderer/api";
import { box, type Fields, layerOf, paint, scene } from "../../../engine/renderer/test-kit";
import { Draw } from "../../../layers/drawing/api";
import { Viewer } from "../../../panels/viewer/api";
import { DistortWarp } from "../distort-api";
import ".";

/**
 * Paints anew on each call, so a test can change the layer between two calls and see the effect.
 */
const alpha = (x: number, y: number) => paint()(x, y)[3];

/** A layer type whose frame isn't centred on the origin. The centre lies half the frame's width to the right. */
App.registerLayerType({
  id: "shifted",
  getSize: () => ({ w: 20, h: 10, cx: 10, cy: 0 }),
  // Red fills the left half of the frame (x from 0 to 10) and blue the right half, so a sampled
  // colour tells which part of the picture landed there.
  draw(ctx) {
    ctx.fillStyle = "#f00";
    ctx.fillRect(0, -5, 10, 10);
    ctx.fillStyle = "#00f";
    ctx.fillRect(10, -5, 10, 10);
  },
});

function bulged(fields: Fields = {}): Layer {
  const layer = box("a", { w: 20, h: 10 }, fields);
  layer.warp = DistortWarp.PRESETS.find(({ id }) => id === "bulge")!.offsets(1);
  return layer;
}

describe("a deformed layer", () => {
  test("follows its corners, wherever its frame lies", () => {
    // All four corners move by the same offset, which makes the deformation a plain shift: 0.25 ×
    // 20 = 5 pixels to the right and 0.5 × 10 = 5 pixels down.
    const layer = layerOf("shifted", "s", { distort: [0.25, 0.5, 0.25, 0.5, 0.25, 0.5, 0.25, 0.5] });
    scene(layer);
    const at = paint();
    expect([at(23, 15), at(26, 12), at(34, 16), at(37, 19), at(44, 15)].map((p) => p.slice(0, 3))).toEqual([
      [0, 0, 0],
      [255, 0, 0],
      [255, 0, 0],
      [0, 0, 255],
      [0, 0, 0],
    ]);
  });

  test("is as opaque everywhere as the layer, without traces of the mesh, also when it is scaled", () => {
    scene(bulged({ opacity: 50, scale: [180, 180] }));
    const at = paint(0, { transparent: true });
    // Reads 30 × 14 pixels inside the layer. Half opacity gives an alpha of 128, and the set must
    // hold that value alone: a gap or an overlap between mesh triangles would add a second one.
    const inside = Array.from({ length: 30 * 14 }, (_, i) => at(5 + (i % 30), 3 + Math.floor(i / 30))[3]);
    expect(new Set(inside)).toEqual(new Set([128]));
    scene(bulged());
    // The undeformed top edge lies at y = 5. Row 4 is painted only because the bulge lifts the
    // middle of that edge, and row 1 is still beyond it.
    expect([alpha(20, 4), alpha(20, 1)]).toEqual([255, 0]);
  });

  test("large ones are bent in a smaller picture, undeformed ones without any", () => {
    const lend = vi.spyOn(Renderer, "canvas");
    const large = box("a", { w: 8000, h: 2000 }, { scale: [100, 100] });
    scene(large);
    expect(alpha(20, 10)).toBe(255);
    expect(lend).not.toHaveBeenCalled();
    large.distort = [0.1, 0, 0, 0, 0, 0, 0, 0];
    expect(alpha(20, 10)).toBe(255);
    // The longest side is limited to 2048 pixels, so the scale is 2048 / 8000 = 0.256 and the
    // height becomes 2000 × 0.256 = 512. The border is added on both sides afterwards.
    expect(lend.mock.calls[0]!.slice(0, 2)).toEqual([2048 + 2 * BORDER, 512 + 2 * BORDER]);
    lend.mockRestore();
  });

  test("is painted on where the pen is", () => {
    const layer = box("a", {}, { distort: [0.25, 0.5, 0, 0, 0, 0, 0, 0], flipH: true });
    layer.rt.canvas = newBitmap(40, 20);
    scene(layer);
    // The moved corner lies a quarter of the width left of the centre, at half the height. The
    // flip mirrors it to the right: 20 + 0.25 × 40 = 30. This point must lead back to the bitmap's
    // origin.
    const corner = Draw.toLocal(layer, 30, 10);
    expect([corner.x, corner.y]).toEqual([expect.closeTo(0, 4), expect.closeTo(0, 4)]);
  });

  test("shows what is painted on it, during the stroke and after undo", () => {
    const layer = layerOf("drawing", "d", { distort: [0.5, 0, 0.5, 0, 0.5, 0, 0.5, 0] });
    layer.data = { w: 20, h: 10 };
    scene(layer);
    App.layerType(layer)!.init!(layer);
    const seen = [alpha(30, 10)];
    const edit = Draw.begin(layer);
    // The distortion shifts the drawing by 0.5 × 20 = 10 pixels. A strip that starts at x = 4 in
    // the bitmap therefore starts at 24 in the composition, and the sample at 25 lies just inside
    // it.
    for (const x of [4, 9]) {
      edit.ctx.fillRect(x, 0, 5, 10);
      seen.push(alpha(21 + x, 5));
    }
    Draw.grow(edit, 10, 5, 10);
    Draw.end(edit, "Tô");
    seen.push(alpha(30, 5));
    App.History.undo();
    expect([...seen, alpha(30, 5)]).toEqual([0, 255, 255, 255, 0]);
  });

  test("is none without a picture or a size", () => {
    const distort = [1, 0, 0, 0, 0, 0, 0, 0];
    const layers = [
      layerOf("audio", "s", { distort }),
      layerOf("null", "n", { distort }),
      box("z", { w: 0 }, { distort }),
    ];
    expect(layers.map((layer) => DistortWarp.needed(layer, 0))).toEqual([false, false, false]);
    // The same offsets count on an ordinary box, so the results above come from the layers' type
    // and size.
    expect(DistortWarp.needed(box("a", {}, { distort }), 0)).toBe(true);
  });
});

describe("on the picture", () => {
  const press = (x: number, y: number, more = {}) => {
    // Screen and composition coordinates are equal here, because the setup replaces `compToScreen`
    // with a function that returns its input.
    const event = { x, y, sx: x, sy: y, button: 0, viewer: Viewer, ...more } as never;
    return App.reg.presses.get("distort-warp")!.press(event);
  };
  let layer: Layer;

  beforeEach(() => {
    vi.spyOn(App, "emit");
    Object.assign(Viewer, { compToScreen: (x: number, y: number) => ({ x, y }), drawOverlay() {} });
    layer = box("a", { w: 20, h: 10 });
    scene(layer, box("b", {}));
    App.setSelection(["a"]);
    // Must come after the setup's other changes, so that the undo steps counted in a test are its
    // own.
    App.History.clear();
    DistortWarp.setMode("distort", layer);
  });
  afterEach(() => vi.restoreAllMocks());

  test("a corner follows the pointer, as one step that Escape takes back", () => {
    const drag = press(30, 6)!;
    drag.move!({ x: 26, y: 7 } as never);
    drag.move!({ x: 24, y: 8 } as never);
    drag.up!({} as never);
    const corner = () =>
      App.getLayer("a")!
        .distort!.slice(2, 4)
        .map((one) => one.toFixed(6));
    // The corner goes to the pointer itself, although the press was a pixel off: (24 − 10) / 20 −
    // 1 = −0.3 and (8 − 5) / 10 = 0.3.
    expect(corner()).toEqual(["-0.300000", "0.300000"]);
    expect(App.History.undoStack.map(({ label }) => label)).toEqual(["Kéo góc biến dạng"]);
    const again = press(24, 8)!;
    again.move!({ x: 40, y: 0 } as never);
    again.end!("cancel");
    expect(corner()).toEqual(["-0.300000", "0.300000"]);
    expect([App.History.undoStack.length, DistortWarp.mode()]).toEqual([1, "distort"]);
  });

  test("a point of the grid comes under the pointer through the distortion", () => {
    layer.distort = [0.2, 0.1, 0, 0, -0.1, -0.3, 0, 0];
    DistortWarp.setMode("warp", layer);
    const { x, y } = Renderer.toComp(layer, 0, 0, 0);
    // Finds where the distortion alone shows the grid's middle point, since the press must hit its
    // handle there.
    const [u, v] = DistortWarp.mapUV(layer.distort, [], 0.5, 0.5);
    const drag = press(x + (u - 0.5) * 20, y + (v - 0.5) * 10)!;
    drag.move!({ x: 22, y: 11 } as never);
    drag.up!({} as never);
    // Warp offsets apply before the distortion, so the drag has to convert the pointer's position
    // back. Mapping the middle point through both must give (0.6, 0.6), which is (22, 11) in the
    // composition.
    const [mu, mv] = DistortWarp.mapUV(layer.distort, layer.warp!, 0.5, 0.5);
    expect([20 + (mu - 0.5) * 20, 10 + (mv - 0.5) * 10].map((one) => one.toFixed(6))).toEqual([
      "22.000000",
      "11.000000",
    ]);
  });

  test("a press elsewhere only ends the mode, and so does another selection", () => {
    expect(press(20, 10, { button: 2 })).toBeNull();
    // An empty object claims the press without starting a drag, whereas null leaves it to other
    // handlers.
    expect(press(20, 10)).toEqual({});
    expect([DistortWarp.mode(), App.state.selection]).toEqual([null, ["a"]]);
    expect(press(20, 10)).toBeNull();
    DistortWarp.setMode("warp", layer);
    App.setSelection(["a", "b"]);
    expect(DistortWarp.mode()).toBe("warp");
    App.setSelection(["b"]);
    expect(DistortWarp.mode()).toBeNull();
  });

  test("presets merge while their strength is set, and the mode decides what is put back", () => {
    DistortWarp.applyWarpPreset("bulge");
    // Index 3 is the vertical offset of the top middle point. It is −0.22 × strength: −0.154 fits
    // 0.7, and −0.088 fits 0.4.
    expect(App.getLayer("a")!.warp![3]).toBeCloseTo(-0.154);
    for (const strength of [0.6, 0.4]) DistortWarp.applyWarpPreset("bulge", strength);
    expect(App.History.undoStack.map(({ label }) => label)).toEqual(["Uốn lưới: Phình"]);
    expect(App.getLayer("a")!.warp![3]).toBeCloseTo(-0.088);
    expect(DistortWarp.lastStrength()).toBe(40);
    // Corner editing is still on, so this resets the corners only and the warp stays. Without a
    // mode, the second reset removes both.
    DistortWarp.reset();
    expect(DistortWarp.nearZero(App.getLayer("a")!.warp)).toBe(false);
    DistortWarp.setMode(null);
    DistortWarp.reset();
    expect(DistortWarp.isIdentity(App.getLayer("a")!, 0)).toBe(true);
  });
});
