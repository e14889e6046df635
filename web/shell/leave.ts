import type { LeaveReason } from "../../main/bridge-types";
import { App } from "../core/app";
import { OrderedList } from "../core/ordered";

/** What has to happen before the page goes away, in this order; no other code listens for it. */
export interface LeaveStep {
  id: string;
  order: number;
  /** Answering true ends the matter: later steps do not run. */
  run(event: BeforeUnloadEvent): boolean | void;
  /** What the desktop window asks while something other than the project would suffer; browsers ask in their own words. */
  reason?(): LeaveReason | undefined;
}

export const leaveSteps = new OrderedList<LeaveStep>("Rời trang");

leaveSteps.add({
  id: "question",
  order: 100,
  run(event) {
    if (!App.state.dirty) return;
    event.preventDefault();
    event.returnValue = "";
  },
});

const takeSteps = (event: BeforeUnloadEvent) => leaveSteps.first((step) => step.run(event));

/** Whether a step would keep the user from leaving now. */
export function holdsBack(): boolean {
  const event = new Event("beforeunload", { cancelable: true }) as BeforeUnloadEvent;
  takeSteps(event);
  return event.defaultPrevented;
}

/** The first reason that has nothing to do with the project's changes. */
export function leaveReason(): LeaveReason | undefined {
  for (const step of leaveSteps) {
    const reason = step.reason?.();
    if (reason) return reason;
  }
  return undefined;
}

export function followLeaving(): void {
  window.addEventListener("beforeunload", takeSteps);
}
