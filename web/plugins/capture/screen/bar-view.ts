/*
 * Builds the recording bar's elements and lets the user drag the bar. The view keeps no recording
 * state: `show` writes a given state into the elements, while clicks go the other way, through
 * `Recorder._onBarAction`. Dragging is separate from both and changes only the bar's inline style.
 */
import type { RecBarAction, RecBarState } from "../../../../main/bridge-types";
import { util } from "../../../core/util";
import { Recorder } from "../screen-api";
import "./bar.css";

/** The elements of the recording bar. The bar may stand in the page or in a window of its own. */
export class BarView {
  readonly #dot = util.h("span", { class: "svl-rec-dot" });
  readonly #label = util.h("span", { class: "svl-rec-label" }, "Đang quay");
  readonly #time = util.h("span", { class: "svl-rec-time" }, "00:00");
  readonly #pause = button("Tạm dừng", "pause");
  readonly #resume = button("Tiếp tục", "resume", true);
  readonly el = util.h(
    "div",
    { id: "svl-rec-bar", class: "svl-rec-bar" },
    util.h("span", { class: "svl-rec-grip", title: "Kéo thanh điều khiển" }),
    this.#dot,
    this.#label,
    this.#time,
    this.#pause,
    this.#resume,
    button("Chụp", "shot"),
    button("Dừng", "stop"),
  );

  constructor(parent: HTMLElement) {
    this.#resume.hidden = true;
    parent.append(this.el);
    followDrag(this.el);
  }

  show({ time, paused, label }: RecBarState): void {
    this.#time.textContent = time;
    this.#label.textContent = label;
    this.#label.title = label;
    this.#dot.classList.toggle("off", paused);
    this.#pause.hidden = paused;
    this.#resume.hidden = !paused;
  }

  remove(): void {
    this.el.remove();
  }
}

function button(label: string, action: RecBarAction["action"], primary = false): HTMLButtonElement {
  const onclick = () => Recorder._onBarAction(action);
  return util.h("button", { class: `btn${primary ? " primary" : ""}`, type: "button", onclick }, label);
}

/** Lets the user drag the recording bar inside the window. */
export function followDrag(el: HTMLElement): void {
  let grip: { x: number; y: number } | null = null;
  el.addEventListener("pointerdown", (event) => {
    // A press on a button must not start a drag, since capturing the pointer would take the click
    // away from the button.
    if (event.button !== 0 || (event.target as Element).closest("button")) return;
    const { x, y } = el.getBoundingClientRect();
    // Where the pointer holds the bar, measured from its top left corner. Without this offset, the
    // corner would jump to the pointer.
    grip = { x: event.clientX - x, y: event.clientY - y };
    el.setPointerCapture(event.pointerId);
  });
  el.addEventListener("pointermove", (event) => {
    if (!grip) return;
    // The bar may stand in a picture-in-picture window, so the size comes from the window that
    // holds it.
    const { innerWidth = 0, innerHeight = 0 } = el.ownerDocument.defaultView ?? {};
    // With room 800 and size 300, 620 becomes 500 and -15 becomes 0. A bar larger than the window
    // also lands at 0.
    const place = (at: number, size: number, room: number) => Math.max(0, Math.min(at, room - size));
    Object.assign(el.style, {
      left: `${place(event.clientX - grip.x, el.offsetWidth, innerWidth)}px`,
      top: `${place(event.clientY - grip.y, el.offsetHeight, innerHeight)}px`,
      right: "auto",
      bottom: "auto",
      transform: "none",
    });
  });
  // A cancelled pointer sends no "pointerup", so both events must end the drag.
  for (const type of ["pointerup", "pointercancel"]) el.addEventListener(type, () => (grip = null));
}
