import type { Point } from "../../../core/geometry";
import { util } from "../../../core/util";
import { Viewer } from "../../../panels/viewer/api";

const STAYS = 650;
const FADES = 350;

/** Shows at the pointer which colour was taken; `at` is a point of the stage. */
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
  setTimeout(() => mark.classList.add("out"), STAYS);
  setTimeout(() => mark.remove(), STAYS + FADES);
}
