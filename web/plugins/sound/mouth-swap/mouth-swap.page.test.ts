/*
 * Checks mouth layers, which show one of two or three pictures depending on the level of an
 * amplitude layer. The helpers put a rising amplitude and one-coloured images into the project,
 * and createMouth joins them into one layer. The tests then read that layer's state at given
 * times, its stored offsets and its drawn pixels. The last test covers how guess picks the shut
 * and open pictures by layer name.
 */
import "../../../model";
import "../../../engine";
import "../../../layers";
import "../amplitude";
import ".";
import { beforeEach, expect, test } from "vitest";
import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { Media } from "../../../engine/media/api";
import { clip } from "../../../model/test-kit";
import { MouthSwap } from "../mouth-swap-api";
import { createMouth, guess } from "./create";
import { mouthData } from "./layer-type";

// The project is shared, and the placement cases add a layer with the fixed id "jaw" each time, so
// every test starts with a new one.
beforeEach(() => App.Project.newProject());

/** Adds an amplitude layer that rises from silence to full level within a second. */
function rising(): Layer {
  // One byte for each hundredth of a second, so the level nearly equals the time: sample 25 is
  // 63.75, rounded to 64, and 64 / 255 is about 0.25.
  const values = btoa(String.fromCharCode(...Array.from({ length: 101 }, (_, i) => Math.round(i * 2.55))));
  return clip({ type: "amplitude", start: 0, dur: 2, data: { fps: 100, count: 101, values, duration: 2 } });
}

async function pictures(...colors: string[]): Promise<Layer[]> {
  const files = colors.map(async (color) => {
    const canvas = new OffscreenCanvas(20, 10);
    const ctx = canvas.getContext("2d")!;
    ctx.fillStyle = color;
    ctx.fillRect(0, 0, 20, 10);
    return new File([await canvas.convertToBlob()], `${color}.png`, { type: "image/png" });
  });
  const items = (await Media.importFiles(await Promise.all(files))) as { id: string }[];
  // Names are matched by index, which relies on the imported items coming back in the order of the
  // files.
  return items.map(({ id }, i) =>
    clip({ type: "image", name: colors[i]!, data: { mediaId: id }, pos: [50, 50] }),
  );
}

test("two or three mouths follow the level; without a sound the mouth is shut", async () => {
  const { id: amp } = rising();
  const [closed, open, mid] = await pictures("red", "lime", "blue");
  const pair = createMouth({ closed: closed!, open: open! }, { amp, thr: 0.25, hide: true });
  // The threshold is crossed at about 0.25 s. With two pictures, the state jumps from 0 to 2,
  // because 1 stands for the half-open picture.
  expect([0.24, 0.26, 0.9].map((t) => MouthSwap.stateAt(pair, t))).toEqual([0, 2, 2]);
  const three = createMouth({ closed: closed!, open: open!, mid: mid! }, { amp, thr: 0.25, hide: true });
  expect([0.1, 0.3, 0.61].map((t) => MouthSwap.stateAt(three, t))).toEqual([0, 1, 2]);
  // mouthData gives the layer's own data, so this cuts the link to the sound. At 0.9 s the mouth
  // would otherwise be wide open.
  mouthData(three).amp = "";
  expect(MouthSwap.stateAt(three, 0.9)).toBe(0);
  expect([closed!, open!].map(({ visible }) => visible)).toEqual([false, false]);
});

// In all cases the open picture lies (120, 40) from the closed one. Undoing the closed picture's
// rotation of 90° gives (40, -120), and dividing by its scale of 2 gives (20, -60). On "jaw",
// which is at x = 100, the position 70 amounts to the same 170.
test.each<[string, Partial<Layer>, boolean, number]>([
  ["on no other layer", { pos: [170, 90] }, false, 20],
  ["on a layer of its own", { pos: [70, 90], parent: "jaw" }, false, 20],
  // The new layer is flipped like the closed picture, which mirrors this distance.
  ["both flipped", { pos: [170, 90] }, true, -20],
])(
  "each picture stays where it was beside the closed one, whose place the layer takes with its keyframes: %s",
  async (_, place, flipH, dx) => {
    const [closed, open] = await pictures("red", "lime");
    const head = clip({ pos: [0, 0] });
    clip({ id: "jaw", pos: [100, 0] });
    Object.assign(closed!, { rotation: 90, scale: [200, 200], parent: head.id, flipH });
    Object.assign(open!, { rotation: 90, scale: [100, 100], flipH, ...place });
    App.Anim.setKey(closed!, "rotation", 1, 45);
    // The threshold 0.01 is below what createMouth accepts, so 0.05 is expected in the data.
    const layer = createMouth({ closed: closed!, open: open! }, { amp: "", thr: 0.01, hide: false });
    expect(mouthData(layer)).toMatchObject({
      closed: { dx: 0, dy: 0, k: 1 },
      open: { dx: expect.closeTo(dx), dy: expect.closeTo(-60), k: 0.5 },
      thr: 0.05,
      thr2: expect.closeTo(0.12),
    });
    expect(layer).toMatchObject({ pos: [50, 50], scale: [200, 200], rotation: 90, parent: head.id });
    expect(layer.keys.rotation).toMatchObject([{ t: 1, v: 45 }]);
    // The keyframes must be copies with ids of their own, because the closed picture keeps its
    // keyframes.
    expect(layer.keys.rotation![0]!.id).not.toBe(closed!.keys.rotation![0]!.id);
  },
);

test("the picture on show is drawn once it is ready, a missing one leaves a dark box", async () => {
  const { id: amp } = rising();
  const [closed, open] = await pictures("red", "lime");
  const layer = createMouth({ closed: closed!, open: open! }, { amp, thr: 0.5, hide: true });
  const colour = (t: number) => {
    const ctx = new OffscreenCanvas(20, 10).getContext("2d")!;
    ctx.translate(10, 5);
    App.layerType(layer)!.draw!(ctx as never, layer, t, { w: 20, h: 10 });
    // getImageData ignores the translation, so (10, 5) is the canvas pixel on which the layer's
    // origin was placed.
    return [...ctx.getImageData(10, 5, 1, 1).data].slice(0, 3);
  };
  await App.layerType(layer)!.whenReady!(layer);
  expect([colour(0.1), colour(0.9)]).toEqual([
    [255, 0, 0],
    [0, 255, 0],
  ]);
  mouthData(layer).open = null;
  expect(colour(0.9)).toEqual([42, 42, 42]);
});

// In the first four rows the closed picture comes second, so the order of the layers alone can't
// give the right answer. The names "1" and "2" say nothing about a mouth, and there the first
// layer counts as shut.
test.each([
  [["Mouth open", "Mouth closed"], "Mouth closed", "Mouth open"],
  [["Miệng A", "Miệng đóng"], "Miệng đóng", "Miệng A"],
  [["Miệng nửa.png", "Miệng đóng.png", "Miệng mở.png"], "Miệng đóng.png", "Miệng mở.png"],
  [["Miệng há", "Miệng khép"], "Miệng khép", "Miệng há"],
  [["1", "2"], "1", "2"],
  [["x", "ngam mo"], "x", "ngam mo"],
])("%s: %s is shut, %s open", (names, closed, open) => {
  const found = guess(names.map((name) => clip({ name })));
  expect([found.closed.name, found.open.name]).toEqual([closed, open]);
});
