/*
 * Times how long the brush panel takes to appear when the library also holds 89 imported presets.
 * The import happens once while the module loads; each run empties the same container and creates
 * the panel in it again.
 */
import "../web/core/util";
import "../web/ui";
import "../web/model";
import "../web/engine";
import "../web/layers";
import "../web/tools/brush";
import "../web/plugins/paint/brushes";
import "../web/plugins/paint/brush-library";
import "../web/plugins/paint/brush-panel";
import { App } from "../web/core/app";
import type { Bench } from "./bench";

const body = App.util.h("div", { class: "panel-body", style: { width: "300px", height: "600px" } });
document.body.append(body);

/** The user's own presets. Each has other settings, so each needs its own preview picture. */
const presets = Array.from({ length: 89 }, (_, i) => ({
  id: `p${i}`,
  name: `Cọ ${i}`,
  params: { size: 5 + i, hardness: i, taperIn: 3 * i, grain: i % 3 ? 0 : 60, smooth: i },
}));
App.BrushLib!.importData({ format: "vqbrush", presets });

function openPanel(): void {
  body.replaceChildren();
  App.reg.panels.get("brush")!.create(body, App, null);
  // Reading the box forces the layout, so its cost falls within the measured run.
  body.getBoundingClientRect();
}

export default [
  { name: "The brush panel opens with 100 presets", goal: 200, run: openPanel },
] satisfies Bench[];
