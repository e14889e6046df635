/*
 * Checks the whiteboard effect from the plan of its strokes to the rendered frame, including the
 * hand that draws. Each test starts with an empty composition of 200 × 100 pixels, no media and no
 * remembered hands. Most of them let `drawing` add a layer and wait for its lines, then render
 * moments with `frame` and count visible pixels with `covered`. Tests of the plan call `buildPlan`
 * with strokes of their own, and tests of the hand replace or watch `App.WBHands.draw`.
 */
import "../../../ui";
import "../../../model";
import "../../../engine";
import "../../../layers";
import "../../../panels";
import "../../paint/stroke-log";
import "../drawing-hands";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { App } from "../../../core/app";
import { penOf } from "../../../core/bitmap";
import type { Layer } from "../../../core/records";
import type { PaintedStroke } from "../../../layers/drawing/api";
import { defaultComp } from "../../../model/comp";
import { Whiteboard, type WhiteboardSettings } from "../whiteboard-api";
import { render } from "./render";
import ".";

const [WIDTH, HEIGHT] = [200, 100];
const { customHand } = Whiteboard;

beforeEach(() => {
  const comp = { ...defaultComp(), id: "C1", width: WIDTH, height: HEIGHT };
  App.project.replace([{ comp, layers: [] }], "C1");
  App.Media.reset();
  localStorage.removeItem(customHand.LIB_KEY);
});

const add = (type: string, options = {}): Layer =>
  App.edit("Thêm", () => App.Project.addLayer(type, { start: 0, ...options }));
/**
 * Looks the layer up again by its id, so that a test sees what the project holds now and not the
 * object it got before an edit or an undo.
 */
const live = ({ id }: Layer): Layer => App.getLayer(id)!;

async function imported(type = "image/png"): Promise<string> {
  const canvas = new OffscreenCanvas(60, 40);
  const pen = canvas.getContext("2d")!;
  pen.fillStyle = "#00f";
  pen.fillRect(0, 0, 60, 40);
  const [item] = await App.Media.importFiles([new File([await canvas.convertToBlob()], "a.png", { type })]);
  return item!.id;
}

/** Adds a drawing of a green square with an outline. An animated hand draws it within ten seconds. */
async function drawing(settings: Partial<WhiteboardSettings> = {}): Promise<Layer> {
  const layer = add("drawing");
  const pen = penOf(layer.rt.canvas!);
  pen.fillStyle = "#0a0";
  // The square lies in the middle of the composition, from 60 to 140 across and from 20 to 80
  // down. The plan counts from the centre, which is (100, 50) here.
  pen.fillRect(60, 20, 80, 60);
  Whiteboard.apply(layer);
  Object.assign(live(layer).wb!, { dur: 10, hand: "khong", ...settings });
  // `apply` has already set keys for its own duration, so the keys must be adapted after `dur` has
  // changed. The lines are then searched asynchronously. Without `settle`, the first frames of a
  // test would be empty.
  Whiteboard.retime(live(layer));
  await App.FrameStep.settle();
  return live(layer);
}

function frame(t: number): Uint8ClampedArray {
  const canvas = new OffscreenCanvas(WIDTH, HEIGHT);
  const ctx = canvas.getContext("2d") as unknown as CanvasRenderingContext2D;
  // The background has to stay transparent, because `covered` takes each pixel with an alpha above
  // 0 as drawn.
  App.Renderer.render(ctx, t, { transparent: true });
  return ctx.getImageData(0, 0, WIDTH, HEIGHT).data;
}

const covered = (pixels: Uint8ClampedArray): number => pixels.filter((v, i) => i % 4 === 3 && v > 0).length;

