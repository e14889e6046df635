import { App } from "../../core/app";
import type { FieldInfo } from "../../core/defs";
import type { Layer, PropValue } from "../../core/records";
import { util } from "../../core/util";
import { MOVED, Renderer } from "../../engine/renderer/api";
import { Anim } from "../../model/anim/api";
import { type Field, UI } from "../../ui/api";
import type { NumOptions } from "./api";

/** What the number fields of one panel share. */
export interface NumState {
  /** The id of the layer on show. */
  layerId: string | null;
  /** Changing one side of the scale changes the other in proportion. */
  linked: boolean;
  /** The values of all edited layers when the drag of a field began. */
  base: Map<string, PropValue> | null;
}

/** What only moves a layer, turns or scales it. */
const PLACES = ["anchor", "pos", "scale", "rotation"];

const part = (value: PropValue | undefined, index: number | null): number =>
  Number(Array.isArray(value) && index !== null ? value[index] : value) || 0;

const now = (layer: Layer, prop: string): PropValue => Anim.valueRaw(layer, prop, App.state.time) ?? 0;

/** The anchor is stored from the layer's origin and shown from its top-left corner. */
const offset = (layer: Layer, prop: string, index: number | null): number =>
  prop === "anchor" && index !== null ? Renderer.layerOff(layer)[index]! : 0;

export function numField(state: NumState, prop: string, index: number | null, options: NumOptions): Field {
  const { min = Number.NEGATIVE_INFINITY, max = Number.POSITIVE_INFINITY } = options;
  const places = PLACES.includes(prop);

  /** The value with one component exchanged; `from` gives the proportions of a linked scale. */
  const replaced = (value: PropValue, from: PropValue, v: number): PropValue => {
    if (index === null || !Array.isArray(value)) return v;
    const next = [...value];
    next[index] = v;
    if (prop === "scale" && state.linked) {
      const other = 1 - index;
      next[other] = v * (part(from, index) ? part(from, other) / part(from, index) : 1);
    }
    return next;
  };

  const set = (v: number, info: FieldInfo = {}) => {
    const targets = state.layerId ? Anim.targetsFor(state.layerId, prop) : [];
    const shown = targets.find((layer) => layer.id === state.layerId);
    if (!shown) return;
    const many = targets.length > 1;
    if (!info.scrub) state.base = null;
    else if (info.first || !state.base) {
      state.base = new Map(targets.map((layer) => [layer.id, now(layer, prop)]));
    }
    const change = (layer: Layer) => {
      const value = now(layer, prop);
      const from = state.base?.get(layer.id) ?? value;
      const goal =
        many && info.scrub
          ? util.clamp(part(from, index) + v - (info.v0 ?? 0), min, max)
          : v - offset(layer, prop, index);
      Anim.setValue(layer, prop, replaced(value, from, goal));
    };
    const label = `Sửa ${Anim.propLabel(shown, prop)}`;
    const ids = targets.map((layer) => layer.id).join();
    App.edit(many ? `${label} (${targets.length} lớp)` : label, () => targets.forEach(change), {
      coalesce: many ? `${prop}:${index}:${ids}` : `${ids}:${prop}`,
      change: { source: "prop", places },
    });
    Renderer.request(places ? MOVED : undefined);
  };

  const get = () => {
    const layer = App.getLayer(state.layerId);
    if (!layer) return 0;
    return part(Anim.value(layer, prop, App.state.time), index) + offset(layer, prop, index);
  };
  return UI.field.number({ ...options, get, set });
}
