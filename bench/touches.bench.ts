/*
 * Times the two ends of a stroke: the first touch after memory was freed, and the release after a
 * long stroke. Both use the simulated pen and its shared state, so the preparation decides whether
 * the pen is up or down when the run starts.
 */
import { memoryHolders } from "../web/core/memory";
import type { Bench } from "./bench";
import { draw, event, pen, prepare, press, release, type Scene, SIZES, shining, tool } from "./strokes";

/**
 * Prepares the first touch after a pause: all caches and buffers have been freed, and the pen hovers over the page
 * again.
 */
async function prepareFirstTouch(scene: Scene, width: number, height: number): Promise<void> {
  await prepare(scene, width, height);
  release();
  // Must follow `release`, which renders a frame and could fill the caches again.
  memoryHolders.each((holder) => holder.free?.(false));
  tool.onPointerMove?.(event());
  await new Promise((resolve) => setTimeout(resolve, 300));
}

export default SIZES.flatMap(({ size, width, height, goal }) => [
  {
    name: `The first touch of a pen after a rest, ${size}`,
    goal,
    prepare: () => prepareFirstTouch({ name: "touch", brush: pen }, width, height),
    run: press,
  },
  ...[
    { name: "a pen of 10 px", brush: pen },
    { name: "a shining brush of 500 px", brush: { ...shining, size: 500 } },
  ].map((scene) => ({
    name: `The release of a long stroke with ${scene.name}, ${size}`,
    goal: 2 * goal,
    // The 91 frames send about 303 positions, a stroke of 1.5 s by its time stamps. Each run lifts
    // the pen, so the next preparation draws a new stroke.
    prepare: () => draw({ ...scene, name: `${scene.name} long` }, width, height, 90),
    run: release,
  })),
]) satisfies Bench[];
