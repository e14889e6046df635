import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { hasPicture } from "../../../model/layer";
import { eachClipOnce, piecesOf } from "../../../model/pieces";
import { type NestedLayers, refs } from "../../../model/refs";
import { AdjLayer, type AdjLayerApi } from "../grade-api";

const placeOf = (id: string): number => App.project.layers.findIndex((layer) => layer.id === id);

/** Decides which layers an adjustment layer affects. */
export const scopes: AdjLayerApi = {
  mode: ({ adj }) => (adj?.mode === "sel" ? "sel" : "all"),

  targets: ({ adj }) => (Array.isArray(adj?.targets) ? adj.targets : []),

  candidates(layer) {
    const { layers } = App.project;
    const place = placeOf(layer.id);
    const below = place < 0 ? [] : layers.slice(place + 1);
    return eachClipOnce(below.filter(hasPicture));
  },

  setMode(layer, mode) {
    const targets = AdjLayer.targets(layer);
    if (mode === "all" && !targets.length) delete layer.adj;
    else layer.adj = { ...layer.adj, targets, mode: mode === "sel" ? "sel" : "all" };
  },

  setTarget(layer, id, on) {
    const target = App.getLayer(id);
    const ids = target ? piecesOf(target).map((piece) => piece.id) : [id];
    const others = AdjLayer.targets(layer).filter((one) => !ids.includes(one));
    const targets = (on ? [...others, ...ids] : others).sort((a, b) => placeOf(a) - placeOf(b));
    layer.adj = { mode: "sel", ...layer.adj, targets };
  },
};

/** Returns the layers below the adjustment layer that are chosen as its targets. */
function affectedLayers(layer: Layer, layers: readonly Layer[]): Layer[] {
  const targets = new Set(AdjLayer.targets(layer));
  return layers.slice(layers.indexOf(layer) + 1).filter(({ id }) => targets.has(id));
}

const setTargets = (layer: Layer, targets: readonly Layer[]): void => {
  layer.adj = { mode: "sel", targets: targets.map(({ id }) => id) };
};

/**
 * Called after layers have moved into a nested composition. Copies adjustment layers where needed, so that the same
 * layers are affected as before.
 */
function copyIntoNested({ moved, host, before: layersBefore, copy }: NestedLayers): void {
  const movedLayers = new Set(moved);
  // An adjustment layer with the mode "sel" changes only chosen layers. If some of these now lie in another
  // composition than the adjustment layer, a copy of the adjustment layer is added there.
  //
  // The loop starts with the lowest adjustment layer, so that the copies keep their order.
  for (const layer of layersBefore.filter((one) => one.type === "adjustment").reverse()) {
    if (AdjLayer.mode(layer) !== "sel") continue;
    const affected = affectedLayers(layer, layersBefore);
    const inSameComp = affected.filter((one) => movedLayers.has(one) === movedLayers.has(layer));
    const inOtherComp = affected.filter((one) => !inSameComp.includes(one));
    if (!inOtherComp.length) continue;
    const { layers } = App.project;
    const seen = moved.filter(hasPicture);
    const whole = !movedLayers.has(layer) && layers.indexOf(host) > layers.indexOf(layer);
    if (whole && seen.every((one) => inOtherComp.includes(one))) {
      setTargets(layer, [...inSameComp, host]);
      continue;
    }
    setTargets(layer, inSameComp);
    setTargets(copy(layer, movedLayers.has(layer) ? "outside" : "inside"), inOtherComp);
  }
}

refs.add({
  id: "adjustment",
  nest: copyIntoNested,
  spread(layer, more) {
    if (!layer.adj) return;
    const targets = AdjLayer.targets(layer).flatMap((id) => [more(id), id]);
    layer.adj = { ...layer.adj, targets: targets.filter((id) => id !== undefined) };
  },
  visit(layer, ref) {
    if (!layer.adj) return;
    const targets = new Set(AdjLayer.targets(layer).map((id) => ref("layer", id)));
    layer.adj = { ...layer.adj, targets: [...targets].filter((id) => id !== null) };
  },
});
