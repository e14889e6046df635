import { App } from "../../../core/app";
import { scheduleTimelines } from "../../../panels/timeline/api";
import { allErrors } from "./errors";

/** The errors of expressions that the timeline shows now. */
let shownErrors: ReadonlyMap<string, string> = new Map();
let isUpdateScheduled = false;

/**
 * Updates the error marks of the timeline, but only if the final set of errors has changed. Drawing a frame can
 * report an error and clear it again. If each change redrew the timeline, this would never end, because the timeline
 * evaluates expressions too.
 */
function showMarks(): void {
  isUpdateScheduled = false;
  const errors = allErrors();
  if (shownErrors.size === errors.size && [...errors].every(([key, msg]) => shownErrors.get(key) === msg))
    return;
  shownErrors = new Map(errors);
  if (App.Timeline) scheduleTimelines();
}

App.on("expr:error", () => {
  if (!isUpdateScheduled) queueMicrotask(showMarks);
  isUpdateScheduled = true;
});

// Undo and opening another project redraw the timeline without the marks for failed expressions. Drawing the next
// frame evaluates all expressions again, and the timeline then shows their errors again.
App.on("project:changed", ({ reset, restored }) => {
  if (reset || restored) shownErrors = new Map();
});
