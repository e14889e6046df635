/*
 * Times how long an After Effects package takes to build from two very different projects. Each
 * preparation replaces the whole open project, and the shared `build` then packages whatever is
 * open, so the project is the only link between the two steps. One project is demanding through
 * its number of layers, keyframes and expressions, the other through a single large drawing that a
 * puppet pin bends over time.
 */
import "../web/core/util";
import "../web/ui";
import "../web/model";
import "../web/engine";
import "../web/layers";
import "../web/exporters/video";
import "../web/plugins/interchange/after-effects";
import "../web/plugins/animation/expressions";
import "../web/plugins/rig/puppet";
import "../web/plugins/shapes/masks";
import { App } from "../web/core/app";
import { penOf } from "../web/core/bitmap";
import type { Layer } from "../web/core/records";
import { defaultComp } from "../web/model/comp";
import { newLayer } from "../web/model/layer";
import type { Bench } from "./bench";

/**
 * The index gives both the id and the time: `keys(0, 90)` yields k0 at time 0 and k1 at time 1.
 */
const keys = (...values: (number | number[])[]) =>
  values.map((v, i) => ({ id: `k${i}`, t: i, v, interp: "ease" as const }));

/**
 * Returns a layer with keyframes. Every fourth layer has an expression that can't be turned into keyframes, so its
 * value must be computed for each frame.
 */
function layerOf(comp: number, i: number): Layer {
  // With 40 layers per composition the index stays below 100, so ids are unique in the whole
  // project: layer 7 of composition 3 is L307.
  const layer = newLayer(`L${comp * 100 + i}`, "solid", `Lớp ${i}`, [960, 540]);
  layer.data = { w: 200, h: 100, color: "#ff8800" };
  layer.dur = 10;
  layer.keys.pos = keys([0, 0], [800, 300], [100, 900]);
  layer.keys.rotation = keys(0, 90);
  if (i % 4 === 0)
    layer.expr = { pos: { on: true, text: "value + [amp(time), 0]; function amp(t) { return 9 * t; }" } };
  if (i % 4 === 1) layer.fadeIn = 1;
  return layer;
}

const compOf = (id: string, layers: Layer[]) => ({ comp: { ...defaultComp(), id, name: id }, layers });

function large(): void {
  // This makes 2000 layers. In each composition 10 have the expression and 10 others a fade.
  const comps = Array.from({ length: 50 }, (_, comp) =>
    compOf(
      `C${comp + 1}`,
      Array.from({ length: 40 }, (_, i) => layerOf(comp, i)),
    ),
  );
  App.project.replace(comps, "C1");
}

function bent(): void {
  const layer = newLayer("L1", "drawing", "Tay", [960, 540]);
  layer.data = { w: 950, h: 950 };
  layer.dur = 10;
  App.project.replace([compOf("C1", [layer])], "C1");
  // The canvas below is read from `layer.rt` without a check, so this has to run first.
  App.Project.ensureRt(layer);
  const pen = penOf(layer.rt.canvas!);
  for (let i = 0; i < 300; i++) {
    pen.fillStyle = `hsl(${i * 7} 80% 50%)`;
    pen.beginPath();
    // The end angle of 7 exceeds 2π (about 6.28), so each arc is a full circle.
    pen.arc((i * 97) % 950, (i * 61) % 950, 20 + (i % 40), 0, 7);
    pen.fill();
  }
  const pin = (id: string, n: number, rest: [number, number]) => ({ id, n, rest, pos: rest });
  // Only pin b moves. Its keyframes are stored under `pin:` and its id, and start at its rest
  // position.
  App.Puppet!.ensure(layer).pins.push(pin("a", 1, [-300, 0]), pin("b", 2, [300, 0]));
  layer.keys["pin:b"] = keys([300, 0], [305, 8], [295, -8]);
}

const build = () => App.AEExport!.build();

export default [
  {
    name: "50 compositions of 40 layers each become an After Effects package",
    goal: 5000,
    prepare: large,
    run: build,
  },
  { name: "300 bent pictures of 1000 x 1000 for it", goal: 60_000, prepare: bent, run: build },
] satisfies Bench[];
