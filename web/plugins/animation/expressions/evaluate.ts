import type { Layer, PropValue } from "../../../core/records";
import { Renderer } from "../../../engine/renderer/api";
import { environmentOf } from "./environment";
import { evaluatedPropertyAt } from "./environment/place";
import { recordError } from "./errors";
import { evaluateOnce, isRunning, keyOf, type Result, runningCount } from "./running";
import { compile, evaluate, failureText } from "./script";
import { listOf, numberOf } from "./script/convert";
import { failType } from "./script/failure";
import type { Value } from "./script/things";

/** Maximum number of expressions that can be waiting for one another's results. */
const MAX_DEPTH = 12;

function numbersOf(result: Value, count: number): number[] {
  const list = listOf(result) ?? failType(`Kết quả phải là mảng ${count} số, ví dụ [x, y]`);
  return Array.from({ length: count }, (_, i) => {
    const number = numberOf(list[i]);
    return Number.isFinite(number) ? number : failType(`Phần tử ${i} của kết quả không phải số hữu hạn`);
  });
}

function numberFrom(result: Value): number {
  if (listOf(result)) failType("Kết quả phải là 1 số (không phải mảng)");
  const number = numberOf(result);
  return Number.isFinite(number) ? number : failType("Kết quả không phải số hữu hạn");
}

function evaluated(layer: Layer, prop: string, text: string, t: number, keyed: PropValue): Result {
  try {
    const value = evaluate(() => {
      const result = compile(text)(environmentOf(evaluatedPropertyAt(layer, prop, t, keyed)));
      return Array.isArray(keyed) ? numbersOf(result, keyed.length) : numberFrom(result);
    });
    return { value, failure: null };
  } catch (error) {
    return { value: keyed, failure: failureText(error) };
  }
}

function resultOf(layer: Layer, prop: string, t: number, keyed: PropValue): Result {
  const text = layer.expr?.[prop]?.text;
  if (typeof text !== "string" || !text.trim()) return { value: keyed, failure: null };
  if (isRunning(layer.id, prop)) return { value: keyed, failure: "Biểu thức tham chiếu vòng quanh chính nó" };
  if (runningCount() > MAX_DEPTH) return { value: keyed, failure: "Chuỗi tham chiếu quá sâu" };
  const moment = `${Renderer.curComp().id}|${t}`;
  return evaluateOnce(keyOf(layer.id, prop), moment, () => evaluated(layer, prop, text, t, keyed));
}

/**
 * Returns the value of a property whose expression is switched on. Never throws: if the expression fails, returns the
 * value from the keyframes.
 */
export function finalValue(layer: Layer, prop: string, t: number, keyed: PropValue): PropValue {
  const { value, failure } = resultOf(layer, prop, t, keyed);
  recordError(keyOf(layer.id, prop), failure);
  // The result may be shared by several callers, which could change it.
  return Array.isArray(value) ? value.slice() : value;
}