describe("the plan", () => {
  // Two diagonal strokes, from (10, 10) to (30, 30) and from (40, 40) to (90, 90). Their lengths
  // and the gap between them relate as 20, 50 and 10.
  const square = {
    w: 100,
    h: 100,
    strokes: [[10, 30] as const, [40, 90] as const].map(([a, b]): [number, number][] => [
      [a, a],
      [b, b],
    ]),
  };
  // Returns the part of the time that goes to filling, and checks on the way that the weights of
  // all steps add up to 1.
  const shareOf = (style: string, fillPct = 27) => {
    const { ops } = Whiteboard.buildPlan(square, 100, 100, { style, fillPct });
    expect(ops.reduce((sum, op) => sum + op.w, 0)).toBeCloseTo(1);
    return ops.reduce((sum, op) => sum + (op.k === "fill" ? op.w : 0), 0);
  };

  test("colouring takes its share of the time, whatever there is to draw", () => {
    expect([shareOf("outline"), shareOf("sweep", 60), shareOf("region", 35)]).toEqual([
      expect.closeTo(0.27),
      expect.closeTo(0.6),
      expect.closeTo(0.35),
    ]);
    // `paint` and `vspiral` are also called with 27 here, but their filling takes 20/21 of the
    // time, about 95 %.
    expect([shareOf("outline", 0), shareOf("paint"), shareOf("vspiral")]).toEqual([
      0,
      expect.closeTo(20 / 21),
      expect.closeTo(20 / 21),
    ]);
  });

  test("a lifted pen is faster: its way counts for 30 %", () => {
    const { ops } = Whiteboard.buildPlan(square, 100, 100, { style: "outline", fillPct: 27 });
    expect(ops.map(({ k }) => k)).toEqual(["jump", "ink", "jump", "ink", "jump", "fill"]);
    const [, ink, jump] = ops;
    // The pen draws 20 units along the diagonal and then jumps 10, so the ratio is 0.3 × 10 / 20 =
    // 0.15. The factor √2 of the diagonal cancels out. The first step is skipped, since it is the
    // jump to the first stroke.
    expect(jump!.w / ink!.w).toBeCloseTo((0.3 * 10) / 20);
  });

  test("painted strokes keep their order and look", () => {
    const styles = [
      { c: "#f00", w: 4, a: 0.5 },
      { c: "#00f", w: 2, a: 1 },
    ];
    // The strokes are reversed so that the longer one comes first, which the plan must keep. The
    // plan is twice as large as the trace and counts from its centre: 40 becomes (40 − 50) × 2 =
    // −20, 10 becomes −80, and the line widths 4 and 2 become 8 and 4.
    const trace = { ...square, strokes: square.strokes.toReversed(), styles, ordered: true };
    const { ops } = Whiteboard.buildPlan(trace, 200, 200, { style: "region", fillPct: 27 });
    const ink = ops.filter((op) => op.k === "ink");
    expect(ink.map(({ col, lw, a, pts }) => [col, lw, a, pts[0]])).toEqual([
      ["#f00", 8, 0.5, [-20, -20]],
      ["#00f", 4, 1, [-80, -80]],
    ]);
  });

  test("colours a region up to the strokes of another one, until that one is drawn", () => {
    // Makes six strokes of four points that run around the same square, each shifted a little
    // along its sides. The first one touches all corners, so the bounds are exactly `size` wide
    // and high.
    const blob = (x: number, y: number, size: number) =>
      Array.from({ length: 6 }, (_, i): [number, number][] => [
        [x + i, y],
        [x + size, y + i],
        [x + size - i, y + size],
        [x, y + size - i],
      ]);
    const strokes = [...blob(10, 5, 90), ...blob(85, 60, 90)];
    const { ops } = Whiteboard.buildPlan({ w: 200, h: 160, strokes }, 200, 160, {
      style: "region",
      fillPct: 30,
    });
    const fills = ops.flatMap((op) => (op.k === "fill" ? [op.z] : []));
    // The squares overlap from 85 to 100 across and from 60 to 95 down. The first fill leaves out
    // the bounds of the second square, whose corner (85, 60) lies at (−15, −20) from the centre
    // (100, 80). The second fill leaves out nothing, because the first region is finished by then.
    expect(fills.map(({ without }) => without)).toEqual([[{ x: -15, y: -20, w: 90, h: 90 }], []]);
  });
});

