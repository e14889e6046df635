/*
 * Builds small scenes and compares single pixels, picked layers and computed places with values
 * worked out by hand. `scene` sets the layers of the project, and `paint` draws a frame and
 * returns a function that reads the colour at a point, so a changed layer needs a new `paint()`.
 * Boxes lie around (20, 10) unless a test moves them. The project, `Inplace` and the registries
 * are shared by the tests, so modifiers, hooks, stages and planners are removed again after use,
 * while layer types stay registered.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { App } from "../../core/app";
import type { LayerState } from "../../core/defs";
import type { Layer } from "../../core/records";
import { defaultComp } from "../../model/comp";
import { Inplace } from "../../model/inplace/api";
import { drawStages, planners, Renderer } from "./api";
import { box, layerOf, paint, scene } from "./test-kit";

const RED = [255, 0, 0, 255];
const BLUE = [0, 0, 255, 255];
const NOTHING = [0, 0, 0, 0];

let errors: ReturnType<typeof vi.spyOn>;
beforeEach(() => {
  errors = vi.spyOn(console, "error").mockImplementation(() => {});
});
afterEach(() => vi.restoreAllMocks());

test("draws from the bottom of the list to its top, over the background, at the preview scale", () => {
  scene(box("top", { w: 10, h: 10 }), box("off", { color: "#00ff00" }, { visible: false }), box("low", {}));
  App.project.layers[2]!.data = { w: 20, h: 20, color: "#0000ff" };
  App.project.comp.bg = "#ffffff";
  const at = paint(0, { scale: 0.5 });
  // At half scale, the 10 pixels wide box around x 20 covers 7.5 to 12.5 and the 20 pixels wide
  // one 5 to 15. So x 10 is red, x 6 blue and x 1 background, while x 21 lies beyond the
  // composition.
  expect([at(10, 5), at(6, 5), at(1, 5), at(21, 5)]).toEqual([RED, BLUE, [255, 255, 255, 255], NOTHING]);
});

test("whoever keeps a picture hears what it lacks, also where others keep parts of it", () => {
  const { reportMissing: lacks, missingAfter: lackOf, isGoodEnough: suffices } = Renderer;
  let inside = "";
  const around = lackOf(() => {
    lacks("part");
    // The inner measurement starts afresh: it must neither take over the lack reported before it
    // nor erase that lack for the outer one.
    inside = lackOf(() => {});
  });
  expect([around, inside]).toEqual(["part", "nothing"]);
  const reused = () => Renderer.within({ purpose: "show" }, () => suffices("detail"));
  // A lack found by an inner measurement also counts for the outer one, and so does that of a kept
  // picture which is accepted although it lacks detail.
  expect([lackOf(() => lackOf(() => lacks("part"))), lackOf(reused), lackOf(() => {})]).toEqual([
    "part",
    "detail",
    "nothing",
  ]);
});

App.registerLayerType({ id: "nest", hostsComp: true });
test("while a nested composition is edited in place, the one around it is drawn at its own time", () => {
  const late = box("host", { color: "#0000ff" }, { start: 3 });
  scene(box("inner", {}));
  const inner = { comp: App.project.comp, layers: App.project.layers };
  const nest = layerOf("nest", "nest", { start: 3, visible: false, data: { compId: "C1" } });
  const host = { comp: { ...inner.comp, id: "C2" }, layers: [late, nest] };
  App.project.replace([inner, host], "C1");
  Inplace.st = { hostId: "C2", chain: ["nest"], childId: "C1" };
  // Time 0 of the edited composition is time 3 of its host, because the nest starts at 3. The blue
  // box starts at 3 too, so it would be absent if the host were drawn at 0.
  expect(paint(0)(20, 10)).toEqual(BLUE);
  Inplace.st = null;
});

describe("states", () => {
  // Where fades overlap, the lower one counts, not their product: at 1.75 the fade in has reached
  // 0.75 and the fade out 0.25, which gives 0.25. Opacity multiplies with a fade: 0.5 × 0.5 in the
  // last row. Values above 100 are limited to 1.
  test.each([
    ["in the fade in", { fadeIn: 1 }, 1.25, 0.25],
    ["where both fades overlap", { dur: 1, fadeIn: 1, fadeOut: 1 }, 1.75, 0.25],
    ["between them", { fadeIn: 1, fadeOut: 1 }, 3, 1],
    ["over full opacity", { opacity: 150 }, 3, 1],
    ["of a half opaque layer", { opacity: 50, fadeOut: 1 }, 5.5, 0.25],
  ])("opacity %s", (_, fields, t, opacity) => {
    const layer = box("a", {}, { start: 1, ...fields });
    expect(Renderer.layerState(layer, t).opacity).toBeCloseTo(opacity);
  });

  test("a clip covers its start but not its end", () => {
    const layer = box("a", {}, { start: 1, dur: 2 });
    // Times have a small tolerance. Half a millionth before the start at 1 the clip is already
    // active, and half a millionth before the end at 3 it is over; two millionths before the end
    // it is still active.
    const times = [0.99999, 0.9999995, 2.999998, 2.9999995];
    expect(times.map((t) => Renderer.isActive(layer, t))).toEqual([false, true, true, false]);
  });

  test("modifiers change the picture but never the layer, and a failing one is skipped", () => {
    const layer = box("a", { w: 4, h: 4 });
    scene(layer);
    App.registerStateModifier(
      () => {
        throw new Error("broken");
      },
      { id: "broken", order: 1 },
    );
    const shift = (_: Layer, __: number, state: LayerState) => {
      // The state is changed in place, so the layer keeps its position [20, 10] only if the state
      // has its own copy of it.
      state.pos[0] += 10;
      state.opacity += 5;
    };
    App.registerStateModifier(shift, { id: "shift", order: 2 });
    try {
      expect(paint()(30, 10)).toEqual(RED);
      expect(Renderer.layerState(layer, 0).opacity).toBe(1);
      expect(layer.pos).toEqual([20, 10]);
      expect(errors).toHaveBeenCalledTimes(1);
    } finally {
      App.reg.stateModifiers.remove("broken");
      App.reg.stateModifiers.remove("shift");
    }
  });
});

describe("places", () => {
  test("flips mirror about the anchor, which stays at the position", () => {
    const layer = box("a", { w: 10, h: 4 }, { anchor: [-5, 0] });
    scene(layer);
    // The anchor is the middle of the left edge and lies at x 20, so the box covers 20 to 30, and
    // after the flip 10 to 20.
    expect([paint()(24, 10), paint()(15, 10)]).toEqual([RED, NOTHING]);
    layer.flipH = true;
    expect([paint()(24, 10), paint()(15, 10)]).toEqual([NOTHING, RED]);
    expect(Renderer.anchorWorld(layer, 0)).toEqual({ x: 20, y: 10 });
  });

  test("children follow a turned and scaled parent", () => {
    const parent = box("p", { w: 0, h: 0 }, { rotation: 90, scale: [50, 50] });
    scene(parent, box("c", { w: 4, h: 4 }, { parent: "p", pos: [10, 0] }));
    // The parent at (20, 10) turns the child's offset (10, 0) into (0, 10) and halves it to (0,
    // 5), so the child is centred on (20, 15).
    expect([paint()(20, 15), paint()(30, 10)]).toEqual([RED, NOTHING]);
    const child = App.project.layers[1]!;
    const point = Renderer.toComp(child, 0, 1, 2);
    expect(Renderer.toLocal(child, 0, point.x, point.y).x).toBeCloseTo(1);
  });

  test("a row's parent goes before the clip's own", () => {
    const clip = box("c", { w: 2, h: 2 }, { row: "R1", parent: "own", pos: [0, 0] });
    scene(clip, box("own", {}, { row: "R2" }), box("row", {}, { row: "R3", pos: [5, 6] }));
    // A row's parent is itself a row, and the layer in R3 takes that role. With the clip's own
    // parent, the result would be (20, 10).
    App.project.comp.rows = { R1: { parent: "R3" } };
    expect(Renderer.anchorWorld(clip, 0)).toEqual({ x: 5, y: 6 });
  });

  test("loops of parents end", () => {
    const place = (parent: string, pos: [number, number]) => ({ parent, pos });
    const a = box("a", {}, place("b", [1, 0]));
    const outside = box("o", {}, place("a", [0, 0]));
    scene(a, box("b", {}, place("a", [10, 0])), outside);
    // From `a`, the chain adds 1 and 10 and stops on coming back to `a`. From `outside`, it enters
    // a loop that never returns to its start, so a check for the first layer alone would not end
    // it.
    expect(Renderer.anchorWorld(a, 0)).toEqual({ x: 11, y: 0 });
    expect(Renderer.anchorWorld(outside, 0).x).toBeLessThan(1000);
  });

  test("a layer scaled to nothing still gives finite coordinates", () => {
    const layer = box("a", {}, { scale: [0, 0] });
    scene(layer);
    // A scale of 0 has no inverse, and dividing by it would give infinite or undefined
    // coordinates.
    const { x, y } = Renderer.toLocal(layer, 0, 3, 4);
    expect(Number.isFinite(x) && Number.isFinite(y)).toBe(true);
  });
});

describe("picking", () => {
  const hit = (x: number, t = 0) => Renderer.hitTest(x, 10, t)?.id;

  test("finds the top layer that is shown, free and painted under the pointer", () => {
    App.registerLayerType({
      id: "never",
      getSize: () => ({ w: 40, h: 20 }),
      hit: () => false,
      draw: (ctx) => ctx.fillRect(-20, -10, 40, 20),
    });
    scene(
      layerOf("never", "never"),
      box("locked", {}, { locked: true }),
      box("hidden", {}, { visible: false }),
      box("later", {}, { start: 1 }),
      box("nothing", {}, { scale: [0, 0] }),
      box("faded", {}, { opacity: 0 }),
      box("front", { w: 4 }, { pos: [30, 10] }),
      box("back", { w: 30 }),
    );
    // The layers above "faded" are passed over for different reasons, such as `hit` returning
    // false. At x 20 "back" wins although the fully transparent "faded" lies above it; at x 1,
    // which "back" does not reach, "faded" is picked after all.
    expect([hit(30), hit(20), hit(1)]).toEqual(["front", "back", "faded"]);
  });

  test("goes on past a layer that fails", () => {
    const fail = () => {
      throw new Error("x");
    };
    App.registerLayerType({ id: "sizeless", getSize: fail });
    App.registerLayerType({ id: "broken", getSize: () => ({ w: 40, h: 20 }), draw: fail, hit: fail });
    const log = vi.spyOn(console, "error").mockImplementation(() => {});
    scene(layerOf("sizeless", "a"), layerOf("broken", "b"), box("c", {}));
    expect([hit(20), Renderer.isOver(20, 10, 0), paint()(20, 10)]).toEqual(["c", true, [255, 0, 0, 255]]);
    log.mockRestore();
  });

  test("looks past what a matte, a mask or a hole leaves open", () => {
    App.registerLayerType({
      id: "ring",
      getSize: () => ({ w: 40, h: 20 }),
      draw: (ctx) => ctx.fillRect(10, -10, 10, 20),
    });
    scene(
      layerOf("ring", "ring"),
      box("matted", {}, { matte: { src: "window", mode: "alpha" } }),
      box("window", { w: 10 }, { pos: [15, 10] }),
      box("back", {}),
    );
    // The ring paints only x 30 to 40 of its size, and the matte leaves the matted layer only x 10
    // to 20. At 25 both are open, so the pointer reaches "back".
    expect([hit(35), hit(15), hit(25)]).toEqual(["ring", "matted", "back"]);
    expect(hit(3)).toBe("back");
  });

  test("looks into nested compositions at their own time", () => {
    App.registerLayerType({
      id: "nest",
      hostsComp: true,
      getSize: () => ({ w: 40, h: 20 }),
      draw: () => expect.unreachable("a nested picture is not drawn to look into it"),
    });
    const comp = { ...defaultComp(), id: "C2", width: 40, height: 20 };
    scene(layerOf("nest", "host", { data: { compId: "C2" }, pos: [25, 10], start: 1 }), box("back", {}));
    App.project.comps.set("C2", { comp, layers: [box("child", { w: 10 }, { start: 1 })] });
    // At 1.5 the nested time is 0.5, before the child starts; at 2.5 it is 1.5. The child covers x
    // 20 to 30, so x 10 misses it although the host's frame extends that far.
    expect([hit(25, 1.5), hit(25, 2.5), hit(10, 2.5)]).toEqual(["back", "host", "back"]);
    // Content beyond the frame of a nested composition is cut off, also when the frame is rotated.
    Object.assign(comp, { width: 10, height: 10 });
    Object.assign(App.project.layers[0]!, { rotation: 45, pos: [20, 10] });
    App.project.comps.get("C2")!.layers[0]!.data.w = 100;
    expect([hit(20, 2.5), hit(35, 2.5)]).toEqual(["host", "back"]);
  });
});

describe("stages", () => {
  const order: string[] = [];
  const step = (id: string, place: number, note = () => {}) =>
    drawStages.add({
      id,
      order: place,
      run(ctx, draw, next) {
        order.push(id);
        note();
        const own = Renderer.canvasLike(ctx);
        // Pasting applies the alpha of `ctx`, so the picture itself must be drawn at full alpha.
        // Otherwise the opacity of 0.5 would count more than once and the result would be below
        // 128.
        own.globalAlpha = 1;
        next(own);
        Renderer.paste(ctx, own);
        expect(draw.state.opacity).toBe(0.5);
      },
    });

  afterEach(() => {
    App.reg.drawHooks.remove("hook");
    for (const id of ["grade", "masks", "distort"]) drawStages.remove(id);
  });

  test("grade, masks, distortion and hooks lie around the type's drawing; opacity counts once", () => {
    // The steps are added in reverse, so that only their `order` can bring them into the expected
    // sequence.
    step("distort", 50);
    step("masks", 40);
    step("grade", 20);
    // This hook returns nothing, so the layer type still draws; only a true result ends the
    // drawing there.
    App.registerDrawHook(() => void order.push("hook"), { id: "hook" });
    scene(box("a", { w: 20 }, { opacity: 50 }));
    const at = paint();
    expect([at(20, 10)[3], at(5, 10)[3]]).toEqual([128, 0]);
    expect(order).toEqual(["grade", "masks", "distort", "hook"]);
  });

  test("a hook that draws replaces the type's drawing", () => {
    App.registerDrawHook(
      (ctx) => {
        ctx.fillStyle = "#0000ff";
        ctx.fillRect(-2, -2, 4, 4);
        return true;
      },
      { id: "hook" },
    );
    scene(box("a", {}));
    expect([paint()(20, 10), paint()(0, 0)]).toEqual([BLUE, NOTHING]);
  });
});

test("a planner leaves layers out and puts passes around them, matte included", () => {
  const matte = { src: "m", mode: "alpha" };
  scene(box("gone", { color: "#00ff00" }), box("a", {}, { matte }), box("m", { w: 20 }, { visible: false }));
  const remove = planners.add({
    id: "twice",
    plan(plan) {
      plan.hidden.add(plan.layers[0]!);
      plan.around(plan.layers[1]!, (ctx, draw) => {
        // The matte leaves x 10 to 30 of the layer. Shifted by -15, this ends at 15, and shifted
        // by +15 in total, it begins at 25, with a gap at 20. If the matte stayed in place, x 2
        // would be empty.
        ctx.translate(-15, 0);
        draw(ctx);
        ctx.translate(30, 0);
        draw(ctx);
      });
    },
  });
  const at = paint();
  remove();
  expect([at(2, 10), at(20, 10), at(38, 10)]).toEqual([RED, NOTHING, RED]);
  expect(paint()(20, 10)).toEqual([0, 255, 0, 255]);
});

test("a layer's coverage has its place and opacity but not its picture", () => {
  scene(box("a", { w: 10, h: 10, color: "transparent" }, { opacity: 50, rotation: 45 }));
  const ctx = Renderer.borrowing(() => Renderer.canvas(40, 20));
  Renderer.drawCoverage(ctx, App.project.layers[0]!, 0);
  const alpha = (x: number, y: number) => ctx.getImageData(x, y, 1, 1).data[3];
  // The turned square reaches about 7 pixels from its centre along the axes, so it covers (25,
  // 10), which it would miss unturned. The corner at (25, 14) stays outside.
  expect([alpha(20, 10), alpha(25, 10), alpha(25, 14)]).toEqual([128, 128, 0]);
});

describe("failing layers", () => {
  const broken = () => {
    throw new Error("broken");
  };
  App.registerLayerType({ id: "no-size", getSize: broken, draw() {} });
  App.registerLayerType({
    id: "half-drawn",
    getSize: () => ({ w: 4, h: 4 }),
    draw(ctx) {
      ctx.save();
      // The empty clip and the saved states are left behind by the error. Unless `guarded`
      // restores them all, the top box, which is drawn next, would be clipped away.
      ctx.clip(new Path2D());
      ctx.save();
      ctx.translate(100, 100);
      broken();
    },
  });

  test.each(["no-size", "half-drawn"])("%s: logged once, the others are drawn where they belong", (type) => {
    // Errors are logged once per layer id, also across tests, so each case uses its type as an id
    // of its own.
    scene(box("top", { w: 4, h: 4 }), layerOf(type, type), box("low", { color: "#0000ff" }));
    for (let frame = 0; frame < 3; frame++) {
      const at = paint();
      expect([at(20, 10), at(0, 0)]).toEqual([RED, BLUE]);
    }
    expect(errors).toHaveBeenCalledTimes(1);
  });

  test("the scope of drawing is put back", () => {
    const layer = box("a", {});
    scene(layer);
    const cur = { comp: { ...App.project.comp, id: "C2" }, layers: [] };
    // The error leaves two scopes, one that changes `_depth` and `compStack` and one that changes
    // `cur` and `_mdepth`, and both must be undone.
    const nested = () => Renderer.nest(layer, "C2", () => Renderer.within({ cur, _mdepth: 3 }, broken));
    expect(nested).toThrow("broken");
    expect([Renderer.cur, Renderer._depth, Renderer._mdepth, Renderer.compStack]).toEqual([null, 0, 0, []]);
  });
});
