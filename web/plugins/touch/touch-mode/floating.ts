/** Tells the viewer which panels of the touch mode cover its edges. */
import { overlap } from "../../../core/box";
import { type Floating, Viewer } from "../../../panels/viewer/api";

/** Minimum distance in pixels between a floating panel and the picture. */
const GAP_PX = 8;

/**
 * The panels of touch mode that float above the viewer, each with the viewer's edge at which it stands. Panels that
 * the user has moved are left out and may cover the picture.
 */
const PANELS = [
  [".svl-touchbar:not(.placed)", "top"],
  [".svl-mods:not(.placed)", "left"],
  [".svl-rail", "right"],
] as const;

export function floating(): Floating[] {
  const stage = Viewer.stage!.getBoundingClientRect();
  const whole = { x0: 0, y0: 0, x1: stage.width, y1: stage.height };
  return PANELS.flatMap(([selector, edge]) => {
    const panel = document.querySelector(selector)?.getBoundingClientRect();
    if (!panel?.width) return [];
    const box = {
      x0: panel.left - stage.left - GAP_PX,
      y0: panel.top - stage.top - GAP_PX,
      x1: panel.right - stage.left + GAP_PX,
      y1: panel.bottom - stage.top + GAP_PX,
    };
    return overlap(whole, box) ? [{ edge, box }] : [];
  });
}

/**
 * Fits the picture into the viewer again if it was fitted before. Call this when a panel above the viewer appears,
 * disappears or changes its size.
 */
export function fitAgain(): void {
  if (Viewer.fitMode) Viewer.fit();
}
