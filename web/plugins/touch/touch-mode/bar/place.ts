/** Positions panels that float above the editor. The user can drag them by their handle. */
import { util } from "../../../../core/util";
import { followPointer } from "../../../../ui/drag";
import type { TouchPlace, TouchSettings } from "../../../../ui/touch";
import { Touch } from "../../touch-mode-api";

type PlaceKey = "barPos" | "modsPos";

/** Moves the panel's top left corner to a point, but keeps the panel inside the window. */
function movePanel(panel: HTMLElement, x: number, y: number): void {
  const { width, height } = panel.getBoundingClientRect();
  panel.classList.add("placed");
  panel.style.left = `${util.clamp(x, 0, Math.max(0, window.innerWidth - width))}px`;
  panel.style.top = `${util.clamp(y, 0, Math.max(0, window.innerHeight - height))}px`;
}

/** Returns the stored position of a floating panel, or null if there is none or it is invalid. */
export function placeOf(key: PlaceKey, settings: TouchSettings = Touch.st): TouchPlace | null {
  const { x, y } = settings[key] ?? {};
  return Number.isFinite(x) && Number.isFinite(y) ? { x: x!, y: y! } : null;
}

/**
 * Moves the floating panel to its stored position. Positions are fractions of the window's size, so they also fit
 * another window.
 */
export function placeAgain(panel: HTMLElement, key: PlaceKey): void {
  const at = placeOf(key);
  if (at) movePanel(panel, at.x * window.innerWidth, at.y * window.innerHeight);
}

export function grip(panel: HTMLElement, key: PlaceKey, title: string, dropped?: () => void): HTMLElement {
  const handle = util.h("div", { class: "svl-grip", title }, "⠿");
  handle.addEventListener("pointerdown", (press) => {
    press.preventDefault();
    press.stopPropagation();
    const { left, top } = panel.getBoundingClientRect();
    followPointer(handle, press, {
      move: ({ clientX, clientY }) =>
        movePanel(panel, left + clientX - press.clientX, top + clientY - press.clientY),
      end(how, moved) {
        if (!moved) return;
        if (how === "cancel") {
          movePanel(panel, left, top);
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
