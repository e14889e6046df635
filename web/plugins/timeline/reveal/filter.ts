import { App } from "../../../core/app";
import type { Layer, PropValue } from "../../../core/records";
import { Anim, type PropRow } from "../../../model/anim/api";

/** Values that no one can tell apart. */
const NEAR = 0.000001;

const DEFAULTS: Record<string, PropValue> = {
  scale: [100, 100],
  rotation: 0,
  opacity: 100,
  anchor: [0, 0],
  volume: 100,
};

function equal(a: PropValue | undefined, b: PropValue | undefined): boolean {
  if (typeof a === "number") return typeof b === "number" && Math.abs(a - b) < NEAR;
  return Array.isArray(a) && Array.isArray(b) && a.length === b.length && a.every((v, i) => equal(v, b[i]));
}

const isAnimated = (layer: Layer, prop: string): boolean =>
  Anim.hasKeys(layer, prop) || Boolean(layer.expr?.[prop]?.on);

/** New layers stand in the middle of the picture. */
function defaultOf(prop: string): PropValue | undefined {
  const { width, height } = App.project.comp;
  return prop === "pos" ? [width / 2, height / 2] : DEFAULTS[prop];
}

/** Pins and masks are listed only where the user made some, so they say nothing about a change. */
function isModified(layer: Layer, prop: string): boolean {
  if (isAnimated(layer, prop)) return true;
  return Object.hasOwn(Anim.PROPS, prop) && !equal(Anim.getStatic(layer, prop), defaultOf(prop));
}

/** The rows that a layer shows of its properties. */
export function revealed(layer: Layer, rows: PropRow[]): PropRow[] {
  const { mode, props = {} } = layer.rt.show ?? {};
  if (mode === "set") return rows.filter(({ prop }) => Object.hasOwn(props, prop));
  if (mode === "keyed") return rows.filter(({ prop }) => isAnimated(layer, prop));
  return mode === "modified" ? rows.filter(({ prop }) => isModified(layer, prop)) : rows;
}
