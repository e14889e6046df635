import { App } from "../../core/app";
import { Engine } from "../../engine/playback/api";
import { Viewer } from "../../panels/viewer/api";
import { leaveSteps } from "../../shell/leave";
import { showNotice } from "../../ui/notice";
import { type ProgressBox, ProjectFile } from "./api";

/** The work that is running now. Only one save or open runs at a time. */
let running: "save" | "open" | null = null;
/** True while a save waits for the library to store the project first. */
let storing = false;

/**
 * Saves or opens a project by calling `run`, and shows a progress box meanwhile. Before this call, make sure that
 * `busy` returns false: only one project can be saved or opened at a time.
 */
export async function during<T>(
  kind: "save" | "open",
  title: string,
  run: (box: ProgressBox) => Promise<T>,
  canStop = kind === "open",
): Promise<T> {
  running = kind;
  Engine.pause();
  const box = ProjectFile.progress(title, canStop);
  try {
    return await run(box);
  } finally {
    box.close();
    running = null;
  }
}

/**
 * The save that is waiting for an answer, and its project. The page stays usable while the browser asks for permission,
 * so the user may edit the project or open another one before answering.
 */
let question: { mark: symbol } | null = null;

/** Whether the open project waits to be saved until the user has answered a question. */
export const isAsking = (): boolean => question?.mark === App.project.mark;

/** Returns the user's answer, or null if the user has opened another project or begun another save meanwhile. */
export async function answerTo<T>(ask: () => Promise<T>): Promise<T | null> {
  const own = { mark: App.project.mark };
  question = own;
  try {
    const answer = await ask();
    return question === own && isAsking() ? answer : null;
  } finally {
    if (question === own) question = null;
  }
}

/**
 * Milliseconds before `withNotice` shows its notice. Usually the browser needn't ask for permission and answers at
 * once.
 */
const NOTICE_DELAY_MS = 300;

/**
 * While the browser asks the user for permission to use the project's file, shows a notice that the project isn't saved
 * yet.
 */
export async function withNotice<T>(name: string, asked: Promise<T>): Promise<T> {
  const text = `Chưa lưu ra tệp "${name}": trình duyệt đang hỏi bạn có cho phép dùng tệp này không.`;
  let notice: { close(): void } | undefined;
  const timer = setTimeout(() => {
    notice = showNotice(text);
  }, NOTICE_DELAY_MS);
  try {
    return await asked;
  } finally {
    clearTimeout(timer);
    notice?.close();
  }
}

/** Stores the project in the library before it is written to a file. */
export async function storeFirst(): Promise<void> {
  storing = true;
  try {
    await App.Projects?.saveDocument?.();
  } finally {
    storing = false;
  }
}

/** Whether the user has started to save to a project file, and the file isn't completely written yet. */
export const isSaving = (): boolean => running === "save" || isAsking();

export const state = {
  handle: null as typeof ProjectFile.handle,
  busy: () => running !== null,

  /** Returns "yes" if an automatic save may start now, "no" if not, and "later" if the caller should ask again soon. */
  turn() {
    if ((running && !storing) || Engine.exporting) return "no";
    if (storing) return "yes";
    const atWork = Engine.playing || Viewer.toolActive() || (App.Touch?.on && App.Touch.penDown);
    return atWork ? "later" : "yes";
  },
} satisfies Partial<typeof ProjectFile>;

App.on("project:changed", ({ reset }) => {
  // Another project has replaced the open one (`reset`), so the next save must not overwrite the old project's file.
  // While a project file is being opened (`running` is "open"), the code that opens it sets `handle`.
  if (reset && running !== "open") ProjectFile.handle = null;
});

// Warns before the page closes during a save. The file would keep its old content although the user believes it to be
// saved.
leaveSteps.add({
  id: "project-file",
  order: 0,
  run(event) {
    if (!isSaving()) return false;
    event.preventDefault();
    event.returnValue = "";
    return true;
  },
});
