import { breakOf, holdDrag } from "./drag";

/**
 * Ends the user's drag of a slider. The browser itself handles sliders, so the slider is disabled for a moment, which
 * makes it release the mouse. For touch, the finger's further movements must also be kept from the slider.
 */
export function stopSlider(input: HTMLInputElement): void {
  if (input.disabled) return;
  input.disabled = true;
  input.disabled = false;
  const listening = new AbortController();
  const { signal } = listening;
  input.addEventListener("touchmove", (event) => event.preventDefault(), { signal, passive: false });
  for (const type of ["touchend", "touchcancel", "pointerdown"] as const)
    input.addEventListener(type, () => listening.abort(), { signal });
}

/**
 * Makes each press on a slider a drag until its release, so that all its changes are one undo step. The browser itself
 * moves the slider.
 *
 * `begin` is called at the press and returns a function that restores the old value. This function is called after
 * Escape. It is also called if the finger scrolls the panel instead of moving the slider, because the slider has jumped
 * to the finger at the first touch.
 */
export function followSlider(slider: HTMLInputElement, begin: () => () => void): void {
  slider.addEventListener("pointerdown", (press) => {
    const listening = new AbortController();
    const restore = begin();
    const release = holdDrag(press, (why) => {
      listening.abort();
      if (why !== "cancel") return;
      restore();
      stopSlider(slider);
    });
    if (!release) return;
    const end = (event: PointerEvent) => {
      if (event.pointerId !== press.pointerId) return;
      listening.abort();
      const how = event.type === "pointercancel" ? breakOf(press, event) : "release";
      release(how);
      if (how === "cancel") restore();
    };
    for (const type of ["pointerup", "pointercancel"] as const)
      window.addEventListener(type, end, { capture: true, signal: listening.signal });
  });
}
