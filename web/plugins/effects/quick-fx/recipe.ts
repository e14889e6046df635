import type { PropValue } from "../../../core/records";
import type { ValueSpec } from "../quick-fx-api";

/**
 * Returns component `i` of a value. A single number applies to every component. If a component is missing, the first
 * one is returned.
 */
export const componentOf = (value: PropValue, i: number): number =>
  Array.isArray(value) ? (value[i] ?? value[0] ?? 0) : value;

export function mapComponents(value: PropValue, change: (v: number, i: number) => number): PropValue {
  return Array.isArray(value) ? value.map(change) : change(value, 0);
}

/** Interpolates between two property values. With `share` 0 the result is `from`, with 1 it is `to`. */
export const blend = (from: PropValue, to: PropValue, share: number): PropValue =>
  mapComponents(from, (v, i) => v + (componentOf(to, i) - v) * share);

/**
 * Computes the value of a keyframe from its description `spec`. `ownValue` is the value that the layer has without the
 * effect. An `intensity` of 1 means 100 %.
 */
export function valueOfSpec(spec: ValueSpec | undefined, ownValue: PropValue, intensity: number): PropValue {
  if (typeof spec === "number") return mapComponents(ownValue, () => spec);
  if (Array.isArray(spec)) return Array.isArray(ownValue) ? [...spec] : (spec[0] ?? ownValue);
  let value = mapComponents(ownValue, (v) => v);
  if (!spec || typeof spec !== "object") return value;
  const { mul, add, from, to, scaleAround } = spec;
  if (mul !== undefined) value = mapComponents(value, (v, i) => v * componentOf(mul, i));
  if (add !== undefined) value = mapComponents(value, (v, i) => v + componentOf(add, i) * intensity);
  if (from !== undefined && to !== undefined)
    value = blend(valueOfSpec(from, ownValue, 1), valueOfSpec(to, ownValue, 1), intensity);
  return scaleAround && Array.isArray(ownValue) ? blend(ownValue, value, intensity) : value;
}
