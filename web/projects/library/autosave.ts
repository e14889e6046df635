import { App } from "../../core/app";
import { util } from "../../core/util";
import { exportSteps } from "../../shell/export/api";
import { leaveSteps } from "../../shell/leave";
import { Projects } from "./api";
import { resume } from "./keys";
import { canSave } from "./save";
import { isEmpty, isStored, session } from "./session";
import { pictured } from "./thumb";

/** After the last of several changes. */
const QUIET = 1500;
/** So long at most: somebody may draw for an hour without such a pause. */
const LONGEST = 30_000;
const SOON = 250;

let timer: ReturnType<typeof setTimeout> | undefined;
let waitingSince: number | null = null;

function schedule(quiet = QUIET, soonest = SOON): void {
  if (!Projects.enabled() || session.exchanging) return;
  clearTimeout(timer);
  waitingSince ??= Date.now();
  const left = waitingSince + LONGEST - Date.now();
  timer = setTimeout(run, util.clamp(left, soonest, quiet));
}

async function run(): Promise<void> {
  const overdue = waitingSince !== null && Date.now() - waitingSince >= LONGEST;
  if (!overdue) await pictured();
  if (App.ProjectFile.turn() !== "yes") schedule();
  else saveNow();
}

function saveNow(): void {
  clearTimeout(timer);
  waitingSince = null;
  void Projects.save();
}

App.on("dirty:changed", ({ dirty }) => {
  // Between two quick strokes there is no other moment than right after the first.
  if (dirty) schedule(QUIET, 0);
});
App.on("project:loaded", () => schedule());
// Whoever has saved to a file often leaves right away: the library must not be left with less than the file.
App.on("project:saved", () => schedule(SOON));

// An export may take hours, in which nothing is stored.
exportSteps.add({ id: "project-library", order: 50, run: () => void Projects.save() });

document.addEventListener("visibilitychange", () => {
  // Otherwise the timer stays, for when the export or the file is finished.
  if (document.hidden && canSave()) saveNow();
});

// Who turns to something else may be about to log out, which leaves no time for storing.
window.addEventListener("blur", () => {
  if (waitingSince !== null && App.ProjectFile.turn() === "yes") saveNow();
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
    if (isStored()) return true;
    const trusted = canSave() && !session.failing && (Projects.current !== null || !isEmpty());
    void Projects.save();
    // A browser would ask the user, who has all of it in a file; the desktop window just waits.
    const waits = App.state.dirty || App.env.kind === "desktop";
    if (!trusted || !waits) return false;
    // It is being stored: the page has to live on until that is done, and needs no other copy.
    event.preventDefault();
    event.returnValue = "";
    return true;
  },
});
