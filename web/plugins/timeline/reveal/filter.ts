import { App } from "../../../core/app";
import type { Layer, PropValue } from "../../../core/records";
import { Anim, type PropRow } from "../../../model/anim/api";

/** Maximum difference between values that count as equal. */
const MAX_VALUE_ERROR = 0.000001;

const DEFAULTS: Record<string, PropValue> = {
  scale: [100, 100],
  rotation: 0,
  opacity: 100,
  anchor: [0, 0],
  volume: 100,
};

function equal(a: PropValue | undefined, b: PropValue | undefined): boolean {
  if (typeof a === "number") return typeof b === "number" && Math.abs(a - b) < MAX_VALUE_ERROR;
  return Array.isArray(a) && Array.isArray(b) && a.length === b.length && a.every((v, i) => equal(v, b[i]));
}

const isAnimated = (layer: Layer, prop: string): boolean =>
  Anim.hasKeys(layer, prop) || Boolean(layer.expr?.[prop]?.on);

/** Returns the value that the property has in a new layer. New layers are in the middle of the composition. */
function defaultOf(prop: string): PropValue | undefined {
  const { width, height } = App.project.comp;
  return prop === "pos" ? [width / 2, height / 2] : DEFAULTS[prop];
}

/**
 * Whether the property has keyframes, an expression, or a value that differs from that of a new layer. Properties of
 * pins and masks have no standard value, so only their keyframes and expressions count.
 */
function isModified(layer: Layer, prop: string): boolean {
  if (isAnimated(layer, prop)) return true;
  return Object.hasOwn(Anim.PROPS, prop) && !equal(Anim.getStatic(layer, prop), defaultOf(prop));
}

/** Returns the rows of properties that the timeline shows for a layer. */
export function revealed(layer: Layer, rows: PropRow[]): PropRow[] {
  const { mode, props = {} } = layer.rt.show ?? {};
  if (mode === "set") return rows.filter(({ prop }) => Object.hasOwn(props, prop));
  if (mode === "keyed") return rows.filter(({ prop }) => isAnimated(layer, prop));
  return mode === "modified" ? rows.filter(({ prop }) => isModified(layer, prop)) : rows;
}
