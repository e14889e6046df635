import type { Layer } from "../../core/records";
import { util } from "../../core/util";

/** Copies everything that animates a property, its keyframes and its expression, to another layer. */
export function copyAnimation(from: Readonly<Layer>, to: Layer, prop: string): void {
  const keys = from.keys[prop];
  if (keys) to.keys[prop] = util.clone(keys);
  const expression = from.expr?.[prop];
  if (expression) to.expr = { ...to.expr, [prop]: util.clone(expression) };
}
