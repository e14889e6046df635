/** Panels that float over the editor; the user drags them by their grip. */
import { util } from "../../../../core/util";
import { followPointer } from "../../../../ui/drag";
import type { TouchPlace, TouchSettings } from "../../../../ui/touch";
import { Touch } from "../../touch-mode-api";

type PlaceKey = "barPos" | "modsPos";

/** Puts the panel's top-left corner there, as far as the window allows. */
function place(panel: HTMLElement, x: number, y: number): void {
  const { width, height } = panel.getBoundingClientRect();
  panel.classList.add("placed");
  panel.style.left = `${util.clamp(x, 0, Math.max(0, window.innerWidth - width))}px`;
  panel.style.top = `${util.clamp(y, 0, Math.max(0, window.innerHeight - height))}px`;
}

/** Null also for what is no place. */
export function placeOf(key: PlaceKey, settings: TouchSettings = Touch.st): TouchPlace | null {
  const { x, y } = settings[key] ?? {};
  return Number.isFinite(x) && Number.isFinite(y) ? { x: x!, y: y! } : null;
}

/** Puts the panel where the user has left it, also in a window of another size. */
export function placeAgain(panel: HTMLElement, key: PlaceKey): void {
  const at = placeOf(key);
  if (at) place(panel, at.x * window.innerWidth, at.y * window.innerHeight);
}

export function grip(panel: HTMLElement, key: PlaceKey, title: string, dropped?: () => void): HTMLElement {
  const handle = util.h("div", { class: "svl-grip", title }, "⠿");
  handle.addEventListener("pointerdown", (press) => {
    press.preventDefault();
    press.stopPropagation();
    const { left, top } = panel.getBoundingClientRect();
    followPointer(handle, press, {
      move: ({ clientX, clientY }) =>
        place(panel, left + clientX - press.clientX, top + clientY - press.clientY),
      end(how, moved) {
        if (!moved) return;
        if (how === "cancel") {
          place(panel, left, top);
          return;
        }
        const now = panel.getBoundingClientRect();
        Touch.st[key] = { x: now.left / window.innerWidth, y: now.top / window.innerHeight };
        Touch.save();
        dropped?.();
      },
    });
  });
  return handle;
}
