import { App } from "../../core/app";
import { Engine } from "../../engine/playback/api";
import { Viewer } from "../../panels/viewer/api";
import { leaveSteps } from "../../shell/leave";
import { type ProgressBox, ProjectFile } from "./api";

/** What runs now: one save or one open at a time. */
let running: "save" | "open" | null = null;
/** The running save lets the library go first. */
let storing = false;

/** Runs the work behind its progress box. Not while another one runs: see `busy`. */
export async function during<T>(
  kind: "save" | "open",
  title: string,
  run: (box: ProgressBox) => Promise<T>,
): Promise<T> {
  running = kind;
  Engine.pause();
  const box = ProjectFile.progress(title, kind === "open");
  try {
    return await run(box);
  } finally {
    box.close();
    running = null;
  }
}

/** Puts the project into the library before it is written to a file. */
export async function storeFirst(): Promise<void> {
  storing = true;
  try {
    await App.Projects?.saveDocument?.();
  } finally {
    storing = false;
  }
}

export const state = {
  handle: null as typeof ProjectFile.handle,
  busy: () => running !== null,

  turn() {
    if ((running && !storing) || Engine.exporting) return "no";
    if (storing) return "yes";
    const atWork = Engine.playing || Viewer.toolActive() || (App.Touch?.on && App.Touch.penDown);
    return atWork ? "later" : "yes";
  },
} satisfies Partial<typeof ProjectFile>;

App.on("project:changed", ({ reset }) => {
  // A new project, or one that came some other way, must never be written over the file of the last one.
  if (reset && running !== "open") ProjectFile.handle = null;
});

// Half a file is none: the old one would stay, and the user believe the new one to be saved.
leaveSteps.add({
  id: "project-file",
  order: 0,
  run(event) {
    if (running !== "save") return false;
    event.preventDefault();
    event.returnValue = "";
    return true;
  },
});
