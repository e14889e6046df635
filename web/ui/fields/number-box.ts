import { typedNumber } from "../../core/typed-number";
import { util } from "../../core/util";

/** The limits are hints for the arrow keys: what was typed counts. */
interface Steps {
  min: number;
  max: number;
  step: number;
}

/**
 * A box for a number as people write it. The browser's own goes by the language of the browser: in one "1,5" is 15, in
 * the other "1.5" is.
 */
export function numberBox(
  value: number,
  { min, max, step, ...props }: Steps & Record<string, unknown>,
): HTMLInputElement {
  const box = util.h("input", { type: "text", inputmode: "decimal", value, ...props });
  box.addEventListener("keydown", ({ key }) => {
    const way = key === "ArrowUp" ? 1 : key === "ArrowDown" ? -1 : 0;
    const from = numberIn(box);
    if (!way || Number.isNaN(from)) return;
    box.value = String(Number(util.clamp(from + way * step, min, max).toFixed(3)));
    box.dispatchEvent(new Event("change", { bubbles: true }));
  });
  return box;
}

/** Not a number when the text is none. */
export const numberIn = (box: HTMLInputElement): number => typedNumber(box.value);
