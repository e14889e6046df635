import type { LayerState } from "../../core/defs";
import type { Layer } from "../../core/records";
import { stateModifiers } from "../../core/registry";
import { Anim } from "./api";

/** The fields of `LayerState` that have another name than their property. */
const STATE_FIELDS: Record<string, keyof LayerState> = { rotation: "rot" };

/** Whether anything besides keyframes, such as an expression or a sound, changes one of these properties. */
export const isDriven = (layer: Layer, props: readonly string[]): boolean =>
  props.some((prop) => layer.expr?.[prop]?.on) ||
  stateModifiers
    .sorted()
    .some(({ changes }) =>
      changes?.(layer).some((field) => props.some((prop) => field === (STATE_FIELDS[prop] ?? prop))),
    );

const PROPS_AROUND_ANCHOR = ["rotation", "scale"];

/**
 * Whether keyframes or expressions rotate or scale the layer. Its anchor point must then stay, because the layer is
 * rotated and scaled around that point.
 */
export const turnsItself = (layer: Layer): boolean =>
  PROPS_AROUND_ANCHOR.some((prop) => Anim.hasKeys(layer, prop)) || isDriven(layer, PROPS_AROUND_ANCHOR);
