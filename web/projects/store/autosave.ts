import { App } from "../../core/app";
import { util } from "../../core/util";
import { exportSteps } from "../../shell/export/api";
import { leaveSteps } from "../../shell/leave";
import { Projects } from "./api";
import { resume } from "./keys";
import { pendingFiles } from "./pending";
import { canSave } from "./save";
import { hasNothingToStore, isWritten, session } from "./session";
import { convertChangedLayers } from "./text/ahead";
import { isPictureWhole, untilPictureLoaded } from "./thumb";

/**
 * Fraction of the time that automatic saves may take. Changes are stored soon after they are made, since the computer
 * may shut down at any moment, but saving must not make the editor slow.
 */
const MAX_SAVING_SHARE = 0.03;
const MIN_DELAY_MS = 50;
/**
 * Maximum time in milliseconds between a change and its automatic save. The slower the previous save was, the later
 * the next one starts, but never later than this.
 */
const MAX_DELAY_MS = 4000;
/**
 * The project can't be saved during a brush stroke. If a change is older than this when a stroke ends, the project is
 * saved at once, before the user begins the next stroke.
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

const waitedMs = () => (waitingSince === null ? 0 : performance.now() - waitingSince);

function schedule(wait: number): void {
  if (!Projects.enabled() || session.exchanging) return;
  clearTimeout(timer);
  waitingSince ??= performance.now();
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
    // Converting the changed layers to text takes a while. If the project was saved meanwhile, for example because
    // the user has left the window, `waitingSince` is null and nothing is left to do.
    if (waitingSince === null) return;
    // Run this function again, which then saves. It doesn't convert changes that were made meanwhile: while the user
    // keeps working, there would always be new ones, and the project would never be saved.
    schedule(0);
  } else void saveNow();
}

async function saveNow(): Promise<void> {
  clearTimeout(timer);
  waitingSince = null;
  isConverted = false;
  const result = await Projects.saveDocument();
  if (waitingSince !== null) return;
  if (result === "failed") schedule(RETRY_MS);
  else if (result === "not now") schedule(MIN_DELAY_MS);
  else scheduleThumbnail(THUMBNAIL_DELAY_MS);
}

/**
 * Schedules another save, which adds the thumbnail for the list of projects. Does nothing if the stored thumbnail is
 * up to date, or if newer changes are already scheduled to be saved.
 */
function scheduleThumbnail(delay: number): void {
  if (!session.isThumbnailOutdated || waitingSince !== null) return;
  clearTimeout(timer);
  timer = setTimeout(saveThumbnail, delay, delay);
}

async function saveThumbnail(delay: number): Promise<void> {
  await untilPictureLoaded();
  // Stop if newer changes are about to be saved, because the thumbnail is updated after their save. Also stop if the
  // stored thumbnail isn't outdated any more, for example because another project was opened.
  if (waitingSince !== null || !session.isThumbnailOutdated) return;
  // The user is playing, drawing or saving to a file: try again later.
  if (App.ProjectFile.turn() !== "yes") {
    scheduleThumbnail(delay);
    return;
  }
  if (isPictureWhole()) await Projects.saveDocument(true);
  // If the thumbnail is still outdated, try again later: the viewer may still be loading a large film, for example. The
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
    const willSucceed = canSave() && !session.failure && !hasNothingToStore();
    void Projects.save();
    // If the save is known to fail, return false. Another step then stores a copy of the project for recovery.
    const willBeSaved = willSucceed && (App.state.dirty || isCopying || App.env.kind === "desktop");
    // The library may still be copying films of other projects, even if the open project is empty.
    if (willBeSaved || isCopying) {
      event.preventDefault();
      event.returnValue = "";
    }
    // If this is true, no copy for recovery is needed.
    return willBeSaved;
  },
  // When the user closes the window, the usual question says that only the last seconds may be unsaved. While saving
  // fails, more changes would be lost, so ask another question.
  reason: () =>
    session.failure && App.state.dirty
      ? {
          message: "Dự án chưa lưu được. Vẫn thoát?",
          detail:
            "Thư viện không ghi được, nên mọi thay đổi từ lúc báo lỗi sẽ mất. " +
            "Hãy ở lại, dọn ổ đĩa hoặc lưu ra tệp ở ổ khác.",
        }
      : undefined,
});
