import { App } from "../../core/app";
import { onDisk } from "../../core/on-disk";
import type { Layer, MediaItem } from "../../core/records";
import { someOf } from "../../core/text";
import { takingTurns } from "../../core/turns";
import { taintsCanvas } from "../../engine/exact-picture";
import { Media } from "../../engine/media/api";
import { areReadable, readable } from "../../engine/media/damage";
import { removedMedia } from "../../engine/media/library";
import { containers } from "../../engine/media/moved";
import { Project } from "../../model/project/api";
import { Viewer } from "../../panels/viewer/api";
import { type BuiltPackage, ProjectFile } from "./api";
import { checksums } from "./media-entry";

/** Milliseconds between two checks whether media can be replaced now. */
const RETRY_MS = 300;
const pause = () => new Promise((resolve) => setTimeout(resolve, RETRY_MS));

/**
 * For each medium: its file now, and the file it was read from before the project was saved. Saved media are read
 * from the project package, so the earlier file is needed if the package is moved or deleted.
 */
const earlierFiles = new WeakMap<MediaItem, { now: Blob; before: Blob }>();

/**
 * Call this after a project file was opened or imported. Notes that the files of the media `items` are parts of the
 * project file with this name.
 */
export function noteParts(items: readonly MediaItem[], name: string): void {
  for (const { file } of items) if (file) containers.set(file, { file: name });
}

/**
 * Whether a medium's file is a part of a project file on the disk. A save that replaces this project file also replaces
 * the part.
 */
const isPart = (file: Blob): boolean => containers.get(file)?.file !== undefined;

/**
 * Copies media that the user has removed from the project, because undo may bring back their clips. Call this before
 * replacing a project file, because these media may be parts of the file. `onCopy` is called with each medium that is
 * copied.
 */
export async function keepRemovedMedia(onCopy: (item: MediaItem) => void): Promise<void> {
  for (const item of removedMedia()) {
    const { file } = item;
    if (!file || !isPart(file)) continue;
    const original = earlierFiles.get(item)?.before;
    const isOriginalThere = original && !isPart(original) && (await readable(original));
    if (!isOriginalThere) onCopy(item);
    const kept = isOriginalThere ? original : await onDisk(file);
    if (kept !== file) item.file = new File([kept], (file as File).name, { type: file.type });
  }
}

/** Thrown when a media file can't be read. Saving the project to another place would fail as well. */
export interface MediaError extends Error {
  svlBadMedia: true;
}

export const isMediaError = (error: unknown): error is MediaError =>
  Boolean((error as Partial<MediaError> | null)?.svlBadMedia);

/**
 * Whether the layer's video, audio or image element has failed and must be reloaded. Such an element stays blank even
 * when its file is readable again.
 *
 * `taintsCanvas` returns true if the video's file can't be read any more. It returns false if only a part of the file
 * is damaged, because the video then recovers by itself.
 */
function hasFailed({ rt: { video, audio, img } }: Layer): boolean {
  if (video) return taintsCanvas(video);
  return Boolean(audio?.error || (img?.src && img.complete && !img.naturalWidth));
}

export const hasFailedLayers = (): boolean => Project.allLayers().some(hasFailed);

export const sources = {
  async checkMedia() {
    const present = Media.list().filter((item) => item.file?.size && !item.missing);
    const answers = await areReadable(present.map(({ file }) => file));
    return present.filter((_, i) => !answers[i]);
  },

  async rescueMedia(quietly) {
    const lost = await recover(await ProjectFile.checkMedia(), quietly);
    const failed = new Set(
      Project.allLayers()
        .filter(hasFailed)
        .map(({ data }) => data.mediaId),
    );
    // Layers whose media have no readable file are not reloaded: they would only fail again.
    for (const { id } of Media.list()) {
      if (failed.has(id) && !lost.some((item) => item.id === id)) Project.reinitMedia(id);
    }
    return lost;
  },
} satisfies Partial<typeof ProjectFile>;

/** Whether the project with this medium is still open. Another project may contain a medium with the same id. */
const isOpen = (item: MediaItem): boolean => Media.get(item.id) === item;

async function recoverFromDisk(item: MediaItem): Promise<boolean> {
  const known = earlierFiles.get(item);
  if (!known || known.now !== item.file || !(await readable(known.before)) || !isOpen(item)) return false;
  Media.rebind(item.id, known.before, known.before.type);
  return true;
}

