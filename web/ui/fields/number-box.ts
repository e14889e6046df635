import { typedNumber } from "../../core/typed-number";
import { util } from "../../core/util";

/** Limits and step of a number box. `min` and `max` apply only to the arrow keys; a typed value is kept as typed. */
interface Steps {
  min: number;
  max: number;
  step: number;
}

/**
 * A text box for numbers that accepts both "1,5" and "1.5". The browser's own number field accepts only one
 * of the two, depending on the browser's language.
 */
export function numberBox(
  value: number,
  { min, max, step, ...props }: Steps & Record<string, unknown>,
): HTMLInputElement {
  const box = util.h("input", { type: "text", inputmode: "decimal", value, ...props });
  box.addEventListener("keydown", ({ key }) => {
    const direction = key === "ArrowUp" ? 1 : key === "ArrowDown" ? -1 : 0;
    const from = numberIn(box);
    if (!direction || Number.isNaN(from)) return;
    box.value = String(Number(util.clamp(from + direction * step, min, max).toFixed(3)));
    box.dispatchEvent(new Event("change", { bubbles: true }));
  });
  return box;
}

/** Returns the number typed in a text box, or `NaN` if the text is no number. */
export const numberIn = (box: HTMLInputElement): number => typedNumber(box.value);
