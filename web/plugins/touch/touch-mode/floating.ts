/** Which panels of this mode lie over the picture. */
import { overlap } from "../../../core/box";
import { type Floating, Viewer } from "../../../panels/viewer/api";

/** Pixels between a panel and the picture that is fitted beside it. */
const GAP = 8;

/** A panel that the user has placed may cover the picture. */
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
      x0: panel.left - stage.left - GAP,
      y0: panel.top - stage.top - GAP,
      x1: panel.right - stage.left + GAP,
      y1: panel.bottom - stage.top + GAP,
    };
    return overlap(whole, box) ? [{ edge, box }] : [];
  });
}

/** A panel has come, gone or changed its size. */
export function fitAgain(): void {
  if (Viewer.fitMode) Viewer.fit();
}