async function recoverFromLibrary(
  items: readonly MediaItem[],
  quietly?: boolean,
): Promise<readonly string[]> {
  const ids = items.filter(isOpen).map(({ id }) => id);
  try {
    return (ids.length && (await App.Projects?.recoverMedia?.(ids, quietly))) || [];
  } catch (error) {
    console.warn("[Lưu] Thư viện không trả lại được media:", error);
    return [];
  }
}

/**
 * Looks for other copies of unreadable media files, first on the disk, then in the library. Returns the media for
 * which no copy was found.
 */
async function recover(lost: readonly MediaItem[], quietly?: boolean): Promise<MediaItem[]> {
  if (!lost.length) return [];
  const found = await Promise.all(lost.map(recoverFromDisk));
  const notOnDisk = lost.filter((_, i) => !found[i]);
  const inLibrary = await recoverFromLibrary(notOnDisk, quietly);
  const gone = notOnDisk.filter(({ id }) => !inLibrary.includes(id));
  if (gone.length < lost.length) {
    Project.reinitAllMedia(lost.filter((item) => !gone.includes(item)).map(({ id }) => id));
    App.emit("media:changed");
  }
  return gone;
}

/** Unreadable files for which no copy was found. Their clips keep failing, but searching once is enough. */
const filesWithoutCopy = new WeakSet<Blob>();
/** Lets only one search for copies of unreadable media files run at a time. */
const searchInTurn = takingTurns();

// A memory card may be pulled out at any time, even during playback. Its clips then continue from copies of the files,
// if there are any. The search for copies waits while a project file is being saved or opened, during an export (`turn`
// returns "no"), and while the user draws.
App.on("media:gone", ({ id }) => {
  const file = Media.get(id)?.file;
  void searchInTurn(async () => {
    while (ProjectFile.turn() === "no" || Viewer.toolActive()) await pause();
    // Several clips often fail together, and one call of `rescueMedia` replaces the files of all of them. So there is
    // nothing to do if the file was already replaced, or if no copy of it was found.
    if (!file || Media.get(id)?.file !== file || filesWithoutCopy.has(file)) return;
    for (const item of await ProjectFile.rescueMedia()) if (item.file) filesWithoutCopy.add(item.file);
  });
});

// Files are often moved or deleted while the user works in another program. When the user comes back, look for other
// copies of the missing media files. Otherwise their clips would stay black until the next save.
//
// Nothing is done while the user draws or plays, or while a project file is being saved: `turn` doesn't return "yes"
// then.
window.addEventListener("focus", async () => {
  if (ProjectFile.turn() === "yes") await ProjectFile.rescueMedia();
});

export const namesOf = (media: readonly { name: string }[]): string =>
  someOf(media.map(({ name }) => `"${name}"`));

export function mediaError(lost: readonly MediaItem[]): MediaError {
  const names = namesOf(lost);
  const message =
    `Tệp gốc của ${lost.length} media (${names}) đã bị xoá hoặc di chuyển nên không đọc ` +
    "được. Hãy chép tệp đó về lại chỗ cũ, hoặc xoá media đó khỏi dự án rồi Lưu lại.";
  return Object.assign(new Error(message), { svlBadMedia: true as const });
}

/**
 * Makes the program read all media from the project file that was just saved. Some media may have been read from the
 * old version of this file, which the save has overwritten.
 *
 * `filesBefore`: each medium's file when the save began, by media id. A medium that was linked to another file during
 * the save keeps the new file.
 */
export function readFrom(
  file: File,
  built: BuiltPackage,
  filesBefore: ReadonlyMap<string, Blob | undefined>,
): void {
  const crcs = new Map(built.entries.map(({ name, crc }) => [name, crc]));
  for (const { id, name, offset, size, mime } of built.mediaEntries) {
    const item = Media.get(id);
    const before = item?.file;
    if (!before || before !== filesBefore.get(id)) continue;
    Media.rebind(id, file.slice(offset, offset + size, mime), mime);
    noteParts([item], file.name);
    checksums.set(item.file!, crcs.get(name)!);
    earlierFiles.set(item, { now: item.file!, before: originalOf(item, before) });
  }
  if (built.mediaEntries.length) Project.reinitAllMedia();
}

/**
 * Returns the original file of a medium, for example the film that the user imported. After a save the medium is read
 * from the project file, and `earlierFiles` remembers the original.
 */
function originalOf(item: MediaItem, file: Blob): Blob {
  const known = earlierFiles.get(item);
  return known?.now === file ? known.before : file;
}
