import { App } from "../../../core/app";
import { Viewer } from "../../../panels/viewer/api";

/** The state of the keyboard's modifier keys. It determines the look of the pointer before a press. */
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
      // Releasing Alt would move the focus to the browser's menu.
      if (type === "keyup" && event.key === "Alt" && painting() && !typing(event.target))
        event.preventDefault();
    },
    true,
  );
}
window.addEventListener("blur", () => set(false, false));
