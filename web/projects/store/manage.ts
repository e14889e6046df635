import { App } from "../../core/app";
import type { ProjectsApi } from "../../core/ports";
import { reasonOf } from "../../core/reasons";
import { Media } from "../../engine/media/api";
import { containers } from "../../engine/media/moved";
import { UI } from "../../ui/api";
import { namesOf } from "../file/sources";
import { type LibraryProjectMeta, Projects } from "./api";
import { startCopying, stopCopying, untilTried } from "./copying";
import { startEmpty } from "./exchange";
import { type PendingFile, pendingFiles, presentFile } from "./pending";
import { saved } from "./save";
import { exchange, inTurn, nameOpen, root, session } from "./session";
import { projectStorage } from "./shelf";
import { mediaIn } from "./source";
import { mediaIdOf, mediaKey, newProjectId, newStamp } from "./store";
import { filesOf } from "./stored-files";

/** Returns the stored document with another project name. A document that can't be parsed is returned unchanged. */
function withName(text: string | undefined, name: string): string | undefined {
  try {
    const json = JSON.parse(text ?? "");
    json.comp.name = name;
    return JSON.stringify(json);
  } catch {
    return text;
  }
}

async function renameOpen(name: string): Promise<boolean> {
  nameOpen(name);
  App.markDirty(true);
  return (await Projects.saveDocument(true)) === "stored";
}

/**
 * Returns the description of a stored project with a new name. `stamp` changes with each save, so that other windows
 * notice the save. The old stamp is kept in `before`: other windows then know that only the name has changed.
 */
function renamed(meta: LibraryProjectMeta, name: string): LibraryProjectMeta {
  const before = [...(meta.before ?? []), meta.stamp ?? ""];
  return { ...meta, name, modified: Date.now(), stamp: newStamp(), before };
}

async function renameStored(id: string, name: string): Promise<boolean> {
  const before = await projectStorage.get(id);
  if (!before) return false;
  const text = withName(await projectStorage.text(id), name);
  const done = await projectStorage.change(id, (meta) =>
    meta && meta.stamp === before.stamp ? { meta: renamed(meta, name), text } : null,
  );
  // `done` is false if another window has saved the project after it was read here. In this case, read the project
  // again and rename it.
  return done || renameStored(id, name);
}

async function copy(id: string, to: string): Promise<string | null> {
  const meta = await projectStorage.get(id);
  if (!meta) return null;
  const name = `${meta.name} (bản sao)`;
  const now = Date.now();
  const keys = new Map(meta.media.map((key) => [key, mediaKey(to, mediaIdOf(key))]));
  const msize = Object.fromEntries([...keys].map(([old, key]) => [key, meta.msize?.[old] ?? 0]));
  const signed = [...keys].filter(([old]) => meta.msig?.[old] !== undefined);
  const msig = Object.fromEntries(signed.map(([old, key]) => [key, meta.msig![old]]));
  const media = [...keys.values()];
  const stamps = { stamp: newStamp(), before: undefined };
  const own = { id: to, name, created: now, modified: now, media, msize, msig, ...stamps };
  const text = withName(await projectStorage.text(id), name);
  const pack = meta.kind === "pkg" ? await projectStorage.pack(id) : undefined;
  const stored = await filesOf(meta);
  // Don't copy a project while one of its films can't be read, for example because a memory card was removed. When the
  // card is back, only the original project would get the film.
  if (pendingFiles(id).some(({ key }) => !stored.has(key))) throw new DOMException("", "NotReadableError");
  const files = new Map([...stored].map(([key, record]) => [keys.get(key)!, record]));
  await projectStorage.change(to, () => ({ meta: { ...meta, ...own }, text, pack, files }));
  const absent = mediaIn(text).filter((medium) => !files.has(mediaKey(to, medium.id)));
  const hint = "Hãy mở bản sao, chọn Tệp → Liên kết lại media thiếu.";
  if (absent.length) UI.toast(`Bản sao chưa có ${namesOf(absent)}. ${hint}`, "warn");
  return to;
}

async function remove(id: string): Promise<boolean> {
  const coming = stopCopying(id);
  try {
    return await projectStorage.change(id, (meta) => (meta ? { meta: null } : null));
  } catch (error) {
    startCopying(coming);
    throw error;
  }
}