describe("switching the effect on", () => {
  const keysOf = (layer: Layer) => live(layer).keys.wbProg?.map(({ t, v }) => [t, v]);

  test("lengthens the clip of a picture and is taken back as one step", async () => {
    const layer = add("image", { mediaId: await imported(), start: 10 });
    // The length is set before the effect is applied, so a single undo has to return to 4 seconds.
    // The drawing takes 5.5 seconds and ends at 15.5, so the clip is lengthened to 6.
    layer.dur = 4;
    expect(Whiteboard.apply(layer)).toBe(true);
    expect([keysOf(layer), live(layer).dur]).toEqual([
      [
        [10, 0],
        [15.5, 100],
      ],
      6,
    ]);
    App.History.undo();
    expect([live(layer).wb, keysOf(layer), live(layer).dur]).toEqual([undefined, undefined, 4]);
  });

  // Each row has the length of the film, the duration in the settings and the time of the last
  // key. The key lies at 80 % of the film: 3 seconds give 2.4. In the last row the duration is
  // 0.5, though the key lies at 0.4. Unlike the clip of a picture, the film keeps its length.
  test.each([
    [3, 2.4, 2.4],
    [1, 0.8, 0.8],
    [0.5, 0.5, 0.4],
  ])("fits into a film of %s seconds", (length, seconds, end) => {
    const layer = add("drawing");
    Object.assign(layer, { type: "video", dur: length });
    Whiteboard.apply(layer, "sweep");
    const { dur, wb } = live(layer);
    expect([dur, wb!.dur, wb!.style, wb!.paper]).toEqual([length, seconds, "vzig", ""]);
    expect(keysOf(layer)![1]![0]).toBeCloseTo(end);
  });

  test("takes an ink that is seen on what lies under the layer", () => {
    const inkOf = (layer: Layer) => {
      Whiteboard.apply(layer);
      return live(layer).wb!.color;
    };
    // The order of adding matters. `onDark` is added before the white wall and has only the
    // composition beneath it, so it gets white ink. The drawing added in the expectation lies over
    // the wall and keeps the default colour.
    const onDark = add("drawing");
    const wall = add("solid");
    wall.data.color = "#ffffff";
    expect([inkOf(add("drawing")), inkOf(onDark)]).toEqual([Whiteboard.DEF.color, "#ffffff"]);
  });

  test("another style keeps the timing", () => {
    const layer = add("drawing");
    Whiteboard.apply(layer);
    // Moves the last key as a user would. The new style brings its own `fillPct` of 35 but must
    // not put the key back.
    live(layer).keys.wbProg![1]!.t = 9;
    Whiteboard.apply(live(layer), "region");
    expect([live(layer).wb!.fillPct, keysOf(layer)![1]]).toEqual([35, [9, 100]]);
    expect(Whiteboard.apply(add("null"))).toBe(false);
  });
});

