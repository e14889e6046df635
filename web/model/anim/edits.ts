import { App } from "../../core/app";
import type { Layer, PropValue } from "../../core/records";
import { Anim, type AnimApi } from "./api";

function edit(targets: Layer[], prop: string, change: () => void): void {
  const count = targets.length > 1 ? ` (${targets.length} lớp)` : "";
  App.edit(`Keyframe ${Anim.PROPS[prop]?.label ?? "ghim"}${count}`, change, { change: { source: "prop" } });
}

function valueNow(layer: Layer, prop: string): PropValue | undefined {
  return Anim.valueRaw(layer, prop, App.state.time);
}

function setKeyNow(layer: Layer, prop: string): void {
  const value = valueNow(layer, prop);
  if (value !== undefined) Anim.setKey(layer, prop, App.state.time, value);
}

function freeze(layer: Layer, prop: string): void {
  if (!Anim.hasKeys(layer, prop)) return;
  const value = valueNow(layer, prop);
  layer.keys[prop] = [];
  if (value !== undefined) Anim.setStatic(layer, prop, value);
}

/** Undoable edits of properties, shared by the properties panel and the timeline. */
export const edits = {
  targetsFor(layerId: string, prop: string): Layer[] {
    const clicked = App.getLayer(layerId);
    if (!clicked) return [];
    const selected = App.getSelectedLayers();
    return Object.hasOwn(Anim.PROPS, prop) && selected.length > 1 && selected.includes(clicked)
      ? selected
      : [clicked];
  },

  toggleStopwatch(layerId: string, prop: string): void {
    const targets = Anim.targetsFor(layerId, prop);
    const clicked = targets.find((layer) => layer.id === layerId);
    if (!clicked) return;
    const change = Anim.hasKeys(clicked, prop) ? freeze : setKeyNow;
    edit(targets, prop, () => {
      for (const layer of targets) change(layer, prop);
    });
  },

  toggleKeyHere(layerId: string, prop: string): void {
    const targets = Anim.targetsFor(layerId, prop);
    const clicked = targets.find((layer) => layer.id === layerId);
    if (!clicked) return;
    const keyAtPlayhead = (layer: Layer) => Anim.keyAt(layer, prop, App.state.time);
    const removes = Boolean(keyAtPlayhead(clicked));
    edit(targets, prop, () => {
      for (const layer of targets) {
        const key = keyAtPlayhead(layer);
        if (!removes && !key) setKeyNow(layer, prop);
        else if (removes && key && layer.keys[prop]!.length > 1) Anim.removeKey(layer, prop, key.id);
      }
    });
  },
} satisfies Partial<AnimApi>;
