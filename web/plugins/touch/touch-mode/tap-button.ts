import { util } from "../../../core/util";
import { firstInput } from "../../../ui/first-input";

/** Maximum duration of a tap in milliseconds, and maximum movement in pixels. A longer press shows the tooltip. */
const MAX_TAP_MS = 500;
const MAX_TAP_MOVE_PX = 12;
/** Maximum milliseconds between a tap and the browser's click event for this tap. */
const CLICK_DELAY_MS = 450;

let lastTapTime = Number.NEGATIVE_INFINITY;

/**
 * Makes a button act as soon as the finger is lifted. The browser's click event isn't used, because it is missing if
 * the finger has moved slightly.
 */
export function tapButton(button: HTMLElement, action: (event: UIEvent) => void): void {
  let press: { id: number; x: number; y: number; time: number } | null = null;
  const isOff = () => (button as HTMLButtonElement).disabled;
  button.addEventListener("pointerdown", (event) => {
    if (event.pointerType === "mouse") return;
    press = { id: event.pointerId, x: event.clientX, y: event.clientY, time: util.inputTime() };
    // Without `preventDefault`, the browser sends mouse events after the tap. If the button has disappeared
    // meanwhile, these events would hit the element below.
    event.preventDefault();
  });
  button.addEventListener("pointerup", (event) => {
    if (event.pointerId !== press?.id) return;
    const { x, y, time } = press;
    press = null;
    const moved = Math.hypot(event.clientX - x, event.clientY - y);
    if (isOff() || util.inputTime() - time > MAX_TAP_MS || moved > MAX_TAP_MOVE_PX) return;
    lastTapTime = util.inputTime();
    event.preventDefault();
    // Move the focus to the button, as a normal click does, so that text typed elsewhere is applied first.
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

// Ignores the browser's click after a tap. It would press the button again, or hit a menu that the tap has opened.
firstInput.add({
  id: "touch-tap",
  order: -110,
  events: ["click"],
  see(event) {
    // Ignore only the click that the browser sends shortly after a tap. Clicks made by scripts have another purpose,
    // for example to open a file dialog.
    if (!event.isTrusted || util.inputTime() - lastTapTime >= CLICK_DELAY_MS) return;
    lastTapTime = Number.NEGATIVE_INFINITY;
    event.preventDefault();
    event.stopPropagation();
  },
});

/** Creates a button that reacts to taps in touch mode. */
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
