/**
 * Turns off the browser's own gestures for the whole page. Such gestures magnify the interface until menus are outside
 * the screen, or lead to another page. Zooming the page by keys and by the browser's menu still works. Gestures of
 * touch screens and sideways swipes are turned off in `style/controls.css`.
 */

/**
 * Prevents the browser from magnifying the page when the user pinches on a touchpad, or turns the wheel while holding
 * Ctrl.
 *
 * The listener isn't passive, so the first scroll of a panel waits while the page is busy. There is no other way to
 * stop a pinch: `touch-action` and the settings of the viewport don't apply to touchpads, no key press announces a
 * pinch, and a listener that is added after its first event comes too late.
 */
const preventZoom = (event: WheelEvent) => {
  if (event.ctrlKey) event.preventDefault();
};

/** The buttons "back" and "forward" at the side of a mouse. */
const SIDE_BUTTONS = [3, 4];
const ignoreSideButtons = (event: MouseEvent) => {
  if (SIDE_BUTTONS.includes(event.button)) event.preventDefault();
};

/**
 * Turns off the browser's gestures in a window: the editor's window, or that of a page which the editor shows in a
 * frame.
 */
export function stopPageGestures(page: Window): void {
  page.addEventListener("wheel", preventZoom, { capture: true, passive: false });
  for (const type of ["mousedown", "mouseup", "auxclick"] as const)
    page.addEventListener(type, ignoreSideButtons, { capture: true });
}

if (typeof window !== "undefined") stopPageGestures(window);
