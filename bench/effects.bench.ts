/*
 * Times single frames of full-frame layers with colour corrections, masks, distortion and warping,
 * in full and in reduced preview quality. The costly layers are built once while the list of
 * benchmarks is created, and the preparations only open them again. The drawing functions advance
 * a clock that all these benchmarks share, so a measurement can start at any point of the
 * five-second loop.
 */
import "../web/core/util";
import "../web/ui";
import "../web/model";
import "../web/engine";
import "../web/shell";
import "../web/layers";
import "../web/panels";
import "../web/plugins/effects/distort";
import "../web/plugins/effects/grade";
import "../web/plugins/shapes/masks";
import { App } from "../web/core/app";
import type { Layer } from "../web/core/records";
import type { Bench } from "./bench";
import { detailedLayers, drawNextFrame, drawNextReducedFrame, open } from "./frame";

const warp = Array.from({ length: 18 }, (_, i) => Math.sin(i) / 30);

function scene(count: number, fields: Partial<Layer>, masks = 0): () => void {
  open([]);
  const layers = detailedLayers(count, (layer, i) => {
    Object.assign(layer, fields);
    // Deals the masks out to the layers in turn. With 5 masks on 3 layers, layer 0 gets masks 0
    // and 3, layer 1 gets 1 and 4, and layer 2 gets only 2. Mask 3 lies at x = 300 with a feather
    // of 60.
    for (let k = i; k < masks; k += count)
      App.Masks!.addEllipse(layer, 300 * k - 600, 0, 500, 500).feather = 20 * k;
  });
  return () => open(layers);
}

const grade = { contrast: 20, saturation: -30, hue: 15 };

/**
 * Returns a function that opens three layers whose colour correction is animated, so no frame can reuse the result of
 * the one before.
 */
function changing(masks = 0): () => void {
  // Runs once for each call of `changing`, so every benchmark has layers of its own.
  const show = scene(3, grade, masks);
  return () => {
    show();
    for (const layer of App.project.layers) {
      App.Anim.setKey(layer, "hue", 0, 15);
      // Playback in these benchmarks repeats after 5 seconds, so the two keys span the whole loop.
      App.Anim.setKey(layer, "hue", 5, 60);
    }
  };
}

export default [
  {
    name: "A frame of 3 still graded layers",
    goal: 1000 / 30,
    prepare: scene(3, grade),
    run: drawNextFrame,
  },
  {
    name: "A frame of 3 graded layers",
    goal: 1000 / 30,
    prepare: changing(),
    run: drawNextFrame,
  },
  {
    name: "A frame of 3 graded layers with 5 masks",
    goal: 1000 / 30,
    prepare: changing(5),
    run: drawNextFrame,
  },
  {
    name: "A frame of 5 distorted and warped layers",
    goal: 1000 / 30,
    prepare: scene(5, { distort: [0.05, 0.02, 0, 0, -0.05, 0, 0, 0], warp }),
    run: drawNextFrame,
  },
  {
    name: "… in the light preview: 3 graded layers with 5 masks",
    goal: 1000 / 30,
    prepare: changing(5),
    run: drawNextReducedFrame,
  },
  {
    name: "… in the light preview: 5 distorted and warped layers",
    goal: 1000 / 30,
    prepare: scene(5, { distort: [0.05, 0.02, 0, 0, -0.05, 0, 0, 0], warp }),
    run: drawNextReducedFrame,
  },
] satisfies Bench[];