describe("the reveal", () => {
  test("begins with nothing and ends with the layer as it is", async () => {
    const layer = await drawing();
    // These are the moments before the first line, among the lines, during colouring and at the
    // end. All four are rendered while the effect is on, since it is switched off below for the
    // comparison.
    const [before, lines, coloured, after] = [0, 5, 9.3, 10].map(frame);
    expect(covered(before!)).toBe(0);
    expect(covered(lines!)).toBeGreaterThan(50);
    expect(covered(lines!)).toBeLessThan(covered(coloured!) / 3);
    layer.wb!.on = false;
    expect(after).toEqual(frame(10));
    expect([App.Anim.listProps(layer).some(({ prop }) => prop === "wbProg"), covered(frame(0))]).toEqual([
      false,
      covered(after!),
    ]);
  });

  test("a frame looks the same whatever was drawn before it", async () => {
    await drawing({ hand: "but-bi" });
    const played = [1, 2, 3, 4, 5].map(frame).at(-1);
    // Jumping ahead to 8 and back to 5 would show anything that a later frame leaves behind, such
    // as lines kept in a canvas.
    frame(8);
    expect(frame(5)).toEqual(played);
  });

  test("a look needs no new plan, a style and painting do", async () => {
    const layer = await drawing();
    const plan = () => Whiteboard.plan(layer);
    const first = plan();
    Object.assign(layer.wb!, { color: "#f00", lineW: 3, paper: "#ffffff", hand: "but-chi", handSize: 20 });
    // `toBe` compares identity: the plan must be the same object, not an equal one that was built
    // again.
    expect(plan()).toBe(first);
    layer.wb!.style = "sweep";
    const second = plan();
    expect(second).not.toBe(first);
    penOf(layer.rt.canvas!).fillRect(5, 5, 30, 30);
    App.Draw.pixelsChanged(layer);
    // Until the new search is done, the old plan stays in use. The rectangle lies apart from the
    // green square, so the new plan must have more strokes.
    expect(plan()).toBe(second);
    await App.FrameStep.settle();
    expect(plan()!.strokes.length).toBeGreaterThan(second!.strokes.length);
  });

  test("is empty while its lines are looked for, which begins before it does", async () => {
    const layer = await drawing();
    // Puts the layer back to the state before any search. Rendering starts the search but doesn't
    // wait for it, so both frames are empty.
    Object.assign(layer.rt, { wb: undefined, wbTrace: undefined });
    expect([covered(frame(0)), covered(frame(5))]).toEqual([0, 0]);
    expect(layer.rt.wbTrace).toBeDefined();
    await App.FrameStep.settle();
    expect(covered(frame(5))).toBeGreaterThan(50);
  });

  test("areas that lie on each other or side by side show the picture once and without a seam", () => {
    const plan = Whiteboard.buildPlan({ w: 100, h: 90, strokes: [] }, 100, 90, {
      style: "paint",
      fillPct: 0,
    });
    const fill = plan.ops.find((op) => op.k === "fill")!;
    const part = (x: number, w: number) => ({
      ...fill,
      t0: 0,
      w: 0,
      z: { ...fill.z, rect: { x, y: -45, w, h: 90 } },
    });
    // The first two areas overlap from −20 to 10, and the last two meet at 20.4, in the middle of
    // a pixel. With the picture's alpha of 0.5, drawing the overlap twice would give about 191,
    // and two partly covered edges about 112. Only 128 is right everywhere. A start and weight of
    // 0 make each area complete at any progress.
    plan.ops = [part(-50, 60), part(-20, 40.4), part(20.4, 29.6)];
    const picture = new OffscreenCanvas(100, 90);
    const pen = penOf(picture);
    pen.globalAlpha = 0.5;
    pen.fillRect(0, 0, 100, 90);
    const ctx = new OffscreenCanvas(100, 90).getContext("2d") as unknown as CanvasRenderingContext2D;
    ctx.translate(50, 45);
    const settings = { ...Whiteboard.DEF, paper: "" };
    App.Renderer.borrowing(() => render(ctx, plan, picture, settings, { prog: 0.9, phase: "fill", u: 0.9 }));
    const alphas = ctx.getImageData(0, 40, 100, 1).data.filter((_, i) => i % 4 === 3);
    expect(new Set(alphas)).toEqual(new Set([128]));
  });

  test("a stroke that is being painted is seen", async () => {
    const layer = await drawing();
    layer.rt.stroke = { done: false, preview: (ctx) => ctx.fillRect(0, 0, 10, 10) };
    // At 0 the effect itself shows nothing, so the 100 pixels are the 10 × 10 of the preview.
    expect(covered(frame(0))).toBe(100);
  });

  test("painted strokes return when that is wanted", async () => {
    const layer = await drawing({ replay: true });
    expect(Whiteboard.canReplay(layer)).toBe(false);
    const edit = App.Draw.begin(layer);
    App.Draw.grow(edit, 50, 50, 10);
    penOf(layer.rt.canvas!).clearRect(40, 40, 20, 20);
    const points = [
      { x: 40, y: 50 },
      { x: 60, y: 50 },
    ];
    edit.stroke = { erase: false, color: "#f00", sizePx: 6, opacity: 100, points } satisfies PaintedStroke;
    App.Draw.end(edit, "Vẽ");
    // Only strokes that were recorded are replayed. The green square was filled straight into the
    // canvas and is missing here. The points 40 and 60 become −60 and −40, counted from the
    // centre.
    const plan = Whiteboard.plan(layer)!;
    expect([plan.replay, plan.strokes]).toEqual([
      true,
      [
        [
          [-60, 0],
          [-40, 0],
        ],
      ],
    ]);
  });
});

