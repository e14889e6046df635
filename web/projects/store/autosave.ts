import { App } from "../../core/app";
import { util } from "../../core/util";
import { exportSteps } from "../../shell/export/api";
import { leaveSteps } from "../../shell/leave";
import { Projects } from "./api";
import { pendingFiles } from "./copying";
import { resume } from "./keys";
import { canSave } from "./save";
import { isEmpty, isWritten, session } from "./session";
import { writeAhead } from "./text/ahead";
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
/** Whether the changes that wait for a save have already been converted to text (by `writeAhead`). */
let isAhead = false;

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
  if (!isAhead) {
    isAhead = true;
    await writeAhead().catch((error) => console.warn("[Thư viện dự án]", error));
    // While `writeAhead` ran, another event (leaving the window, an export) has already saved the changes.
    if (waitingSince === null) return;
    // `writeAhead` runs only once for each save: a user who never pauses would otherwise delay the save forever.
    schedule(0);
  } else void saveNow();
}

async function saveNow(): Promise<void> {
  clearTimeout(timer);
  waitingSince = null;
  isAhead = false;
  await Projects.saveDocument();
  if (waitingSince !== null) return;
  if (session.failing) schedule(RETRY_MS);
  else schedulePicture(THUMBNAIL_DELAY_MS);
}

/** Schedules the save that adds the card's thumbnail, unless the thumbnail is up to date or a change is waiting. */
function schedulePicture(delay: number): void {
  if (!session.pictureLate || waitingSince !== null) return;
  clearTimeout(timer);
  timer = setTimeout(addPicture, delay, delay);
}

async function addPicture(delay: number): Promise<void> {
  await untilPictureLoaded();
  // A newer change is waiting, whose save will also make the thumbnail, or another project has been opened meanwhile.
  if (waitingSince !== null || !session.pictureLate) return;
  if (App.ProjectFile.turn() !== "yes") {
    schedulePicture(delay);
    return;
  }
  if (isPictureWhole()) await Projects.saveDocument(true);
  // A large film may still be loading. The delay grows, because some pictures never finish loading.
  schedulePicture(delay * 2);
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
  // During an export or a save to a file, nothing is saved here. The timer saves later.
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
    // The desktop window waits for the save without a message. A browser asks the user whether to leave the page, so
    // the page is only kept open if changes would be lost.
    const keepsPageOpen = App.state.dirty || isCopying || App.env.kind === "desktop";
    if (!willSucceed || !keepsPageOpen) return false;
    // Keeps the page open until the save is complete. Returning true skips the recovery copy.
    event.preventDefault();
    event.returnValue = "";
    return true;
  },
});
