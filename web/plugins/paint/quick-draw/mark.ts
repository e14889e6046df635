import type { Point } from "../../../core/geometry";
import { util } from "../../../core/util";
import { Viewer } from "../../../panels/viewer/api";

const VISIBLE_MS = 650;
const FADE_MS = 350;

/** Shows the picked colour next to the pointer for a moment. `at` is a position in the viewer. */
export function confirmPick(at: Point, colour: string, old: string): void {
  const stage = Viewer.overlay?.getBoundingClientRect();
  const mark = util.h(
    "div",
    {
      class: "pick-mark",
      style: {
        left: `${(stage?.left ?? 0) + at.x}px`,
        top: `${(stage?.top ?? 0) + at.y}px`,
        "--picked": colour,
        "--before": old || "#000000",
      },
    },
    "✓",
  );
  document.body.append(mark);
  navigator.vibrate?.(15);
  setTimeout(() => mark.classList.add("out"), VISIBLE_MS);
  setTimeout(() => mark.remove(), VISIBLE_MS + FADE_MS);
}
