/*
 * Reads, tests and resets the colour correction of a layer, and connects its properties to the
 * animation system. `needed` looks at the stored values first, and only then evaluates them with
 * `gradeAt` and compares them with neutral. The registrations below let `Anim` read and write the
 * same properties and copy them from one layer to another.
 */
import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { frameFollowers, pixelEffects } from "../../../layers/drawing/api";
import { Anim, accessors } from "../../../model/anim/api";
import { copyAnimation } from "../../../model/anim/copying";
import { isVisual } from "../../../model/layer";
import type { ColorApi } from "../grade-api";
import { Color } from "../grade-api";
import type { Grade, GradeId } from "./formula";
import { NAMES, PROPS } from "./table";

const TINY = 1e-6;

const finite = (value: unknown): number => (typeof value === "number" && Number.isFinite(value) ? value : 0);
const isGradeId = (prop: string): prop is GradeId => Object.hasOwn(PROPS, prop);

/** Returns the parameters of the colour correction that have keyframes or a value other than 0. */
export const usedParams = (layer: Layer): GradeId[] =>
  NAMES.filter((id) => layer.keys[id]?.length || Math.abs(layer[id] ?? 0) > TINY);

/** Whether the layer may have a colour correction. This runs in every frame, so it must be fast. */
const mayHaveGrade = (layer: Layer): boolean =>
  NAMES.some((id) => layer[id] || layer.keys[id]?.length || layer.expr?.[id]);

/** Colour correction of a layer, which consists of seven properties that can be animated. */
export const layerGrades = {
  PROPS,
  NAMES,

  isVisual,

  // A value that isn't a finite number, such as NaN, becomes 0, so it can't spread into the colour
  // calculation.
  gradeAt(layer, t = App.state.time) {
    return Object.fromEntries(NAMES.map((id) => [id, finite(Anim.value(layer, id, t))])) as Grade;
  },

  isNeutral: (grade) => NAMES.every((id) => Math.abs(grade[id]) <= TINY),

  // A missing `colorOn` counts as on. Keyframes pass the quick check, but the result is still
  // false if all values are 0 at time `t`.
  needed(layer, t) {
    if (!layer || layer.colorOn === false || !Color.isVisual(layer) || !mayHaveGrade(layer)) return false;
    return !Color.isNeutral(Color.gradeAt(layer, t));
  },

  // Without `keepKeys`, the keyframes are deleted too. They would otherwise keep on changing the
  // colours.
  resetLayer(layer, keepKeys) {
    layer.colorOn = true;
    for (const id of NAMES) {
      Anim.setStatic(layer, id, 0);
      if (!keepKeys) layer.keys[id] = [];
    }
  },
} satisfies Partial<ColorApi>;

accessors.add({
  id: "color-grade",
  match: isGradeId,
  // A layer without a stored value reads as 0, so new layers needn't contain these properties.
  get: (layer, prop) => layer[prop as GradeId] ?? 0,
  set(layer, prop, value) {
    layer[prop as GradeId] = Number(value);
  },
  label: (_layer, prop) => PROPS[prop as GradeId].label,
  dim: 1,
  list(layer, all) {
    if (!Color.isVisual(layer)) return [];
    return (all ? NAMES : usedParams(layer)).map((id) => ({ prop: id, label: PROPS[id].label }));
  },
});

frameFollowers.add({ id: "grade", order: 90, fields: ["colorOn", ...NAMES] });

pixelEffects.add({
  id: "color-grade",
  // Animations are copied even if the static value is 0, because keyframes can exist without one.
  copy(from, to) {
    if (from.colorOn !== undefined) to.colorOn = from.colorOn;
    for (const id of NAMES) {
      if (from[id]) to[id] = from[id];
      copyAnimation(from, to, id);
    }
    return false;
  },
});
