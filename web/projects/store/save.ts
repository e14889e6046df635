import { App } from "../../core/app";
import type { ProjectsApi } from "../../core/ports";
import { reasonOf } from "../../core/reasons";
import { mayGiveUpJob } from "../../shell/leave";
import { UI } from "../../ui/api";
import { type LibraryProjectMeta, Projects, type StoreResult } from "./api";
import { startCopying, stopCopyingRemoved, untilCopied } from "./copying";
import { isStored, pendingFiles } from "./pending";
import { RecordChanged, type Snapshot, takeSnapshot, writeRecord } from "./record";
import { adviceToSave, checkRoom } from "./room";
import { hasNothingToStore, isWritten, nameOpen, remember, root, session } from "./session";
import { newProjectId } from "./store";
import { leftToNextStart } from "./stored-files";

const COPY_SUFFIX = " (bản sao)";

let running: Promise<StoreResult> | null = null;

/** Resolves when no save is running. */
export const saved = async (): Promise<void> => void (await running);

/**
 * Whether the library can save the project now. `turn()` returns "no" while a project file is being saved or opened,
 * or during an export. While the user is drawing or dragging, `turn()` returns "later", but saving is possible.
 */
export function canSave(): boolean {
  return Projects.enabled() && !session.exchanging && App.ProjectFile.turn() !== "no";
}

/**
 * Gives the open project a new id. If two windows have changed the same project, this one continues as a copy, so
 * that neither overwrites the other.
 */
function becomeCopy(id: string, snapshot: Snapshot): string {
  const copy = newProjectId();
  snapshot.json.comp.name += COPY_SUFFIX;
  if (Projects.current !== id) return copy;
  Projects.current = copy;
  session.known = undefined;
  // The project was changed in two windows. The other window keeps the original project with its file, and this window
  // goes on with a copy.
  App.ProjectFile.handle = null;
  nameOpen(root().name + COPY_SUFFIX);
  UI.toast(
    `Dự án này cũng được sửa ở cửa sổ khác — phần ở đây được lưu thành "${snapshot.json.comp.name}".`,
    "warn",
  );
  return copy;
}

/**
 * The stored project that a save overwrites. `known` is its description, as this window last read or wrote it. Both
 * values are determined when the save starts, because another project may be opened before the save is written.
 */
interface Target {
  id: string;
  known: LibraryProjectMeta | undefined;
}

/**
 * Called if another window has changed the stored project. If the other window has only renamed the project, uses the
 * new name in this window too and returns true. Returns false if the other window has changed more.
 *
 * `found`: present description of the stored project. `found.before` tells which earlier versions of the project
 * differ only in the name.
 */
function acceptRename(found: LibraryProjectMeta, snapshot: Snapshot, target: Target): boolean {
  const { id, known } = target;
  if (!known || !found.before?.includes(known.stamp ?? "")) return false;
  target.known = found;
  const { comp } = snapshot.json;
  const { name } = comp;
  // The other window has renamed the project. If the user has also renamed it in this window, the name from this window
  // stays.
  if (name !== known.name) return true;
  comp.name = found.name;
  if (Projects.current === id && root().name === name) nameOpen(found.name);
  return true;
}

/** Writes the project. If another window has changed it too, a copy with a new id is written instead. */
async function write(snapshot: Snapshot, target: Target, withSmallMedia = true): Promise<LibraryProjectMeta> {
  for (;;) {
    try {
      const { meta, later } = await writeRecord(target.id, target.known, snapshot, withSmallMedia);
      stopCopyingRemoved(meta);
      startCopying(later);
      return meta;
    } catch (error) {
      if (!(error instanceof RecordChanged)) throw error;
      if (error.found && acceptRename(error.found, snapshot, target)) continue;
      if (error.found) target.id = becomeCopy(target.id, snapshot);
      // Nothing is stored under the new id yet, so all files have to be written.
      target.known = undefined;
    }
  }
}

/** Marks the project as saved once the library has every change and every file. */
function markSaved(): void {
  if (!isStored()) return;
  App.markDirty(false);
  tellSavingWorks();
}

