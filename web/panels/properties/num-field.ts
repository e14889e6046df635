import { App } from "../../core/app";
import type { FieldInfo } from "../../core/defs";
import type { Layer, PropValue } from "../../core/records";
import { util } from "../../core/util";
import { MOVED, Renderer } from "../../engine/renderer/api";
import { Anim } from "../../model/anim/api";
import { outermost, outermostFor } from "../../model/project/carriers";
import { PLACE, type PlaceProp } from "../../model/project/standing";
import { type Field, UI } from "../../ui/api";
import type { NumOptions } from "./api";

/** State that the number fields of one panel share. */
export interface NumState {
  /** Id of the displayed layer. */
  layerId: string | null;
  /** Whether changing the width changes the height in proportion, and the other way round. */
  linked: boolean;
  /**
   * Values of all edited layers, by layer id, when the user began to drag a number field; null while no field is
   * dragged.
   */
  base: Map<string, PropValue> | null;
}

/** Properties that only move, rotate or scale a layer, so its own pixels needn't be drawn again. */
const TRANSFORM_PROPS = ["anchor", "pos", "scale", "rotation"];

const isPlaceProp = (prop: string): prop is PlaceProp => PLACE.some((one) => one === prop);

const component = (value: PropValue | undefined, index: number | null): number =>
  Number(Array.isArray(value) && index !== null ? value[index] : value) || 0;

const currentValue = (layer: Layer, prop: string): PropValue =>
  Anim.valueRaw(layer, prop, App.state.time) ?? 0;

/**
 * The anchor point is stored relative to the layer's origin, but shown relative to its top-left corner. Returns the
 * difference.
 */
const shownOffset = (layer: Layer, prop: string, index: number | null): number =>
  prop === "anchor" && index !== null ? Renderer.layerOff(layer)[index]! : 0;

/**
 * Several selected layers are moved, scaled or rotated together. Returns those layers whose property must be changed.
 * The other ones move along with them, as a hand with its arm.
 */
const changedLayers = (layers: readonly Layer[], prop: string): readonly Layer[] =>
  isPlaceProp(prop) ? outermost(layers, App.state.time, prop) : layers;

/**
 * Returns the layer whose value the field shows. If the layer `id` moves along with another selected layer, as a hand
 * with its arm, this is the other layer.
 */
function shownLayer(id: string, prop: string): Layer | null {
  const layer = App.getLayer(id);
  return layer && isPlaceProp(prop) ? outermostFor(layer, Anim.targetsFor(id, prop), App.state.time) : layer;
}

export function numField(state: NumState, prop: string, index: number | null, options: NumOptions): Field {
  const { min = Number.NEGATIVE_INFINITY, max = Number.POSITIVE_INFINITY } = options;
  const isTransform = TRANSFORM_PROPS.includes(prop);

  /**
   * Returns the value with one component replaced by `v`. If width and height of the scale are linked, the other
   * component changes too, so that the proportion in `from` is kept.
   */
  const replaced = (value: PropValue, from: PropValue, v: number): PropValue => {
    if (index === null || !Array.isArray(value)) return v;
    const next = [...value];
    next[index] = v;
    if (prop === "scale" && state.linked) {
      const other = 1 - index;
      next[other] = v * (component(from, index) ? component(from, other) / component(from, index) : 1);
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
      state.base = new Map(targets.map((layer) => [layer.id, currentValue(layer, prop)]));
    }
    const changed = changedLayers(targets, prop);
    const change = (layer: Layer) => {
      const value = currentValue(layer, prop);
      const from = state.base?.get(layer.id) ?? value;
      const goal =
        many && info.scrub
          ? util.clamp(component(from, index) + v - (info.v0 ?? 0), min, max)
          : v - shownOffset(layer, prop, index);
      Anim.setValue(layer, prop, replaced(value, from, goal));
    };
    const label = `Sửa ${Anim.propLabel(shown, prop)}`;
    const ids = targets.map((layer) => layer.id).join();
    App.edit(many ? `${label} (${targets.length} lớp)` : label, () => changed.forEach(change), {
      coalesce: many ? `${prop}:${index}:${ids}` : `${ids}:${prop}`,
      change: { source: "prop", places: isTransform },
    });
    Renderer.request(isTransform ? MOVED : undefined);
  };

  const get = () => {
    const layer = state.layerId ? shownLayer(state.layerId, prop) : null;
    if (!layer) return 0;
    return component(Anim.value(layer, prop, App.state.time), index) + shownOffset(layer, prop, index);
  };
  return UI.field.number({ ...options, get, set });
}
