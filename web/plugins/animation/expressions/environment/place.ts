import type { Composition, Layer, PropValue } from "../../../../core/records";
import { Renderer } from "../../../../engine/renderer/api";
import { Anim, type LayerExpression } from "../../../../model/anim/api";
import { seedOf } from "../../../../model/pieces";
import { Project } from "../../../../model/project/api";
import type { Value } from "../script/things";
import { hashOf, Random } from "./random";

/** A composition as expressions see it. The first layer is the topmost. */
export interface CompositionScope {
  comp: Composition;
  layers: readonly Layer[];
}

/** The property for which an expression is evaluated, and the moment. */
export interface EvaluatedProperty {
  scope: CompositionScope;
  layer: Layer;
  prop: string;
  /** Time in seconds for which the property's value is calculated. */
  t: number;
  /** Value of the variable `time` in the script. Only differs from `t` after a call of `posterizeTime`. */
  time: number;
  /** Value of the property at the time `t` according to its keyframes, without the expression. */
  keyed: PropValue;
  /**
   * The script's variable `value`. At first, it is the property's value according to its keyframes, but the script can
   * change it.
   */
  value: Value;
  random: Random;
  /** The expression with the ids of the layers and compositions that it names. */
  expression: LayerExpression | undefined;
}

const copy = (value: PropValue): PropValue => (Array.isArray(value) ? value.slice() : value);

export function evaluatedPropertyAt(
  layer: Layer,
  prop: string,
  t: number,
  keyed: PropValue,
): EvaluatedProperty {
  const scope = { comp: Renderer.curComp(), layers: Renderer.curLayers() };
  const random = new Random(hashOf(`${seedOf(layer)}|${prop}`), Math.round(t * scope.comp.fps));
  return {
    scope,
    layer,
    prop,
    t,
    time: t,
    keyed,
    value: copy(keyed),
    random,
    expression: layer.expr?.[prop],
  };
}

export const rawAt = ({ layer, prop, keyed }: EvaluatedProperty, t: number): PropValue =>
  copy(Anim.valueRaw(layer, prop, t) ?? keyed);

/**
 * Runs `work` as if the composition were being drawn, so that parents and `thisComp` refer to the right composition.
 */
export function inComposition<T>({ comp, layers }: CompositionScope, work: () => T): T {
  if (layers === Renderer.curLayers()) return work();
  return Renderer.within({ cur: Project.getCompData(comp.id) }, work);
}
