import { App } from "../../../core/app";
import { ProjectFile } from "../../../projects/file/api";
import { Projects } from "../../../projects/store/api";
import { hasRoom, noRoom } from "../../../projects/store/shortage";
import { UI } from "../../../ui/api";
import { type BackupRecord, PWA } from "../offline-api";
import { idsOf, linkFilms, storedFilms, whileHolding } from "./films";
import { isEmpty, openKept as openStoredCopy, projectName, timeText } from "./project";
import { BACKUPS, database } from "./store";

const MAX_BACKUPS = 5;

async function makeRecord(reason: string, films: NonNullable<BackupRecord["films"]>): Promise<BackupRecord> {
  // Load the characters that other windows have added to the library, so that the backup contains them.
  await App.CharLib?.refresh().catch(() => []);
  // The backup doesn't contain `films`. It only stores the id of the project (`filmsIn`) that has them in the library.
  const omitted = idsOf(films);
  const filmsIn = Projects.current;
  const packed = isEmpty()
    ? null
    : await ProjectFile.buildPackage(undefined, { without: omitted }).catch(() => null);
  return {
    ...(packed && filmsIn && omitted.size && { filmsIn, films }),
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

async function add(record: BackupRecord): Promise<void> {
  record.id = Number(await database.run(BACKUPS, "readwrite", (store) => store.add(record)));
  for (const { id } of (await PWA.listBackups()).slice(MAX_BACKUPS))
    await database.run(BACKUPS, "readwrite", (store) => store.delete(id!));
}

export const backups = {
  async backupAll(reason = "Sao lưu", { withStoredFilms = true } = {}) {
    const films = withStoredFilms ? {} : await storedFilms();
    return whileHolding(films, async () => {
      const record = await makeRecord(reason, films);
      // If the disk is nearly full, make no automatic backup: the user's next changes need the remaining space more.
      if (!withStoredFilms && !(await hasRoom(2 * (record.project?.size ?? 0)))) noRoom();
      await add(record);
      return record;
    });
  },

  async listBackups() {
    const all = await database.run<BackupRecord[]>(BACKUPS, "readonly", (store) => store.getAll());
    // Sort by id and not by time, because the clock may have been set back between two backups.
    return all.sort((a, b) => b.id! - a.id!);
  },

  async restoreBackup(id: number, what: "project" | "library" | "all" = "all") {
    const backup = await get(id);
    if (!backup) throw new Error("Không thấy bản sao lưu");
    const items = what !== "project" && (await restoreLibrary(backup));
    const { project, projectName: name } = backup;
    const opened = what !== "library" && project && (await openStoredCopy(project, name || "sao-luu.svl"));
    if (opened) await linkFilms(backup);
    if (opened) App.markDirty(true);
    if (!items && !opened) return false;
    UI.toast(`Đã khôi phục bản sao lưu lúc ${timeText(backup.time)}`);
    return true;
  },
};
