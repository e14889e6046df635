/*
 * Connects the sections of the panel with the app: controls read the displayed layer here and
 * change it in undoable edits. The port finds the layer through `state.layerId` on each call, so
 * one port serves the panel across changes of the selection. `state` and `controls` belong to the
 * caller, which sets the id and empties the list before sections are built again.
 */
import { App } from "../../core/app";
import type { SectionPort } from "../../core/defs";
import { Renderer } from "../../engine/renderer/api";
import { Anim } from "../../model/anim/api";
import { UI } from "../../ui/api";
import { animRow } from "./anim-row";
import type { Refreshable } from "./api";
import { card } from "./card";
import { type NumState, numField } from "./num-field";

/**
 * Creates the functions with which the sections of the properties panel build their controls. Controls that must be
 * updated when the layer changes are added to `controls`.
 */
export function sectionPort(state: NumState, controls: Refreshable[]): SectionPort {
  const port: SectionPort = {
    UI,
    field: UI.field,

    add(control) {
      controls.push(control);
      return control;
    },

    getLayer: () => App.getLayer(state.layerId),

    edit(label, key, change) {
      // Quick edits of the name of layer `L1` share the key `L1:name` and merge; another field or
      // layer has another key.
      App.edit(
        label,
        () => {
          const layer = port.getLayer();
          if (layer) change(layer);
        },
        { coalesce: `${state.layerId}:${key}`, change: { source: "prop" } },
      );
      Renderer.request();
    },

    restructure(label, change) {
      // Without a `coalesce` key, successive calls aren't asked to merge.
      App.edit(label, () => {
        const layer = port.getLayer();
        if (layer) change(layer);
      });
      Renderer.request();
    },

    animRow: (container, prop, elements, texts) => animRow(port, container, prop, elements, texts),

    numberRow(container, prop, label, options = {}) {
      const field = UI.field.number({
        ...options,
        // Needs a displayed layer: the panel rebuilds instead of refreshing once the layer is
        // gone. A value that isn't a number shows as 0.
        get: () => Number(Anim.value(port.getLayer()!, prop, App.state.time)) || 0,
        set: (v: number) => port.edit(label, prop, (layer) => Anim.setValue(layer, prop, v)),
      });
      return animRow(port, container, prop, [field], { label, watch: `Bật/tắt keyframe "${label}"` });
    },

    card,
    numField: (prop, index, options = {}) => numField(state, prop, index, options),
  };
  return port;
}
