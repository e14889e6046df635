/*
 * Measures what users do with selected pixels: delete them, lift them to a new layer, copy them or
 * fill them. Each operation is combined with each picture size. The preparation opens fresh
 * drawings, activates the tool and makes the selection, and the measured run performs the
 * operation and shows the result.
 */
import "../web/core/util";
import "../web/ui";
import "../web/model";
import "../web/engine";
import "../web/shell";
import "../web/layers";
import "../web/panels";
import "../web/plugins/paint/fill";
import "../web/plugins/paint/selection";
import { App } from "../web/core/app";
import type { Bench } from "./bench";
import { prepare as open, SIZES, show } from "./strokes";

/** Opens four drawings, selects one of them and most of its pixels. */
async function select(width: number, height: number, tool: string): Promise<void> {
  // Takes back the steps of the previous run before another project is opened.
  while (App.History.undoStack.length) App.History.undo();
  await open({ name: "selected pixels", brush: {}, layers: 4 }, width, height);
  App.setSelection([App.project.layers[2]!.id]);
  App.setTool(tool);
  // At 1920 × 1080 the corners are (192, 108) and (1728, 972), which covers 64% of the picture.
  const corners = [0.1, 0.9].map((k) => ({ x: k * width, y: k * height }));
  App.PixelSel!.shapeSelect("rect", corners);
  show();
  // Undo steps are compressed while the user pauses. That work must not fall into the measurement.
  await new Promise((resolve) => setTimeout(resolve, 200));
}

function fill(): void {
  const { width, height } = App.project.comp;
  // The centre lies inside the selected rectangle.
  App.getTool()!.onPointerDown!({ x: width / 2, y: height / 2, button: 0 } as never);
}

const works = [
  { name: "Delete with a selection", run: () => void App.PixelSel!.clearPixels() },
  { name: "Ctrl+J", run: () => void App.PixelSel!.toLayer(false) },
  { name: "Cutting to a layer", run: () => void App.PixelSel!.toLayer(true) },
  { name: "Copying", run: () => void App.PixelSel!.copy() },
  { name: "A fill", tool: "fill", run: fill },
];

export default SIZES.flatMap(({ size, width, height }) =>
  works.map(({ name, tool = "selrect", run }) => ({
    name: `${name}, ${size}`,
    goal: width > 2000 ? 100 : 50,
    prepare: () => select(width, height, tool),
    run() {
      run();
      // Showing the result is part of the measured time. The operations discard their return
      // values, so nothing they do later is waited for.
      show();
    },
  })),
) satisfies Bench[];
