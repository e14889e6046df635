/*
 * Measures one pointer step of moving, scaling or turning a drawing, together with the frame that
 * shows it. The preparation opens a scene, starts a drag on its selected layer and makes a few
 * steps; the measured runs then continue that drag. Drag, scene and step counter are module state,
 * so a run needs a preparation before it.
 */
import { App } from "../web/core/app";
import type { Layer } from "../web/core/records";
import { type Drag, handleDrag, moveDrag } from "../web/tools/select/drags";
import type { Bench } from "./bench";
import { prepare as open, SIZES, show } from "./strokes";

let drag: Drag | null = null;
let openScene = "";
let steps = 0;

const point = (): never => {
  const { width, height } = App.project.comp;
  // Circles around 60% of each side by at most 10%. At a width of 1920, x starts at 1152 and stays
  // between 960 and 1344.
  const [x, y] = [width * (0.6 + 0.1 * Math.sin(steps / 9)), height * (0.6 + 0.1 * Math.sin(steps / 7))];
  return { x, y, sx: x, sy: y, button: 0 } as never;
};

/** Moves the pointer once and draws the frame. After a few steps, the layers that don't move are cached. */
function step(): void {
  steps++;
  drag!.move(point());
  show();
}

interface Scene {
  name: string;
  layers: number;
  change?: Partial<Layer>;
  mode?: "scale" | "rot";
}

async function startDrag(
  { name, layers, change, mode }: Scene,
  width: number,
  height: number,
): Promise<void> {
  // The scene names repeat for each size, so the width is part of the key. Sizes that differ just
  // in height would count as one scene.
  if (openScene === `${name} ${width}`) return;
  openScene = `${name} ${width}`;
  // The old drag is cancelled while its own project is still open.
  drag?.end("cancel");
  await open({ name: `moving ${name}`, brush: {}, layers, change }, width, height);
  const layer = App.getSelectedLayer()!;
  drag = mode ? handleDrag(point(), { layer, mode }) : moveDrag(point(), [layer]);
  // Three steps before the measurement leave time for the resting layers to be cached.
  for (let i = 0; i < 3; i++) step();
}

const scenes: Scene[] = [
  { name: "A drawing is moved among 4", layers: 4 },
  { name: "… among 20", layers: 20 },
  { name: "… graded and turned", layers: 4, change: { rotation: 20, saturation: 50 } as never },
  { name: "… is scaled among 20", layers: 20, mode: "scale" },
  { name: "… is turned among 20", layers: 20, mode: "rot" },
];

export default SIZES.flatMap(({ size, width, height, goal }) =>
  scenes.map((scene) => ({
    name: `${scene.name}, ${size}`,
    goal,
    prepare: () => startDrag(scene, width, height),
    run: step,
  })),
) satisfies Bench[];
