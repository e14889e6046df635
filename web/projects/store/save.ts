import { App } from "../../core/app";
import type { ProjectsApi } from "../../core/ports";
import { reasonOf } from "../../core/reasons";
import { UI } from "../../ui/api";
import { type LibraryProjectMeta, Projects } from "./api";
import { allCame, comingFiles, follow, isStored, keepOnly } from "./copying";
import { RecordChanged, type Snapshot, takeSnapshot, writeRecord } from "./record";
import { adviceToSave, checkRoom } from "./room";
import { isEmpty, isWritten, nameOpen, remember, root, session } from "./session";
import { newProjectId } from "./store";

const COPY = " (bản sao)";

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
  if (Projects.current !== id) return copy;
  Projects.current = copy;
  session.known = undefined;
  nameOpen(root().name + COPY);
  UI.toast(
    `Dự án này cũng được sửa ở cửa sổ khác — phần ở đây được lưu thành "${shot.json.comp.name}".`,
    "warn",
  );
  return copy;
}

/** Where a snapshot goes. Settled when it is taken: the open project may be another one by the time of writing. */
interface Target {
  id: string;
  known: LibraryProjectMeta | undefined;
}

/** Another window has given the project another name and changed nothing else: the work here goes on under that one. */
function takeName(found: LibraryProjectMeta, shot: Snapshot, target: Target): boolean {
  const { id, known } = target;
  if (!known || !found.before?.includes(known.stamp ?? "")) return false;
  target.known = found;
  const { comp } = shot.json;
  const { name } = comp;
  // Here it may have been renamed as well.
  if (name !== known.name) return true;
  comp.name = found.name;
  if (Projects.current === id && root().name === name) nameOpen(found.name);
  return true;
}

/** When two windows have changed the project, the target becomes a record of its own. */
async function write(shot: Snapshot, target: Target, along = true): Promise<LibraryProjectMeta> {
  for (;;) {
    try {
      const { meta, later } = await writeRecord(target.id, target.known, shot, along);
      keepOnly(meta);
      follow(later);
      return meta;
    } catch (error) {
      if (!(error instanceof RecordChanged)) throw error;
      if (error.found && takeName(error.found, shot, target)) continue;
      if (error.found) target.id = becomeCopy(target.id, shot);
      // Nothing of it is stored under this id: all files have to be written.
      target.known = undefined;
    }
  }
}

/** The open project is kept: its document, and every file that it names. */
function settle(): void {
  if (!isStored()) return;
  App.markDirty(false);
  recover();
}

function finish(shot: Snapshot, meta: LibraryProjectMeta): void {
  if (!session.known) void Projects.askPersist();
  session.failing = false;
  // Meanwhile another project may have been opened.
  if (Projects.current === meta.id) {
    session.known = meta;
    session.savedRevision = shot.revision;
    session.pictureLate = !shot.thumb;
    remember(meta.id);
    settle();
  }
  App.emit("projects:saved", meta);
  if (!App.Touch?.on) return;
  const time = new Date(meta.modified).toTimeString().slice(0, 5);
  App.Touch._statusText = true;
  App.Touch.status?.(`Đã tự lưu ${time}`);
}

/** Whoever was told that storing fails may go on without worry. */
function recover(): void {
  if (!Projects._warned) return;
  Projects._warned = false;
  UI.toast("Dự án đã lại được tự lưu", "ok");
}

function tell(error: unknown): void {
  console.warn("[Thư viện dự án]", error);
  checkRoom(true);
  if (Projects._warned) return;
  Projects._warned = true;
  UI.toast(`Không tự lưu được dự án: ${reasonOf(error)}${adviceToSave()}`, "error");
}

App.on("projects:copying", () => {
  const failed = comingFiles().find(({ fault }) => fault === "other");
  if (failed && !Projects._warned) tell(failed.error);
  if (!session.known || !isStored()) return;
  settle();
  App.emit("projects:saved", session.known);
});

async function store(force: boolean): Promise<boolean> {
  await App.ProjectFile.settled();
  if (!canSave()) return false;
  // It takes longer than all the rest, so that a quick save goes without.
  const thumb = force || !session.known?.thumb ? Projects.thumb() : null;
  const begun = performance.now();
  const shot = takeSnapshot(thumb);
  session.cost = performance.now() - begun;

  Projects.current ??= newProjectId();
  const target: Target = { id: Projects.current, known: session.known };
  try {
    // New media for which there is no room must not cost the work done with them.
    const meta = await write(shot, target).catch((error) => {
      if (!shot.media.length) throw error;
      return write(shot, target, false).catch(() => Promise.reject(error));
    });
    finish(shot, meta);
    return true;
  } catch (error) {
    session.failing = true;
    for (const id of shot.replaced) session.replaced.add(id);
    if (!session.known) Projects.current = null;
    tell(error);
    return false;
  }
}

export const saving = {
  async saveDocument(force = false) {
    if (!Projects.enabled()) return false;
    if (running) return ((await running) && isWritten()) || Projects.saveDocument(force);
    if (!canSave() || (!Projects.current && isEmpty())) return false;
    if (!force && Projects.current && isWritten()) return true;
    running = store(force).finally(() => {
      running = null;
    });
    return running;
  },

  async save(force = false) {
    return (await Projects.saveDocument(force)) && allCame(Projects.current);
  },

  async putAway(question, yes) {
    const stored = await Projects.saveDocument();
    // What is still being copied goes on by itself; what can't be copied only this window may still have.
    if (stored && comingFiles(Projects.current).every(({ fault }) => !fault)) return true;
    if (!App.state.dirty || (!Projects.current && isEmpty())) return true;
    return UI.confirm(question, yes);
  },
} satisfies Partial<ProjectsApi>;
