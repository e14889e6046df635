import { util } from "../../../core/util";
import { firstInput } from "../../../ui/first-input";

/** A longer press wants to know what the button does; one that moves further is none. */
const SHORT = 500;
const STILL = 12;
/** The browser's own click comes within this time after a tap, or not at all. */
const CLICK = 450;

let tapped = 0;

/** Acts as soon as the finger lifts: after a small slip browsers send no click. */
export function tapButton(button: HTMLElement, action: (event: UIEvent) => void): void {
  let press: { id: number; x: number; y: number; time: number } | null = null;
  const isOff = () => (button as HTMLButtonElement).disabled;
  button.addEventListener("pointerdown", (event) => {
    if (event.pointerType === "mouse") return;
    press = { id: event.pointerId, x: event.clientX, y: event.clientY, time: Date.now() };
    // Else a mouse press follows the tap, and reaches what lies below when the button has gone.
    event.preventDefault();
  });
  button.addEventListener("pointerup", (event) => {
    if (event.pointerId !== press?.id) return;
    const { x, y, time } = press;
    press = null;
    const moved = Math.hypot(event.clientX - x, event.clientY - y);
    if (isOff() || Date.now() - time > SHORT || moved > STILL) return;
    tapped = Date.now();
    event.preventDefault();
    // As after any click: what was being typed elsewhere counts before the button acts.
    button.focus({ preventScroll: true });
    action(event);
  });
  button.addEventListener("pointercancel", () => {
    press = null;
  });
  button.addEventListener("click", (event) => {
    event.preventDefault();
    if (!isOff()) action(event);
  });
}

// The click after a tap would press again, or hit the menu that the tap has opened under the finger.
firstInput.add({
  id: "touch-tap",
  order: -110,
  events: ["click"],
  see(event) {
    // What the button does may click itself, for example to choose a file.
    if (!event.isTrusted || Date.now() - tapped >= CLICK) return;
    tapped = 0;
    event.preventDefault();
    event.stopPropagation();
  },
});

/** A button of the touch interface. */
export function touchButton(
  className: string,
  title: string,
  action: (event: UIEvent) => void,
  ...content: (Node | string | null)[]
): HTMLButtonElement {
  const props = { class: className, type: "button", title, "aria-label": title };
  const button = util.h("button", props, content);
  tapButton(button, action);
  return button;
}
