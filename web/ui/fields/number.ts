import { App } from "../../core/app";
import type { FieldInfo, SchemaItem } from "../../core/defs";
import { typedNumber } from "../../core/typed-number";
import { util } from "../../core/util";
import type { Field } from "../api";
import { followPointer } from "../drag";
import { onLeave, typeNow } from "../focus-now";
import { OWN_ESCAPE } from "../modal";

const HINT = "Kéo trái/phải để đổi, bấm để gõ số (Shift: nhanh, Ctrl: chậm)";
/** Keys that open the text box while the number field has the focus. */
const OPENS_TYPING = /^[\d.,-]$/;
/** Pixels that the pointer must move before a press becomes a drag. */
const MIN_DRAG_PX = 3;

function decimalsOf({ decimals, step = 1 }: SchemaItem): number {
  return decimals ?? (step < 0.1 ? 2 : step < 1 ? 1 : 0);
}

/** A number shown as text. Dragging changes the number; a click or Enter opens a box to type in. */
export function number(def: SchemaItem): Field {
  const { min = Number.NEGATIVE_INFINITY, max = Number.POSITIVE_INFINITY, step = 1, suffix = "" } = def;
  const digits = decimalsOf(def);
  const read = () => Number(def.get?.()) || 0;
  // Adding 0 turns a negative zero into a plain zero.
  const rounded = (v: number) => Number(v.toFixed(digits)) + 0;
  const apply = (v: number, info: FieldInfo) => def.set?.(rounded(util.clamp(v, min, max)), info);

  const display = util.h("span", { class: "scrub", tabindex: 0, role: "button", title: HINT });
  const el = util.h("span", { class: "f-number" }, display);
  const show = (v: number) => {
    const text = rounded(v).toFixed(digits) + suffix;
    // During playback this runs in every frame. Writing an unchanged text again would cost layout time.
    if (display.textContent !== text) display.textContent = text;
  };
  const refresh = () => show(read());

  const openTextBox = (byKey: boolean) => {
    const text = String(rounded(read()));
    typingBox(display, text, (typed, left) => {
      const v = typed === null ? Number.NaN : typedNumber(typed, digits === 0);
      if (Number.isFinite(v)) apply(v || (def.zero ?? 0), { typed: true });
      refresh();
      if (byKey && !left) display.focus();
    });
  };

  // After a drag the number field keeps the focus, but digit keys must run shortcuts instead of opening the text box.
  let dragged = false;
  display.addEventListener("blur", () => {
    dragged = false;
  });
  display.addEventListener("keydown", (event) => {
    const { key, ctrlKey, metaKey, altKey } = event;
    const startsTyping = !dragged && OPENS_TYPING.test(key) && !(ctrlKey || metaKey || altKey);
    if (key !== "Enter" && !startsTyping) return;
    // If the user has pressed a digit, the browser types it into the text box that opens now. So the browser's
    // default action is only prevented for Enter.
    if (!startsTyping) event.preventDefault();
    event.stopPropagation();
    openTextBox(true);
  });
  display.addEventListener("pointerdown", (event) => {
    if (event.button !== 0) return;
    dragged = true;
    const startValue = read();
    let changed = false;
    let changesSetting = false;
    followPointer(display, event, {
      begins: (dx) => Math.abs(dx) >= MIN_DRAG_PX,
      move(to) {
        const scale = to.shiftKey ? 10 : to.ctrlKey ? 0.1 : 1;
        const v = util.clamp(startValue + (to.clientX - event.clientX) * step * scale, min, max);
        apply(v, { scrub: true, first: !changed, v0: startValue });
        changed = true;
        changesSetting = !App.History?.open;
        show(v);
      },
      end(how, moved) {
        // The end of the drag has already restored the document. A setting that isn't part of the document gets its
        // exact old value back here.
        if (how === "cancel" && changesSetting) def.set?.(startValue, { scrub: true, v0: startValue });
        // The setter may have limited the value, so show what it has become.
        refresh();
        if (how === "release" && !moved) openTextBox(false);
      },
    });
  });

  refresh();
  return { el, refresh };
}

/**
 * Shows a text box in place of `display` while a number is typed. `done` receives the text, or null if typing
 * was cancelled. `left` tells whether the focus has already moved elsewhere.
 */
function typingBox(
  display: HTMLElement,
  text: string,
  done: (typed: string | null, left: boolean) => void,
): void {
  const input = util.h("input", {
    class: "f-input f-typing",
    value: text,
    inputmode: "decimal",
    [OWN_ESCAPE]: true,
  });
  let open = true;
  const finish = (typed: string | null, left = false) => {
    if (!open) return;
    open = false;
    input.replaceWith(display);
    done(typed, left);
  };
  input.addEventListener("keydown", (event) => {
    event.stopPropagation();
    if (event.isComposing) return;
    if (event.key === "Enter") finish(input.value);
    else if (event.key === "Escape") finish(null);
  });
  // If the text wasn't changed, report no value. The text is only a rounded number, which must not replace the exact
  // one. If several layers are selected, it would also overwrite their different values.
  let lastText = text;
  onLeave(input, (staysOpen) => {
    const typed = input.value === lastText ? null : input.value;
    lastText = input.value;
    if (staysOpen) done(typed, true);
    else finish(typed, true);
  });
  display.replaceWith(input);
  typeNow(input);
}
