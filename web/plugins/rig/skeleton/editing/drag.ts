import type { PressOwner, ToolEvent } from "../../../../core/defs";
import type { Pair } from "../../../../core/geometry";
import type { Layer } from "../../../../core/records";
import { History } from "../../../../model/history/api";
import { Viewer } from "../../../../panels/viewer/api";
import { changedOnCanvas, endStep } from "../../../../tools/edited-layers";
import { Skeleton } from "../../skeleton-api";

export type DragMode = "draw" | "box" | "rot" | "move" | "joint";

/** A bone that is being drawn. Positions are in the composition. */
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

/** What the user is dragging on a skeleton now, such as a bone or a joint. Null if the user isn't dragging. */
export const currentDrag: { now: BoneDrag | null } = { now: null };

export interface DragWork {
  /** Changes the skeleton according to the pointer's position. */
  move(event: ToolEvent): void;
  /** Called at the end of the drag, inside its undo step. Not called if the drag is cancelled. */
  finish?(): void;
}

/** Handles a drag from press to release as one undo step. Nothing is recorded if nothing has changed. */
export function editDrag(skeleton: Layer, mode: DragMode, label: string, begin: () => DragWork): PressOwner {
  const tx = History.begin(label);
  const work = begin();
  currentDrag.now = { mode, s: skeleton };
  const stop = (why?: "cancel" | "interrupt") => {
    currentDrag.now = null;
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
