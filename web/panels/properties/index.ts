import { App } from "../../core/app";
import type { Layer } from "../../core/records";
import { panels } from "../../core/registry";
import { util } from "../../core/util";
import { History } from "../../model/history/api";
import { UI } from "../../ui/api";
import { focusedNow, typeNow } from "../../ui/focus-now";
import { isTyping } from "../../ui/typing";
import type { Refreshable } from "./api";
import { buildCompSummary } from "./comp-view";
import { buildLayer } from "./layer-view";
import type { NumState } from "./num-field";
import { sectionPort } from "./port";
import "./properties.css";

const isAnimated = (layer: Layer) =>
  Object.values(layer.keys).some((list) => list.length) || Object.keys(layer.expr ?? {}).length > 0;

function create(body: HTMLElement): void {
  const root = util.h("div", { class: "props" });
  const state: NumState = { layerId: null, linked: true, base: null };
  const controls: Refreshable[] = [];
  const port = sectionPort(state, controls);
  let type: string | undefined;
  let needsRebuild = false;
  let due = false;

  const typedIn = () => {
    const focused = focusedNow();
    return isTyping(focused) && root.contains(focused) ? (focused as HTMLElement) : null;
  };

  const refreshControls = () => {
    for (const control of controls) control.refresh();
  };

  const rebuild = () => {
    // Leaving the field commits the typed value to the previous layer before another layer is shown.
    typedIn()?.blur();
    const layer = App.getSelectedLayer();
    needsRebuild = due = false;
    controls.length = 0;
    root.replaceChildren();
    state.layerId = layer?.id ?? null;
    type = layer?.type;
    if (layer) buildLayer(root, layer, port, state, refreshControls);
    else buildCompSummary(root);
    refreshControls();
  };

  /**
   * Rebuilds the panel. An open edit may select and change many layers one after the other, so the rebuild then waits
   * until the edit is complete.
   */
  const rebuildAfterEdit = () => {
    if (!History.open) {
      rebuild();
      return;
    }
    if (!due) queueMicrotask(() => due && rebuild());
    due = true;
  };

  const refresh = () => {
    if (due) return;
    if (port.getLayer()?.type !== type) rebuild();
    else refreshControls();
  };

  body.classList.add("props-panel");
  body.append(root);
  root.addEventListener("focusout", () => {
    if (needsRebuild) queueMicrotask(() => needsRebuild && !typedIn() && rebuild());
  });

  App.on("selection:changed", rebuildAfterEdit);
  App.on("comp:changed", () => {
    if (!state.layerId) rebuild();
  });
  App.on("project:changed", ({ restored, reset, structure }) => {
    // `structure` means that an edit may have changed which fields the panel must show. While the user is typing in
    // one of them, the panel is not rebuilt, because the text field would disappear. It is rebuilt afterwards.
    needsRebuild ||= !!structure && !!typedIn() && App.getSelectedLayer()?.id === state.layerId;
    if (restored || reset || (structure && !needsRebuild)) rebuildAfterEdit();
    else refresh();
  });
  App.on("time:changed", () => {
    const layer = port.getLayer();
    // If the layer was cut, some fields show values of the piece at the playhead.
    if (layer && (layer.pieceOf || isAnimated(layer))) refresh();
  });
  App.on("ui:focus-text", () => {
    if (due) rebuild();
    const area = root.querySelector<HTMLTextAreaElement>(".prop-ctrl textarea");
    if (!area) return;
    UI.revealPanel("properties");
    const content = area.closest<HTMLElement>(".psec-body");
    if (content?.hidden) (content.previousElementSibling as HTMLElement).click();
    typeNow(area);
  });
  rebuild();
}

panels.add({
  id: "properties",
  title: "Thuộc tính (Properties)",
  dock: "right",
  order: 10,
  create,
});
