import "../web/core/util";
import "../web/ui";
import "../web/model";
import "../web/engine";
import "../web/layers";
import "../web/plugins/effects/distort";
import "../web/plugins/effects/grade";
import type { Layer } from "../web/core/records";
import type { Bench } from "./bench";
import { next, open, pictures } from "./frame";

const warp = Array.from({ length: 18 }, (_, i) => Math.sin(i) / 30);

function scene(count: number, fields: Partial<Layer>): () => void {
  const layers = pictures(count, (layer) => Object.assign(layer, fields));
  return () => open(layers);
}

export default [
  {
    name: "A frame of 3 graded layers",
    goal: 1000 / 30,
    prepare: scene(3, { contrast: 20, saturation: -30, hue: 15 }),
    run: next,
  },
  {
    name: "A frame of 5 distorted and warped layers",
    goal: 1000 / 30,
    prepare: scene(5, { distort: [0.05, 0.02, 0, 0, -0.05, 0, 0, 0], warp }),
    run: next,
  },
] satisfies Bench[];
