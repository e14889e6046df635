import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { Engine } from "../../../engine/playback/api";
import { Renderer } from "../../../engine/renderer/api";
import { History, type HistoryTx } from "../../../model/history/api";
import { type DragEnding, followPointer } from "../../../ui/drag";
import type { TimelineView } from "../api";
import { type DropPlace, guidesOf } from "./guides";

/** What one step shows. */
export interface StepGuides {
  /** The time on which an edge has landed. */
  guide: number | null;
  drop?: DropPlace | null;
}

/** A drag that changes the document while it runs and ends as one undo step. */
export interface DragPlan {
  label: string;
  /** Where the drag took hold: nothing happens once it is gone. */
  layer: Layer;
  /** Applies the pointer's position, computed from the state at the press. */
  step(event: PointerEvent): StepGuides;
  /** The time that the drag has set, to stand beside the pointer. */
  note(): string;
  /** Back to the state at the press. */
  revert(): void;
  /** Last changes before the step is recorded. */
  drop?(): void;
  /** Called at the end in any case. */
  done?(): void;
}

export interface DragOptions {
  begins(dx: number, dy: number): boolean;
  /** Makes the plan when the drag begins: a click costs nothing and records nothing. */
  plan(): DragPlan;
  /** The pointer was let go without having moved. */
  click?(): void;
}

function changed(): void {
  History.announce({ source: "timeline" });
  Engine.syncMedia(App.state.playing);
  Renderer.request();
}

/** Runs a drag on clips or keyframes. */
export function dragEdit(tl: TimelineView, press: PointerEvent, options: DragOptions): void {
  press.preventDefault();
  const guides = guidesOf(tl);
  let plan: DragPlan | null = null;
  let edit: HistoryTx | undefined;

  const close = (how: DragEnding) => {
    try {
      if (how === "cancel") plan?.revert();
      else if (plan && App.project.layers.includes(plan.layer)) plan.drop?.();
    } finally {
      plan?.done?.();
      if (how === "cancel") edit?.cancel();
      else edit?.commit();
    }
  };
  followPointer(tl.scroll, press, {
    begins: options.begins,
    move(event) {
      plan ??= options.plan();
      edit ??= History.begin(plan.label);
      if (!App.project.layers.includes(plan.layer)) return;
      const { guide, drop } = plan.step(event);
      guides.snap(guide);
      guides.drop(drop ?? null);
      guides.say(plan.note(), event);
      changed();
    },
    end(how, moved) {
      guides.hide();
      close(how);
      if (how === "cancel" && moved) changed();
      if (how === "release" && !moved) options.click?.();
      tl.api.schedule();
    },
  });
}
