/*
 * Saves the open project to the library, one save at a time. `save` decides whether anything has
 * to be stored and starts `store`, which takes a snapshot and hands it to `write`. If the stored
 * record has changed in the meantime, `write` tries again, if need be as a copy under a new id.
 * `finish` and `fail` then bring the shared `session` up to date, and `putAway` uses the outcome
 * to decide whether the user must be asked.
 */
import { App, messageOf } from "../../core/app";
import type { ProjectsApi } from "../../core/ports";
import { Project } from "../../model/project-api";
import { Projects } from "./api";
import { keys } from "./keys";
import { RecordChanged, type Snapshot, takeSnapshot, writeRecord } from "./record";
import { isEmpty, isStored, session } from "./session";
import { newProjectId } from "./store";

const COPY = " (bản sao)";

/**
 * Set while a save is under way. It is cleared before those waiting for it go on, so they can
 * start the next save at once.
 */
let running: Promise<boolean> | null = null;

/** Resolves when no save is under way. */
export const saved = async (): Promise<void> => void (await running);

/** A save can begin now. What the user is doing at the moment doesn't matter: see `turn` for that. */
export function canSave(): boolean {
  return Projects.enabled() && !session.exchanging && App.ProjectFile.turn() !== "no";
}

/** Two windows have changed one project: neither may write over the other, so this one goes on as a copy. */
function becomeCopy(id: string, shot: Snapshot): string {
  const copy = newProjectId();
  shot.json.comp.name += COPY;
  // If another project is open by now, only the snapshot gets the new name and id; the open
  // project and its session stay untouched.
  if (Projects.current !== id) return copy;
  Projects.current = copy;
  session.known = undefined;
  Project.getCompData(App.project.rootId)!.comp.name += COPY;
  App.emit("comps:changed");
  App.emit("comp:changed");
  App.UI.toast(
    `Dự án này cũng được sửa ở cửa sổ khác — phần ở đây được lưu thành "${shot.json.comp.name}".`,
    "warn",
  );
  return copy;
}

async function write(id: string, shot: Snapshot): Promise<void> {
  let { known } = session;
  // Fixed before the loop, because `known` is also dropped for a retry, which doesn't make the
  // project a new one.
  const isNew = !known;
  for (;;) {
    try {
      const meta = await writeRecord(id, known, shot);
      finish(id, shot, meta);
      if (isNew) void Projects.askPersist();
      return;
    } catch (error) {
      if (!(error instanceof RecordChanged)) throw error;
      // If a record was found, the snapshot moves to a new id. If none was found, the same id is
      // written again from scratch.
      if (error.found) id = becomeCopy(id, shot);
      // Nothing of it is stored under this id: all files have to be written.
      known = undefined;
    }
  }
}

function finish(id: string, shot: Snapshot, meta: NonNullable<typeof session.known>): void {
  // Meanwhile another project may have been opened.
  if (Projects.current === id) {
    session.known = meta;
    // The revision of the snapshot, not the present one: the user may have gone on editing during
    // the write. So the project loses its dirty mark only if `isStored` agrees.
    session.savedRevision = shot.revision;
    keys.set("last", id);
    if (isStored()) App.markDirty(false);
  }
  App.emit("projects:saved", meta);
  if (!App.Touch?.on) return;
  const time = new Date(meta.modified).toTimeString().slice(0, 5);
  App.Touch._statusText = true;
  App.Touch.status?.(`Đã tự lưu ${time}`);
}

function fail(error: unknown, shot: Snapshot): void {
  console.warn("[Thư viện dự án]", error);
  // Hands the snapshot's replaced ids back to the session, so that they aren't lost with the
  // failed save.
  for (const id of shot.replaced) session.replaced.add(id);
  // Without a known record nothing is stored under the id, so the next attempt gets a new one.
  if (!session.known) Projects.current = null;
  if (Projects._warned) return;
  Projects._warned = true;
  const text = `Không tự lưu được dự án: ${messageOf(error)} — hãy Lưu (Ctrl+S) ra tệp .svl.`;
  App.UI.toast(text, "error");
}

async function store(): Promise<boolean> {
  await App.ProjectFile.settled();
  // Checked again, because the state may have changed during the wait. From here to the choice of
  // the id nothing is awaited, so snapshot and id belong to the same project.
  if (!canSave()) return false;
  const shot = takeSnapshot();
  Projects.current ??= newProjectId();
  try {
    await write(Projects.current, shot);
    session.failing = false;
    return true;
  } catch (error) {
    session.failing = true;
    fail(error, shot);
    return false;
  }
}

export const saving = {
  async save(force = false) {
    if (!Projects.enabled()) return false;
    // A running save may have taken its snapshot before the latest edit. If it failed or the
    // project isn't stored afterwards, another save is tried.
    if (running) return ((await running) && isStored()) || Projects.save(force);
    if (!canSave() || (!Projects.current && isEmpty())) return false;
    // Nothing has changed since the last save, which counts as success unless the caller forces a
    // write.
    if (!force && Projects.current && isStored()) return true;
    running = store().finally(() => {
      running = null;
    });
    return running;
  },

  async putAway(question, yes) {
    if (await Projects.save()) return true;
    // After a failed save, the user is asked only if there is something to lose: unsaved changes
    // in a project that has an id or isn't empty.
    if (!App.state.dirty || (!Projects.current && isEmpty())) return true;
    return App.UI.confirm(question, yes);
  },
} satisfies Partial<ProjectsApi>;
