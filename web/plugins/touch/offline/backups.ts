import { App } from "../../../core/app";
import { Media } from "../../../engine/media/api";
import { Project } from "../../../model/project/api";
import { ProjectFile } from "../../../projects/file/api";
import { Projects } from "../../../projects/store/api";
import { hasRoom, noRoom } from "../../../projects/store/copying";
import { projectStorage } from "../../../projects/store/shelf";
import { mediaKey } from "../../../projects/store/store";
import { UI } from "../../../ui/api";
import { type BackupRecord, PWA } from "../offline-api";
import { isEmpty, openKept as openStoredCopy, projectName, timeText } from "./project";
import { BACKUPS, database } from "./store";

const MAX_BACKUPS = 5;
/** Total size in bytes of the media that a backup always contains. */
const MAX_MEDIA_BYTES = 128 * 1_048_576;

/**
 * Returns the ids of the largest media, which automatic backups leave out if the library has stored them. Copies of all
 * films in each backup would take minutes and fill the disk.
 */
function storedFilms(): Set<string> {
  const isStored = Projects.enabled() && Projects.current && !App.state.dirty;
  const sizes = Media.list().map(({ id, file }) => ({ id, size: file?.size ?? 0 }));
  let sum = 0;
  const isLarge = ({ size }: { size: number }) => {
    sum += size;
    return sum > MAX_MEDIA_BYTES;
  };
  const large = sizes.sort((a, b) => a.size - b.size).filter(isLarge);
  return new Set(isStored ? large.map(({ id }) => id) : []);
}

/** Gives a restored project the films that its backup has left out. */
async function linkFilms(storedIn: string): Promise<void> {
  const missing = Media.list().filter((item) => item.missing);
  const ids = new Map(missing.map(({ id }) => [mediaKey(storedIn, id), id]));
  for (const [key, { blob, mime }] of await projectStorage.files(storedIn, [...ids.keys()])) {
    const id = ids.get(key)!;
    // The user may have replaced the film since the backup.
    if (Media.get(id)?.size !== blob.size) continue;
    Media.rebind(id, blob, mime);
    Project.reinitMedia(id);
  }
  App.emit("media:changed");
}

async function makeRecord(reason: string, without: ReadonlySet<string>): Promise<BackupRecord> {
  // Load the characters that other windows have added to the library, so that the backup contains them.
  await App.CharLib?.refresh().catch(() => []);
  const packed = isEmpty() ? null : await ProjectFile.buildPackage(undefined, { without }).catch(() => null);
  return {
    ...(without.size && { filmsIn: Projects.current! }),
    time: Date.now(),
    ver: App.version,
    reason,
    project: packed?.blob ?? null,
    projectName: projectName(),
    library: [...(App.CharLib?.list() ?? [])],
  };
}

const get = (id: number) =>
  database.run<BackupRecord | undefined>(BACKUPS, "readonly", (store) => store.get(id));

async function restoreLibrary({ library }: BackupRecord): Promise<boolean> {
  const { CharLib } = App;
  if (!library.length || !CharLib) return false;
  for (const item of library) await CharLib._put(item);
  await CharLib.refresh();
  return true;
}

export const backups = {
  async backupAll(reason = "Sao lưu", { withStoredFilms = true } = {}) {
    const record = await makeRecord(reason, withStoredFilms ? new Set() : storedFilms());
    // The user's next changes need the last space more than an automatic backup.
    if (!withStoredFilms && !(await hasRoom(2 * (record.project?.size ?? 0)))) noRoom();
    record.id = Number(await database.run(BACKUPS, "readwrite", (store) => store.add(record)));
    for (const { id } of (await PWA.listBackups()).slice(MAX_BACKUPS))
      await database.run(BACKUPS, "readwrite", (store) => store.delete(id!));
    return record;
  },

  async listBackups() {
    const all = await database.run<BackupRecord[]>(BACKUPS, "readonly", (store) => store.getAll());
    // The order of the ids, because the clock may have been set back between two backups.
    return all.sort((a, b) => b.id! - a.id!);
  },

  async restoreBackup(id: number, what: "project" | "library" | "all" = "all") {
    const backup = await get(id);
    if (!backup) throw new Error("Không thấy bản sao lưu");
    const items = what !== "project" && (await restoreLibrary(backup));
    const { project, projectName: name, filmsIn } = backup;
    const opened = what !== "library" && project && (await openStoredCopy(project, name || "sao-luu.svl"));
    if (opened && filmsIn) await linkFilms(filmsIn).catch((error) => console.warn("[Sao lưu]", error));
    if (opened) App.markDirty(true);
    if (!items && !opened) return false;
    UI.toast(`Đã khôi phục bản sao lưu lúc ${timeText(backup.time)}`);
    return true;
  },
};
