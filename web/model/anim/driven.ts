import type { LayerState } from "../../core/defs";
import type { Layer } from "../../core/records";
import { stateModifiers } from "../../core/registry";
import { Anim } from "./api";

const STATE: Record<string, keyof LayerState> = { rotation: "rot" };

/** Whether an expression, a sound or the like decides of one of these properties, beside its keyframes. */
export const isDriven = (layer: Layer, props: readonly string[]): boolean =>
  props.some((prop) => layer.expr?.[prop]?.on) ||
  stateModifiers
    .sorted()
    .some(({ changes }) =>
      changes?.(layer).some((what) => props.some((prop) => what === (STATE[prop] ?? prop))),
    );

const ABOUT_ANCHOR = ["rotation", "scale"];

/** Whether the layer turns or grows by itself. That happens about its anchor, which has its place then. */
export const turnsItself = (layer: Layer): boolean =>
  ABOUT_ANCHOR.some((prop) => Anim.hasKeys(layer, prop)) || isDriven(layer, ABOUT_ANCHOR);