/** Tells the user if the work fails, and then returns `otherwise`. `what`: what the user wanted, such as "xóa". */
const orTell = <T>(what: string, work: Promise<T>, otherwise: T): Promise<T> =>
  work.catch((error) => {
    console.warn("[Thư viện dự án]", error);
    UI.toast(`Không ${what} được dự án: ${reasonOf(error)}`, "error");
    return otherwise;
  });

/** A medium that a project reads from another project's files in the library, since it has no copy of its own yet. */
type Borrowed = Pick<PendingFile, "name" | "error"> & { project: string | null };

/**
 * Returns the media that the open project reads from the stored project `id`, and whose copying hasn't begun yet, for
 * example because the disk has no space for the open project's document.
 */
function borrowedByOpen(id: string): Borrowed[] {
  const { current: project } = Projects;
  const { known, replaced, failure: error } = session;
  const isListed = (medium: string) =>
    !replaced.has(medium) && known?.media.includes(mediaKey(known.id, medium));
  return Media.list()
    .filter((item) => item.file && containers.get(item.file)?.project === id && !isListed(item.id))
    .map(({ name }) => ({ project, name, error }));
}

/** Waits until other projects have their own copies of this project's media. Returns those that can't be copied. */
async function borrowedFrom(id: string): Promise<Borrowed[]> {
  // The open project may use media of the project `id`, for example after a paste. Saving the open project starts the
  // copying of these media.
  if (id !== Projects.current) await Projects.saveDocument();
  const isBorrowed = (one: PendingFile) =>
    one.project !== id && containers.get(presentFile(one))?.project === id;
  // Films that can't be read any more are lost even if the project stays.
  const waiting = (await untilTried(isBorrowed)).filter(({ fault }) => fault !== "lost");
  return id === Projects.current ? waiting : [...waiting, ...borrowedByOpen(id)];
}

/** Returns the name of a project of the library; null stands for the open project if it isn't stored yet. */
export async function nameOf(project: string | null): Promise<string | undefined> {
  const { name } = (project === Projects.current ? root() : await projectStorage.get(project!)) ?? {};
  return name;
}

/**
 * Tells the user that a project wasn't deleted, because another project (`project`) still needs one of its films
 * (`name`).
 */
async function tellNeeded({ project, name, error }: Borrowed): Promise<void> {
  const why = error ? ` (${reasonOf(error)})` : "";
  const text = `dự án "${await nameOf(project)}" còn dùng "${name}" của nó, mà thư viện chưa chép được${why}`;
  UI.toast(`Chưa xóa được dự án: ${text}. Hãy dọn ổ đĩa hoặc xóa dự án khác trước.`, "error");
}

export const managing = {
  async takeIn(blob, known) {
    const now = Date.now();
    const meta: LibraryProjectMeta = {
      id: newProjectId(),
      name: "Dự án",
      created: known.modified ?? now,
      modified: now,
      duration: 0,
      layers: 0,
      thumb: null,
      ver: "",
      ...known,
      size: blob.size,
      media: [],
      kind: "pkg",
    };
    await projectStorage.change(meta.id, (found) => (found ? null : { meta, pack: blob }));
  },

  async rename(id, given) {
    const name = given.trim();
    if (!name) return false;
    return id === Projects.current ? renameOpen(name) : orTell("đổi tên", renameStored(id, name), false);
  },

  duplicate: (id) =>
    inTurn(async () => {
      await Projects.saveDocument();
      return orTell("nhân bản", copy(id, newProjectId()), null);
    }),

  async remove(id) {
    const [borrowed] = await borrowedFrom(id);
    if (borrowed) {
      await tellNeeded(borrowed);
      return false;
    }
    return inTurn(async () => {
      // Wait for a running save first, which would otherwise create the deleted project again.
      const removed = await exchange(() =>
        orTell(
          "xóa",
          saved().then(() => remove(id)),
          false,
        ),
      );
      if (removed && id === Projects.current) await startEmpty();
      // The open project may use media files of the deleted project, for example after clips were pasted from there.
      // `rescueMedia` finds other copies of these files and uses them.
      else if (removed) await App.ProjectFile.rescueMedia();
      if (removed) App.emit("projects:removed", { id });
      return removed;
    });
  },
} satisfies Partial<ProjectsApi>;
