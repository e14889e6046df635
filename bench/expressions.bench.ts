/*
 * Times how long expressions on 50 layers take to give their values for the next frame. All
 * benchmarks share one clock, which moves on with each run and never goes back, so a value from
 * the run before doesn't fit the new time.
 */
import "../web/core/util";
import "../web/ui";
import "../web/model";
import "../web/engine";
import "../web/plugins/animation/expressions";
import { App } from "../web/core/app";
import { newLayer } from "../web/model/layer";
import type { Bench } from "./bench";
import { open } from "./frame";

const COUNT = 50;
let t = 0;

/** Measures the next frame of fifty layers that have this expression. */
function fifty(name: string, prop: string, text: string): Bench {
  return {
    name,
    goal: 4,
    prepare() {
      const layers = Array.from({ length: COUNT }, (_, i) => newLayer(`L${i}`, "null", `Lớp ${i}`, [0, 0]));
      // The first layer stays without an expression, because the others refer to it as `layer(1)`
      // or reach it through `index - 1`. So 49 expressions are computed.
      for (const layer of layers.slice(1)) layer.expr = { [prop]: { on: true, text } };
      open(layers);
    },
    run() {
      t += 1 / 30;
      for (const layer of App.project.layers) App.Anim.value(layer, prop, t);
    },
  };
}

/**
 * In the chained case each layer reads its predecessor twice. Without reuse of results the
 * evaluations would double from layer to layer, which makes this a test of that reuse.
 */
export default [
  fifty("50 layers wiggle", "pos", "wiggle(2, 30)"),
  fifty("50 layers follow another", "rotation", "thisComp.layer(1).transform.rotation * 0.5"),
  fifty(
    "50 layers compute 100 steps each",
    "rotation",
    "s = 0; for (let i = 0; i < 100; i++) s += i; s / 100",
  ),
  {
    ...fifty(
      "50 layers read the one above twice",
      "pos",
      "above = thisComp.layer(index - 1).transform; [above.position[0] + 1, above.position[1]]",
    ),
    goal: 17,
  },
  fifty("50 layers with an endless loop", "rotation", "while (true) {}"),
] satisfies Bench[];
