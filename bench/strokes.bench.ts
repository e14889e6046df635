/*
 * Times one frame of a brush stroke for eleven scenes at two picture sizes, 22 benchmarks in all.
 * `draw` opens the scene and starts a stroke, and each run of `frame` then makes that stroke
 * longer.
 */
import type { Bench } from "./bench";
import { draw, frame, pen, type Scene, SIZES, shining, soft, textured } from "./strokes";

/**
 * Names must differ, because a scene is recognised by its name and width.
 */
const SCENES: Scene[] = [
  { name: "a pen of 10 px", brush: pen },
  { name: "a pen of 300 px", brush: { size: 300 } },
  { name: "a soft brush of 300 px", brush: soft },
  { name: "a shining brush of 300 px", brush: shining },
  { name: "a textured brush of 500 px", brush: textured },
  { name: "an eraser of 300 px", brush: { size: 300 }, kind: "eraser" },
  { name: "a straight line of 300 px", brush: soft, ctrl: true },
  { name: "a pen among 20 layers", brush: pen, layers: 20 },
  { name: "a pen on a turned and scaled layer", brush: pen, change: { rotation: 30, scale: [60, 60] } },
  { name: "a pen on a masked layer", brush: pen, masked: true },
  { name: "a pen on a graded layer", brush: pen, change: { saturation: 40, contrast: 10 } as never },
];

export default SIZES.flatMap(({ size, width, height, goal }) =>
  SCENES.map((scene) => ({
    name: `A frame of a stroke with ${scene.name}, ${size}`,
    goal,
    times: 4,
    // If this scene's stroke is already under way, `draw` changes nothing.
    prepare: () => draw(scene, width, height, 10),
    run: frame,
  })),
) satisfies Bench[];
