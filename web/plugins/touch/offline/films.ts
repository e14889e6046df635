/**
 * Automatic backups leave long films out, because copies of them would take minutes and fill the disk. The project
 * library keeps these films as long as a backup needs them, even if the user removes them or deletes their project.
 */
import { App } from "../../../core/app";
import { Media } from "../../../engine/media/api";
import { areReadable } from "../../../engine/media/damage";
import { Project } from "../../../model/project/api";
import { offerLost } from "../../../projects/file/relink";
import { Projects } from "../../../projects/store/api";
import { projectStorage } from "../../../projects/store/shelf";
import { mediaHolders, replacedKey } from "../../../projects/store/shelf/api";
import { mediaIdOf, mediaKey } from "../../../projects/store/store";
import type { BackupRecord } from "../offline-api";
import { BACKUPS, database } from "./store";

type Films = NonNullable<BackupRecord["films"]>;

/** Total size in bytes of the media that a backup always contains. */
const MAX_MEDIA_BYTES = 128 * 1_048_576;

/** Returns the films that a backup can leave out: large media of which the project library has a complete copy. */
export async function storedFilms(): Promise<Films> {
  const id = Projects.current;
  if (!id || !Projects.enabled()) return {};
  const stored = await Projects.get(id).catch(() => undefined);
  // When a project is deleted in the desktop program, its films are deleted too. So backups of the desktop program must
  // contain all films.
  if (!stored || App.state.dirty || Projects.current !== id || App.env.kind === "desktop") return {};
  const files = Media.list().map((item) => ({ key: mediaKey(id, item.id), size: item.file?.size ?? 0 }));
  let sum = 0;
  const isLarge = ({ size }: { size: number }) => {
    sum += size;
    return sum > MAX_MEDIA_BYTES;
  };
  const isStored = ({ key, size }: { key: string; size: number }) =>
    stored.media.includes(key) && (stored.msize?.[key] ?? size) === size;
  const films = files.sort((a, b) => a.size - b.size).filter(isLarge);
  return Object.fromEntries(films.filter(isStored).map(({ key, size }) => [key, size]));
}

export const idsOf = (films: Films): Set<string> => new Set(Object.keys(films).map(mediaIdOf));

/**
 * Films that backups in progress leave out. The library must keep them even if the user removes them from the project
 * now.
 */
const filmsOfNewBackups = new Set<Films>();

/**
 * Runs `work`, which stores a backup without `films`. Restoring the backup will need these films from the project
 * library, so the library doesn't delete them while `work` is running.
 */
export async function whileHolding<T>(films: Films, work: () => Promise<T>): Promise<T> {
  filmsOfNewBackups.add(films);
  try {
    return await work();
  } finally {
    filmsOfNewBackups.delete(films);
  }
}

type IsHeld = (key: string) => boolean;

function holding(films: Films): IsHeld {
  const keys = new Set(Object.entries(films).flatMap(([key, size]) => [key, replacedKey(key, size)]));
  return (key) => keys.has(key);
}

function heldBy({ films, filmsIn }: BackupRecord): IsHeld {
  if (films) return holding(films);
  // Backups of earlier versions don't list the films that they leave out. So keep all media of the project (`filmsIn`)
  // from which the backup was made.
  return (key) => key.startsWith(`${filmsIn}|`) && /^\w+\|\w+$/.test(key);
}

/**
 * Keys of stored films that are used by projects restored from a backup. Such a project may still read these files,
 * because it has no copies of its own yet.
 */
const linkedKeys = new Set<string>();
/**
 * Tells for each backup, by its id, which stored files it needs. Backups never change, and reading one takes a while.
 */
const heldByBackup = new Map<IDBValidKey, IsHeld>();

mediaHolders.add({
  id: "backups",
  async held(stored, isSpaceShort) {
    // Keys with a slash belong to the pictures of drawings. Backups contain their own copies of these pictures.
    const keys = stored.filter((key) => !key.includes("/"));
    if (!keys.length) return [];
    if (isSpaceShort) return keys.filter((key) => linkedKeys.has(key));
    const ids = await database.run(BACKUPS, "readonly", (store) => store.getAllKeys());
    for (const id of ids) {
      if (heldByBackup.has(id)) continue;
      const backup = await database.run<BackupRecord | undefined>(BACKUPS, "readonly", (store) =>
        store.get(id),
      );
      if (backup) heldByBackup.set(id, heldBy(backup));
    }
    const holders = [
      ...[...filmsOfNewBackups].map(holding),
      ...ids.flatMap((id) => heldByBackup.get(id) ?? []),
    ];
    return keys.filter((key) => holders.some((isHeld) => isHeld(key)));
  },
});

/**
 * Returns the stored file of a film. `size`: the file's size in bytes when the backup was made. If a newer file has
 * replaced it since, the old one is stored under the key that `replacedKey` returns.
 */
async function storedFilm(projectId: string, mediaId: string, size: number) {
  const key = mediaKey(projectId, mediaId);
  const keys = [replacedKey(key, size), key];
  for (const one of keys) linkedKeys.add(one);
  const found = await projectStorage.files(projectId, keys);
  const record = [...found.values()].find(({ blob }) => blob.size === size);
  const [isReadable] = await areReadable([record?.blob]);
  return isReadable ? record : undefined;
}

/**
 * Gives a restored project the films that its backup has left out. If some of them are no longer stored, lets the user
 * choose their files.
 */
export async function linkFilms({ filmsIn, films }: BackupRecord): Promise<void> {
  if (!filmsIn) return;
  const { mark } = App.project;
  // Backups of earlier versions don't list the films that they leave out (`films`), so any missing film may be one.
  const isLeftOut = (id: string) => !films || mediaKey(filmsIn, id) in films;
  const leftOut = Media.list().filter(({ id, missing }) => missing && isLeftOut(id));
  const ids = leftOut.map(({ id }) => id);
  for (const { id, size } of leftOut) {
    const film = await storedFilm(filmsIn, id, size).catch((error) => console.warn("[Sao lưu]", error));
    // The user may have opened another project meanwhile.
    if (App.project.mark !== mark) return;
    if (!film) continue;
    Media.rebind(id, film.blob, film.mime);
    Project.reinitMedia(id);
  }
  App.emit("media:changed");
  offerLost(Media.list().filter(({ id, missing }) => missing && ids.includes(id)));
}
