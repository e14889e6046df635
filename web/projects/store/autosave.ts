import { App } from "../../core/app";
import { util } from "../../core/util";
import { exportSteps } from "../../shell/export/api";
import { leaveSteps } from "../../shell/leave";
import { Projects } from "./api";
import { pendingFiles } from "./copying";
import { resume } from "./keys";
import { canSave } from "./save";
import { isEmpty, isWritten, session } from "./session";
import { convertChangedLayers } from "./text/ahead";
import { isPictureWhole, untilPictureLoaded } from "./thumb";

/**
 * Fraction of the time that automatic saves may take. Changes are stored soon after they are made, since the computer
 * may shut down at any moment, but saving must not make the editor slow.
 */
const MAX_SAVING_SHARE = 0.03;
const MIN_DELAY_MS = 50;
/** Longest delay between a change and its save, however long saving takes. */
const MAX_DELAY_MS = 4000;
/**
 * A change that has waited this long is stored when the next stroke ends, because the user may start another stroke
 * right away.
 */
const MAX_WAIT_BETWEEN_STROKES_MS = 1000;
/** Delay before the extra save that adds the thumbnail for the list of projects. */
const THUMBNAIL_DELAY_MS = 1500;
/** Delay before another attempt after a failed save, for example because the disk was full. */
const RETRY_MS = 20_000;

let timer: ReturnType<typeof setTimeout> | undefined;
let waitingSince: number | null = null;
/** Whether the changes that wait for a save have already been converted to text (by `convertChangedLayers`). */
let isConverted = false;

const waitedMs = () => (waitingSince === null ? 0 : Date.now() - waitingSince);

function schedule(wait: number): void {
  if (!Projects.enabled() || session.exchanging) return;
  clearTimeout(timer);
  waitingSince ??= Date.now();
  timer = setTimeout(run, wait);
}

/** Schedules a save. Further changes don't delay a save that is already waiting. */
function scheduleChange(): void {
  const wait = util.clamp(session.cost / MAX_SAVING_SHARE, MIN_DELAY_MS, MAX_DELAY_MS);
  schedule(waitedMs() > MAX_WAIT_BETWEEN_STROKES_MS ? 0 : Math.max(0, wait - waitedMs()));
}

async function run(): Promise<void> {
  if (App.ProjectFile.turn() !== "yes") {
    schedule(MIN_DELAY_MS);
    return;
  }
  if (!isConverted) {
    isConverted = true;
    await convertChangedLayers().catch((error) => console.warn("[Thư viện dự án]", error));
    // Another event, such as leaving the window, may have saved the changes while the layers were converted.
    // `waitingSince` is then null.
    if (waitingSince === null) return;
    // The next run of this function saves, even if there are new changes. Converting their layers first could delay
    // the save forever if the user never pauses.
    schedule(0);
  } else void saveNow();
}

async function saveNow(): Promise<void> {
  clearTimeout(timer);
  waitingSince = null;
  isConverted = false;
  await Projects.saveDocument();
  if (waitingSince !== null) return;
  if (session.failing) schedule(RETRY_MS);
  else scheduleThumbnail(THUMBNAIL_DELAY_MS);
}

/**
 * Schedules another save, which adds the thumbnail for the list of projects. Does nothing if the stored thumbnail is
 * up to date, or if newer changes are already scheduled to be saved.
 */
function scheduleThumbnail(delay: number): void {
  if (!session.pictureLate || waitingSince !== null) return;
  clearTimeout(timer);
  timer = setTimeout(saveThumbnail, delay, delay);
}

async function saveThumbnail(delay: number): Promise<void> {
  await untilPictureLoaded();
  // Stop if newer changes are scheduled to be saved, because the thumbnail is made after their save. Also stop if
  // another project was opened; `pictureLate` is then false.
  if (waitingSince !== null || !session.pictureLate) return;
  // The user is playing, drawing or saving to a file: try again later.
  if (App.ProjectFile.turn() !== "yes") {
    scheduleThumbnail(delay);
    return;
  }
  if (isPictureWhole()) await Projects.saveDocument(true);
  // If the viewer's picture wasn't complete, for example because a large film is still loading, try again later. The
  // delay doubles each time, because some pictures never finish loading.
  scheduleThumbnail(delay * 2);
}

App.on("dirty:changed", ({ dirty }) => {
  if (dirty) scheduleChange();
});
App.on("project:loaded", () => schedule(THUMBNAIL_DELAY_MS));
// Users often close the program right after saving to a file. The library should then contain the same changes as the
// file.
App.on("project:saved", () => schedule(MIN_DELAY_MS));

// The library stores nothing during an export, which may take hours. So the project is stored before the export
// starts.
exportSteps.add({ id: "project-library", order: 50, run: () => void Projects.saveDocument() });

document.addEventListener("visibilitychange", () => {
  // Save at once when the page is hidden, because the browser may close hidden pages. If saving isn't possible now,
  // for example during an export, the scheduled save follows later.
  if (document.hidden && canSave()) void saveNow();
});

// Save at once when the user leaves the window: the user may be about to log out, which leaves no time for saving
// later.
window.addEventListener("blur", () => {
  if (waitingSince !== null && App.ProjectFile.turn() === "yes") void saveNow();
});

window.addEventListener("pagehide", () => {
  resume.keep(Projects.current);
  void Projects.save();
});

leaveSteps.add({
  id: "project-library",
  order: 10,
  run(event) {
    if (!Projects.enabled()) return false;
    const isCopying = pendingFiles().length > 0;
    if (isWritten() && !isCopying) return true;
    const willSucceed = canSave() && !session.failing && (Projects.current !== null || !isEmpty());
    void Projects.save();
    // In a browser, `preventDefault` makes the browser ask whether to leave the page, so it is only called if changes
    // would be lost. The desktop window shows no question: it waits until the save is complete, and closes then.
    const keepsPageOpen = App.state.dirty || isCopying || App.env.kind === "desktop";
    if (!willSucceed || !keepsPageOpen) return false;
    // Keeps the page open until the save is complete. Returning true skips the recovery copy.
    event.preventDefault();
    event.returnValue = "";
    return true;
  },
});
