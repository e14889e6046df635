import { App } from "../../../core/app";
import { Viewer } from "../../../panels/viewer/api";

/**
 * Whether Alt and Ctrl are held on the keyboard. The cursor depends on these keys even before the user presses the
 * pointer.
 */
export const keys = { alt: false, ctrl: false };

const painting = () => App.state.tool === "brush" || App.state.tool === "eraser";
const typing = (target: EventTarget | null) =>
  target instanceof HTMLElement && (target.isContentEditable || /^(INPUT|TEXTAREA)$/.test(target.tagName));

function set(alt: boolean, ctrl: boolean): void {
  if (alt === keys.alt && ctrl === keys.ctrl) return;
  Object.assign(keys, { alt, ctrl });
  if (painting()) Viewer.drawOverlay();
}

for (const type of ["keydown", "keyup"] as const) {
  window.addEventListener(
    type,
    (event) => {
      set(event.altKey, event.ctrlKey || event.metaKey);
      // Prevents the browser from moving the focus to its menu when Alt is released.
      if (type === "keyup" && event.key === "Alt" && painting() && !typing(event.target))
        event.preventDefault();
    },
    true,
  );
}
window.addEventListener("blur", () => set(false, false));
