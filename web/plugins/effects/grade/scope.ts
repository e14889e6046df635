import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { refs } from "../../../model/refs";
import { AdjLayer, type AdjLayerApi, Color } from "./api";

const placeOf = (id: string): number => App.project.layers.findIndex((layer) => layer.id === id);

/** Which layers an adjustment layer grades. */
export const scopes: AdjLayerApi = {
  mode: ({ adj }) => (adj?.mode === "sel" ? "sel" : "all"),

  targets: ({ adj }) => (Array.isArray(adj?.targets) ? adj.targets : []),

  candidates(layer) {
    const { layers } = App.project;
    const place = placeOf(layer.id);
    const below = place < 0 ? [] : layers.slice(place + 1);
    return below.filter((one: Layer) => one.type !== "adjustment" && Color.isVisual(one));
  },

  setMode(layer, mode) {
    const targets = AdjLayer.targets(layer);
    if (mode === "all" && !targets.length) delete layer.adj;
    else layer.adj = { ...layer.adj, targets, mode: mode === "sel" ? "sel" : "all" };
  },

  setTarget(layer, id, on) {
    const others = AdjLayer.targets(layer).filter((target) => target !== id);
    const targets = (on ? [...others, id] : others).sort((a, b) => placeOf(a) - placeOf(b));
    layer.adj = { mode: "sel", ...layer.adj, targets };
  },
};

refs.add({
  id: "adjustment",
  visit(layer, ref) {
    if (!layer.adj) return;
    const targets = AdjLayer.targets(layer).map((id) => ref("layer", id));
    layer.adj = { ...layer.adj, targets: targets.filter((id) => id !== null) };
  },
});
