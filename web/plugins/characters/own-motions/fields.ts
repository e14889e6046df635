import { App } from "../../../core/app";
import { util } from "../../../core/util";
import { numberBox, numberIn } from "../../../ui/fields/number-box";
import { followSlider } from "../../../ui/slider";

const { h } = util;

/** Events that controls on a card must not pass on. Otherwise the card or a keyboard shortcut would react as well. */
const STOPPED_EVENTS = ["click", "dblclick", "pointerdown", "keydown", "dragstart"];

export function keepInside<T extends HTMLElement>(element: T): T {
  for (const event of STOPPED_EVENTS) element.addEventListener(event, (one) => one.stopPropagation());
  return element;
}

interface NumberOptions {
  min: number;
  max: number;
  step: number;
  title: string;
  get(): number;
  /**
   * Stores the number that the user has entered. Returns the stored number, which differs if the entered one was too
   * small or too large.
   */
  set(value: number): number;
}

function numberField({ get, set, ...limits }: NumberOptions): HTMLInputElement {
  const input = numberBox(get(), { class: "f-input cm-number", ...limits });
  input.addEventListener("change", () => {
    const value = numberIn(input);
    input.value = String(Number.isNaN(value) ? get() : set(value));
  });
  return keepInside(input);
}

export const loopsField = (choice: { loops: number }, title: string): HTMLInputElement =>
  numberField({
    min: 1,
    max: 50,
    step: 1,
    title,
    get: () => choice.loops,
    set: (value) => (choice.loops = Math.max(1, Math.round(value) || 1)),
  });

/** Creates the field for the speed. 1 is the original speed. */
export const speedField = (choice: { speed: number }, title: string): HTMLInputElement =>
  numberField({
    min: 0.1,
    max: 4,
    step: 0.1,
    title,
    get: () => choice.speed,
    set: (value) => (choice.speed = Math.max(0.1, value || 1)),
  });

const PERCENT = { min: 0, max: 200, step: 5 };

/** Creates a slider and a number field for the strength, in percent, with which the next motion is applied. */
export function ampCtl(choice: { amp: number }, role: string): HTMLElement {
  const set = (value: number) => {
    choice.amp = util.clamp(Math.round(value) || 0, PERCENT.min, PERCENT.max);
    slider.value = box.value = String(choice.amp);
    return choice.amp;
  };
  const slider = h("input", {
    type: "range",
    ...PERCENT,
    value: choice.amp,
    title: "Cường độ: 0 % = đứng yên, 100 % = như mẫu, 200 % = gấp đôi biên độ (tốc độ giữ nguyên)",
    oninput: () => void set(Number(slider.value)),
  });
  followSlider(slider, () => {
    const { amp } = choice;
    return () => void set(amp);
  });
  const box = numberField({ ...PERCENT, title: "Cường độ chuyển động (%)", get: () => choice.amp, set });
  return keepInside(h("span", { class: "cm-amp", dataset: { role } }, "Cường độ", slider, box, "%"));
}

/** Creates a button. On touch screens, it acts when the finger is lifted. */
export function tapButton(
  props: Record<string, unknown>,
  content: string | Node,
  run: () => void,
): HTMLButtonElement {
  const button = h("button", { type: "button", ...props }, content);
  button.addEventListener("click", (event) => event.stopPropagation());
  if (App.Touch) App.Touch._tapBtn(button, run);
  else button.addEventListener("click", run);
  return button;
}
