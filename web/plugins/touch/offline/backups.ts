import { App } from "../../../core/app";
import { ProjectFile } from "../../../projects/file/api";
import { UI } from "../../../ui/api";
import { type BackupRecord, PWA } from "../offline-api";
import { isEmpty, openKept as openStoredCopy, projectName, timeText } from "./project";
import { BACKUPS, database } from "./store";

const MAX_BACKUPS = 5;

async function makeRecord(reason: string): Promise<BackupRecord> {
  // Load the characters that other windows have added to the library, so that the backup contains them.
  await App.CharLib?.refresh().catch(() => []);
  const packed = isEmpty() ? null : await ProjectFile.buildPackage().catch(() => null);
  return {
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
  async backupAll(reason = "Sao lưu") {
    const record = await makeRecord(reason);
    record.id = Number(await database.run(BACKUPS, "readwrite", (store) => store.add(record)));
    for (const { id } of (await PWA.listBackups()).slice(MAX_BACKUPS))
      await database.run(BACKUPS, "readwrite", (store) => store.delete(id!));
    return record;
  },

  async listBackups() {
    const all = await database.run<BackupRecord[]>(BACKUPS, "readonly", (store) => store.getAll());
    return all.sort((a, b) => b.time - a.time || b.id! - a.id!);
  },

  async restoreBackup(id: number, what: "project" | "library" | "all" = "all") {
    const backup = await get(id);
    if (!backup) throw new Error("Không thấy bản sao lưu");
    const items = what !== "project" && (await restoreLibrary(backup));
    const { project, projectName: name } = backup;
    const opened = what !== "library" && project && (await openStoredCopy(project, name || "sao-luu.svl"));
    if (opened) App.markDirty(true);
    if (!items && !opened) return false;
    UI.toast(`Đã khôi phục bản sao lưu lúc ${timeText(backup.time)}`);
    return true;
  },
};
