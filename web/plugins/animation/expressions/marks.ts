import { App } from "../../../core/app";
import { scheduleTimelines } from "../../../panels/timeline/api";
import { allErrors } from "./errors";

/** The errors that the timeline shows. */
let shown: ReadonlyMap<string, string> = new Map();
let due = false;

/**
 * Drawing one frame may raise an error and take it back. A timeline that is drawn anew for both would go on forever,
 * for it asks for values as well.
 */
function showMarks(): void {
  due = false;
  const errors = allErrors();
  if (shown.size === errors.size && [...errors].every(([key, msg]) => shown.get(key) === msg)) return;
  shown = new Map(errors);
  if (App.Timeline) scheduleTimelines();
}

App.on("expr:error", () => {
  if (!due) queueMicrotask(showMarks);
  due = true;
});

// The timeline draws itself anew then, without any error: they are found again with the next frame.
App.on("project:changed", ({ reset, restored }) => {
  if (reset || restored) shown = new Map();
});
