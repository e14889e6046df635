import { App } from "../../core/app";
import { util } from "../../core/util";
import { exportSteps } from "../../shell/export/api";
import { leaveSteps } from "../../shell/leave";
import { Projects } from "./api";
import { comingFiles } from "./copying";
import { resume } from "./keys";
import { canSave } from "./save";
import { isEmpty, isWritten, session } from "./session";
import { writeAhead } from "./text/ahead";
import { pictured } from "./thumb";

/**
 * Work may end at any moment: the system shuts down, the power fails. A change is therefore stored right after it was
 * made, as far as storing leaves the hand in peace: it gets this share of the time.
 */
const SHARE = 0.03;
const SOON = 50;
/** Between a change and its storing, however dear that is. */
const LONGEST = 4000;
/** A stroke that ends with an older one still waiting is stored at once: the next may begin within a moment. */
const PATIENT = 1000;
/** The picture of the project's card follows so long after the work itself, and again while the user is busy. */
const QUIET = 1500;
/** A disk that was full may have room again. */
const AGAIN = 20_000;

let timer: ReturnType<typeof setTimeout> | undefined;
let waitingSince: number | null = null;
/** What has to be stored has been written down ahead. */
let isAhead = false;

const waited = () => (waitingSince === null ? 0 : Date.now() - waitingSince);

function schedule(wait: number): void {
  if (!Projects.enabled() || session.exchanging) return;
  clearTimeout(timer);
  waitingSince ??= Date.now();
  timer = setTimeout(run, wait);
}

/** A change waits no longer because others follow. */
function scheduleChange(): void {
  const wait = util.clamp(session.cost / SHARE, SOON, LONGEST);
  schedule(waited() > PATIENT ? 0 : Math.max(0, wait - waited()));
}

async function run(): Promise<void> {
  if (App.ProjectFile.turn() !== "yes") {
    schedule(SOON);
    return;
  }
  if (!isAhead) {
    isAhead = true;
    await writeAhead().catch((error) => console.warn("[Thư viện dự án]", error));
    // The window was left meanwhile, or an export begun.
    if (waitingSince === null) return;
    // Only once: a hand that works on and on would never let it come to the storing.
    schedule(0);
  } else void saveNow();
}

async function saveNow(): Promise<void> {
  clearTimeout(timer);
  waitingSince = null;
  isAhead = false;
  await Projects.saveDocument();
  if (waitingSince !== null) return;
  if (session.failing) schedule(AGAIN);
  else if (session.pictureLate) timer = setTimeout(addPicture, QUIET);
}

async function addPicture(): Promise<void> {
  await pictured();
  // The next change brings the picture along.
  if (waitingSince !== null) return;
  if (App.ProjectFile.turn() === "yes") await Projects.saveDocument(true);
  else timer = setTimeout(addPicture, QUIET);
}

App.on("dirty:changed", ({ dirty }) => {
  if (dirty) scheduleChange();
});
App.on("project:loaded", () => schedule(QUIET));
// Whoever has saved to a file often leaves right away: the library must not be left with less than the file.
App.on("project:saved", () => schedule(SOON));

// An export may take hours, in which nothing is stored.
exportSteps.add({ id: "project-library", order: 50, run: () => void Projects.saveDocument() });

document.addEventListener("visibilitychange", () => {
  // Otherwise the timer stays, for when the export or the file is finished.
  if (document.hidden && canSave()) void saveNow();
});

// Who turns to something else may be about to log out, which leaves no time for storing.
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
    const copies = comingFiles().length > 0;
    if (isWritten() && !copies) return true;
    const trusted = canSave() && !session.failing && (Projects.current !== null || !isEmpty());
    void Projects.save();
    // A browser would ask the user, who has all of it in a file; the desktop window just waits.
    const waits = App.state.dirty || copies || App.env.kind === "desktop";
    if (!trusted || !waits) return false;
    // It is being stored: the page has to live on until that is done, and needs no other copy.
    event.preventDefault();
    event.returnValue = "";
    return true;
  },
});
