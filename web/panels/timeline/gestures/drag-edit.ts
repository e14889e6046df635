import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { Engine } from "../../../engine/playback/api";
import { Renderer } from "../../../engine/renderer/api";
import { History, type HistoryTx } from "../../../model/history/api";
import { type DragEnding, followPointer } from "../../../ui/drag";
import type { TimelineView } from "../api";
import { type DropPlace, guidesOf } from "./guides";

/** What the timeline marks after one step of a drag. */
export interface StepGuides {
  /** The time to which a clip edge has snapped; null if none has. */
  guide: number | null;
  drop?: DropPlace | null;
}

/** A drag that changes the document while the pointer moves. The whole drag becomes one undo step. */
export interface DragPlan {
  label: string;
  /** The layer that the user has grabbed. The drag does nothing once this layer is deleted. */
  layer: Layer;
  /**
   * Changes the document for this position of the pointer. Each step is computed from the state at the press, so that
   * rounding errors don't add up.
   */
  step(event: PointerEvent): StepGuides;
  /** Returns the text to show beside the pointer, usually the new time. */
  note(): string;
  /** Cancels the drag: restores the state that the document had at the press. */
  revert(): void;
  /** Called when the user releases the pointer. Can make final changes before the undo step is recorded. */
  drop?(): void;
  /** Called when the drag ends, whether it was completed or cancelled. */
  done?(): void;
}

export interface DragOptions {
  begins(dx: number, dy: number): boolean;
  /**
   * Returns the functions that carry out the drag. Called when the pointer has moved far enough, never for a simple
   * click.
   */
  plan(): DragPlan;
  /** Called if the pointer was released without moving. */
  click?(): void;
}

function changed(): void {
  History.announce({ source: "timeline" });
  Engine.syncMedia(App.state.playing);
  Renderer.request();
}

/** Runs a drag of clips or keyframes. */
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
