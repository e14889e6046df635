/*
 * Computes the value of a property from the text of its expression, with the keyframed value as
 * the fallback. The compiled text runs in an environment made for the layer, property and time,
 * and its result must have the shape of the keyframed value. Evaluations can nest, so a shared
 * list of the running ones stops circles and long chains.
 */
import type { Layer, PropValue } from "../../../core/records";
import { environmentOf } from "./environment";
import { placeOf } from "./environment/place";
import { record } from "./errors";
import { keyOf, running } from "./running";
import { compile, evaluate, failureText } from "./script";
import { listOf, numberOf } from "./script/convert";
import { failType } from "./script/failure";
import type { Value } from "./script/things";

/** So many expressions may wait for one more. */
const DEEPEST = 12;

/**
 * Elements beyond the count are ignored: for a count of 2, [1, 2, 3] gives [1, 2].
 */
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

/** The final value of a property whose expression is on. It never throws: what fails leaves the keyframed value. */
export function finalValue(layer: Layer, prop: string, t: number, keyed: PropValue): PropValue {
  const key = keyOf(layer.id, prop);
  const text = layer.expr?.[prop]?.text;
  const keep = (reason: string | null): PropValue => {
    record(key, reason);
    return keyed;
  };
  // Without text there is nothing to evaluate, and the null clears an earlier error.
  if (typeof text !== "string" || !text.trim()) return keep(null);
  if (running.includes(key)) return keep("Biểu thức tham chiếu vòng quanh chính nó");
  if (running.length > DEEPEST) return keep("Chuỗi tham chiếu quá sâu");
  running.push(key);
  try {
    const value = evaluate(() => {
      const result = compile(text)(environmentOf(placeOf(layer, prop, t, keyed)));
      return Array.isArray(keyed) ? numbersOf(result, keyed.length) : numberFrom(result);
    });
    record(key, null);
    return value;
  } catch (error) {
    return keep(failureText(error));
  } finally {
    // Runs after success and failure alike. The early returns come before the push, so they leave
    // the list as it was.
    running.pop();
  }
}