describe("the hand", () => {
  // Notes the transformation under which the hand would be drawn instead of drawing it. The first
  // four numbers hold size and rotation, the last two the position. `place` is undefined if no
  // hand is drawn in that frame. The tip is converted to the composition, so that the two can be
  // compared.
  const handAt = (layer: Layer, t: number) => {
    const draw = vi.spyOn(App.WBHands!, "draw").mockImplementation(() => {});
    const places: number[][] = [];
    draw.mockImplementation((ctx) => {
      const { a, b, c, d, e, f } = ctx.getTransform();
      places.push([a, b, c, d, e, f].map((v) => Math.round(v * 1000) / 1000));
    });
    frame(t);
    const tip = Whiteboard.tipAt(layer, t);
    draw.mockRestore();
    return { place: places[0]!, tip: tip && App.Renderer.toComp(layer, t, ...tip) };
  };

  test("is upright and of one size however the layer lies, with its pen on the line", async () => {
    const layer = await drawing({ hand: "but-bi", handSize: 60 });
    // The changes add up: the last round also has the scale and rotation of the second. The matrix
    // must stay 0.2, 0, 0, 0.2, that is, neither turned, mirrored nor stretched.
    for (const change of [{}, { scale: [-50, 80], rotation: 70 }, { flipV: true, opacity: 50 }]) {
      Object.assign(layer, change);
      const { place, tip } = handAt(layer, 4);
      expect(place.slice(0, 4)).toEqual([0.2, 0, 0, 0.2].map((v) => expect.closeTo(v)));
      expect(place.slice(4)).toEqual([expect.closeTo(tip!.x, 1), expect.closeTo(tip!.y, 1)]);
    }
  });

  test("has left the picture at the end", async () => {
    const layer = await drawing({ hand: "but-bi" });
    // Just before the end, the hand must be past the right or the lower edge. At 10 it isn't drawn
    // at all, so it can't vanish in full view.
    const [x, y] = handAt(layer, 9.99).place.slice(4) as [number, number];
    expect(x > WIDTH - 2 || y > HEIGHT).toBe(true);
    expect(handAt(layer, 10).place).toBeUndefined();
  });

  test("is seen whole although the layer has a matte, and isn't part of a matte", async () => {
    const layer = await drawing({ hand: "but-bi" });
    const photo = add("solid");
    const draw = vi.spyOn(App.WBHands!, "draw").mockImplementation((ctx) => ctx.fillRect(-50, -50, 100, 100));
    // The inverted matte hides the layer wherever the solid lies, but must not cut the hand.
    layer.matte = { src: photo.id, mode: "alphaInv" };
    photo.visible = false;
    expect(covered(frame(4))).toBeGreaterThan(0);
    // Before its matte begins, nothing of the layer is seen that a hand could draw.
    Object.assign(photo, { start: 5 });
    layer.matte.mode = "alpha";
    expect([covered(frame(4)), covered(frame(6)) > 0]).toEqual([0, true]);
    photo.start = 0;
    delete layer.matte;
    // Now the roles are swapped, and the layer is the matte of the solid. A hand drawn there would
    // become part of the matte's shape.
    Object.assign(photo, { visible: true, matte: { src: layer.id, mode: "alpha" } });
    layer.visible = false;
    draw.mockClear();
    frame(4);
    expect(draw).not.toHaveBeenCalled();
    draw.mockRestore();
  });

  test("isn't there while pins deform the picture, which is then shown whole", async () => {
    await drawing({ hand: "but-bi" });
    const draw = vi.spyOn(App.WBHands!, "draw");
    // Makes sure that a hand is drawn at this moment. Otherwise, its absence below would prove
    // nothing.
    frame(4);
    expect(draw).toHaveBeenCalled();
    draw.mockClear();
    App.Puppet = { isDeformed: () => true } as unknown as typeof App.Puppet;
    frame(4);
    // Removed before the expectation, because a failure there would leave the fake to the tests
    // that follow.
    App.Puppet = undefined;
    expect(draw).not.toHaveBeenCalled();
    draw.mockRestore();
  });

  test("may be a layer, which is then seen nowhere else; hands that hold each other come to an end", async () => {
    const layer = await drawing();
    const hand = add("solid");
    expect(covered(frame(0))).toBeGreaterThan(0);
    customHand.set(layer, "layer", { id: hand.id, tip: [0.5, 0.5] });
    // At 0 nothing of the drawing is visible yet, so every covered pixel would come from the
    // solid.
    expect([customHand.hiddenSrc(hand), covered(frame(0))]).toEqual([true, 0]);
    live(layer).wb!.hl!.hide = false;
    expect(covered(frame(0))).toBeGreaterThan(0);

    const other = await drawing();
    // Each layer is the hand of the other. Rendering that followed them without limit would
    // overflow the stack.
    customHand.set(live(layer), "layer", { id: other.id });
    customHand.set(live(other), "layer", { id: layer.id });
    const log = vi.spyOn(console, "error");
    frame(4);
    expect(log).not.toHaveBeenCalled();
  });

  test("stays a hand in all its pieces, and when either side goes into a composition of its own", async () => {
    const layer = await drawing({ hand: "layer" });
    const other = await drawing({ hand: "layer" });
    other.opacity = 50;
    const hand = add("solid", { dur: 10 });
    Object.assign(hand, { scale: [50, 50], pos: [60, 40] });
    for (const one of [layer, other]) customHand.set(one, "layer", { id: hand.id, tip: [0.1, 0.3] });
    const before = [2, 7].map(frame);
    // Compares the frames at 2 and 7 seconds, one on each side of the cut at 5, with those from
    // before. A frame has 80,000 values. Fewer than 200 may differ by more than 8, which leaves
    // room for rounding at edges.
    const same = () => {
      const off = [2, 7].map((t, i) => frame(t).filter((v, k) => Math.abs(v - before[i]![k]!) > 8).length);
      return off.every((count) => count < 200);
    };
    App.edit("Cắt", () => App.Project.split(live(hand), 5, { newRow: true }));
    expect([customHand.hiddenSrc(live(hand)), same()]).toEqual([true, true]);
    App.edit("Gom", () => App.Project.precompose([live(layer)]));
    expect(same()).toBe(true);
    App.History.undo();
    // Collects both pieces of the hand, since the cut made two solids of it.
    App.edit("Gom", () => App.Project.precompose(App.project.layers.filter(({ type }) => type === "solid")));
    expect(same()).toBe(true);
    App.History.undo();
    App.edit("Gom", () => App.Project.precompose([live(layer), live(other)]));
    // A single layer remains: the hand has moved along with the two drawings that use it.
    expect([same(), App.project.layers.length]).toEqual([true, 1]);
  });

  test("of another picture leaves the layer's own as it is", async () => {
    const layer = add("image", { mediaId: await imported() });
    const { img } = layer.rt;
    customHand.set(layer, "custom", { media: await imported(), tip: [0, 0] });
    App.Project.ensureRt(live(layer));
    expect(live(layer).rt.img).toBe(img);
  });

  test("a lost picture is no hand, and nobody waits for it", async () => {
    const layer = await drawing();
    // No media has this id. `ready` must answer null instead of leaving the frame to wait, and the
    // lines are drawn without a hand.
    customHand.set(layer, "custom", { media: "m99", tip: [0, 0] });
    await App.FrameStep.settle();
    expect([customHand.ready(live(layer)), covered(frame(4)) > 0]).toEqual([null, true]);
  });
});