function finish(snapshot: Snapshot, meta: LibraryProjectMeta): void {
  if (!session.known) void Projects.askPersist();
  session.failure = undefined;
  // Another project may have been opened during the save.
  if (Projects.current === meta.id) {
    session.known = meta;
    session.savedRevision = snapshot.revision;
    session.isThumbnailOutdated = !snapshot.thumb;
    remember(meta.id);
    markSaved();
  }
  App.emit("projects:saved", meta);
  if (!App.Touch?.on) return;
  const time = new Date(meta.modified).toTimeString().slice(0, 5);
  App.Touch._statusText = true;
  App.Touch.status?.(`Đã tự lưu ${time}`);
}

/** Tells a user who was warned about failing saves that saving works again. */
function tellSavingWorks(): void {
  if (!Projects._warned) return;
  Projects._warned = false;
  UI.toast("Dự án đã lại được tự lưu", "ok");
}

function warnSavingFails(error: unknown): void {
  console.warn("[Thư viện dự án]", error);
  checkRoom(true);
  if (Projects._warned) return;
  Projects._warned = true;
  UI.toast(`Không tự lưu được dự án: ${reasonOf(error)}${adviceToSave()}`, "error");
}

App.on("projects:copying", () => {
  const failed = pendingFiles(Projects.current).find(({ fault }) => fault === "other");
  if (failed && !Projects._warned) warnSavingFails(failed.error);
  if (!session.known || !isStored()) return;
  markSaved();
  App.emit("projects:saved", session.known);
});

// The warning that saving fails was about the project that was open before. The next project may need a new one.
App.on("project:changed", ({ reset }) => {
  if (reset) Projects._warned = false;
});

async function store(force: boolean): Promise<StoreResult> {
  await App.ProjectFile.settled();
  if (!canSave()) return "not now";
  // Making the thumbnail takes longer than the rest of a save, so a quick save keeps the old one.
  const thumb = force || !session.known?.thumb ? Projects.thumb() : null;
  const begun = performance.now();
  const snapshot = takeSnapshot(thumb);
  session.cost = performance.now() - begun;

  Projects.current ??= newProjectId();
  const target: Target = { id: Projects.current, known: session.known };
  try {
    // If there isn't enough space for new media, the document is saved without them.
    const meta = await write(snapshot, target).catch((error) => {
      if (!snapshot.media.length) throw error;
      return write(snapshot, target, false).catch(() => Promise.reject(error));
    });
    finish(snapshot, meta);
    return "stored";
  } catch (error) {
    session.failure = error;
    for (const id of snapshot.replaced) session.replaced.add(id);
    if (!session.known) Projects.current = null;
    warnSavingFails(error);
    return "failed";
  }
}

export const saving = {
  async saveDocument(force = false) {
    if (hasNothingToStore()) return "nothing to store";
    if (!Projects.enabled()) return "failed";
    if (running) {
      const result = await running;
      return result === "stored" && isWritten() ? result : Projects.saveDocument(force);
    }
    if (!canSave()) return "not now";
    if (!force && Projects.current && isWritten()) return "stored";
    running = store(force).finally(() => {
      running = null;
    });
    return running;
  },

  async save(force = false) {
    return (await Projects.saveDocument(force)) === "stored" && untilCopied(Projects.current);
  },

  async putAway(question, yes) {
    if (!(await mayGiveUpJob(yes))) return false;
    const result = await Projects.saveDocument();
    // Media files that are still being copied into the library don't matter here: copying continues in the
    // background. But if copying a file has failed, and no project file contains it, this window may have the only copy.
    // So ask the user whether to continue.
    const failed = pendingFiles(Projects.current).filter(({ fault }) => fault);
    const safe = failed.length ? (await leftToNextStart()).map(({ key }) => key) : [];
    const isSafe = result === "stored" && failed.every(({ key }) => safe.includes(key));
    if (isSafe || result === "nothing to store" || !App.state.dirty) return true;
    return UI.confirm(question, yes);
  },
} satisfies Partial<ProjectsApi>;
