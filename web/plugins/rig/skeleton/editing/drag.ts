import type { PressOwner, ToolEvent } from "../../../../core/defs";
import type { Pair } from "../../../../core/geometry";
import type { Layer } from "../../../../core/records";
import { History } from "../../../../model/history/api";
import { Viewer } from "../../../../panels/viewer/api";
import { changedOnCanvas, endStep } from "../../../../tools/edited-layers";
import { Skeleton } from "../../skeleton-api";

export type DragMode = "draw" | "box" | "rot" | "move" | "joint";

/** A bone being drawn, in the composition. */
export interface Draft {
  from: Pair;
  to: Pair | null;
  snapped: boolean;
}

export interface BoneDrag {
  mode: DragMode;
  s: Layer;
  draft?: Draft;
}

/** The one drag on a figure that is under way. */
export const drag: { now: BoneDrag | null } = { now: null };

export interface DragWork {
  /** What the pointer changes. */
  move(event: ToolEvent): void;
  /** Comes last, inside the same undo step, and not when the drag is taken back. */
  finish?(): void;
}

/** Owns a press until its release: one undo step, or none when nothing has changed. */
export function editDrag(s: Layer, mode: DragMode, label: string, begin: () => DragWork): PressOwner {
  const tx = History.begin(label);
  const work = begin();
  drag.now = { mode, s };
  const stop = (why?: "cancel" | "interrupt") => {
    drag.now = null;
    if (why !== "cancel") work.finish?.();
    endStep(tx, why);
    Skeleton.refreshHud();
    Viewer.drawOverlay();
  };
  return {
    move(event) {
      work.move(event);
      changedOnCanvas();
    },
    up: () => stop(),
    end: stop,
  };
}
