import type { LeaveReason } from "../../main/bridge-types";
import { App } from "../core/app";
import { OrderedList } from "../core/ordered";
import { UI } from "../ui/api";
import { runningJob } from "../ui/job";

/**
 * A task that runs before the page is closed. Tasks run by ascending `order`. Other code must not listen for the
 * event `beforeunload` itself.
 */
export interface LeaveStep {
  id: string;
  order: number;
  /** Runs the task before the page is closed. If it returns true, the tasks with a higher `order` are skipped. */
  run(event: BeforeUnloadEvent): boolean | void;
  /**
   * Returns a reason not to close the window now, such as a running export. The desktop window then asks the user
   * before it closes. Unsaved changes of the project are no such reason: they are handled separately.
   */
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

// Asks the user before the page is closed during a job such as an import. Imported files become part of the project
// only at the end, so the project doesn't count as changed yet.
leaveSteps.add({
  id: "job",
  order: -5,
  run(event) {
    if (runningJob()) event.preventDefault();
  },
  reason() {
    const title = runningJob();
    return title
      ? { message: `Chưa xong việc "${title}". Vẫn thoát?`, detail: "Phần đang làm dở sẽ bị bỏ." }
      : undefined;
  },
});

/**
 * Call this before another project replaces the open one. If a job such as an import is running for the open project,
 * asks the user whether to give it up. Returns true if the project may be replaced. `yes`: label of the button that
 * agrees.
 */
export async function mayGiveUpJob(yes: string): Promise<boolean> {
  const title = runningJob();
  if (!title) return true;
  const question = `Chưa xong việc "${title}", phần đang làm dở sẽ bị bỏ. Vẫn rời dự án này?`;
  if (!(await UI.confirm(question, yes))) return false;
  // An import or another job marks the project as changed only at its end. What it has already done, such as the files
  // that were imported, must still be saved.
  App.markDirty(true);
  return true;
}

const runLeaveSteps = (event: BeforeUnloadEvent) => leaveSteps.first((step) => step.run(event));

/** Whether the browser would ask the user for confirmation if the page were closed now. */
export function holdsBack(): boolean {
  const event = new Event("beforeunload", { cancelable: true }) as BeforeUnloadEvent;
  runLeaveSteps(event);
  return event.defaultPrevented;
}

/** Returns the first reason why the window shouldn't be closed now, apart from an unsaved project. */
export function leaveReason(): LeaveReason | undefined {
  for (const step of leaveSteps) {
    const reason = step.reason?.();
    if (reason) return reason;
  }
  return undefined;
}

export function followLeaving(): void {
  window.addEventListener("beforeunload", runLeaveSteps);
}