describe("own hands", () => {
  // Otherwise, the `setItem` that throws would remain in place for later tests.
  afterEach(() => vi.restoreAllMocks());

  const file = async (name: string) => {
    const canvas = new OffscreenCanvas(900, 600);
    canvas.getContext("2d")!.fillRect(0, 0, 90, 90);
    return new File([await canvas.convertToBlob()], name, { type: "image/png" });
  };

  test("are remembered, the last ten, and work in another project", async () => {
    const hand = await customHand.addImage(await file("Tay Em.PNG"), [0.1, 0.2]);
    const [entry] = customHand.lib();
    expect([entry!.name, entry!.file]).toEqual(["Tay Em", `Ban tay - Tay Em (${entry!.id}).png`]);
    // The picture is 900 pixels wide, so both reductions show: to 720 in the project and to 420 in
    // the remembered copy. As long as the project has the picture, `useLib` returns that one and
    // adds no second. After the reset, only the smaller copy is left.
    expect(App.Media.get(hand.media)).toMatchObject({ name: entry!.file, width: 720 });
    expect(await customHand.useLib(entry!)).toEqual(hand);
    expect(App.Media.list()).toHaveLength(1);
    App.Media.reset();
    const again = await customHand.useLib(entry!);
    expect(App.Media.get(again.media)).toMatchObject({ name: entry!.file, width: 420 });

    const more = Array.from({ length: 10 }, (_, i) => ({ ...entry!, id: `h${i}` }));
    localStorage.setItem(customHand.LIB_KEY, JSON.stringify(more));
    await customHand.addImage(await file("b.png"), [0, 0]);
    // The new hand comes first, followed by h0 to h8. The eleventh, h9, is dropped.
    expect(customHand.lib().map(({ id }) => id)).toEqual([
      expect.any(String),
      ...more.slice(0, 9).map(({ id }) => id),
    ]);
  });

  test("a full store only warns", async () => {
    const toast = vi.spyOn(App.UI, "toast");
    vi.spyOn(Storage.prototype, "setItem").mockImplementation(() => {
      throw new Error("full");
    });
    const { media } = await customHand.addImage(await file("a.png"), [0, 0]);
    // The hand works in this project even though it couldn't be remembered.
    expect([App.Media.get(media)?.width, customHand.lib()]).toEqual([720, []]);
    expect(toast).toHaveBeenCalledWith("Không lưu được vào danh sách bàn tay (bộ nhớ đầy)", "warn");
  });

  test("a file that is no picture says so", async () => {
    const broken = customHand.addImage(new File(["x"], "x.png"), [0, 0]);
    await expect(broken).rejects.toThrow("Không đọc được ảnh");
    expect(customHand.lib()).toEqual([]);
  });
});
