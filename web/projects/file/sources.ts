import { App } from "../../core/app";
import type { Layer, MediaItem } from "../../core/records";
import { someOf } from "../../core/text";
import { takingTurns } from "../../core/turns";
import { isForeign } from "../../engine/exact-picture";
import { Media } from "../../engine/media/api";
import { readable } from "../../engine/media/damage";
import { Project } from "../../model/project/api";
import { Viewer } from "../../panels/viewer/api";
import { type BuiltPackage, ProjectFile } from "./api";
import { checksums } from "./media-entry";

/** Milliseconds between two checks whether media can be replaced now. */
const RETRY_MS = 300;
const pause = () => new Promise((resolve) => setTimeout(resolve, RETRY_MS));

/** Looking at hundreds of files at once would hold the page. */
const AT_ONCE = 4;

/**
 * After a save the media are read from the package. When that file is moved or deleted, the files that they were
 * read from before may still be there.
 */
const earlier = new WeakMap<MediaItem, { now: Blob; before: Blob }>();

/** A medium's file cannot be read, so another place for the project would not help. */
export interface MediaError extends Error {
  svlBadMedia: true;
}

export const isMediaError = (error: unknown): error is MediaError =>
  Boolean((error as Partial<MediaError> | null)?.svlBadMedia);

/**
 * An element that has failed once shows nothing any more, also when its file is back. A film that has only met a damaged
 * place goes on by itself.
 */
function hasFailed({ rt: { video, audio, img } }: Layer): boolean {
  if (video) return isForeign(video);
  return Boolean(audio?.error || (img?.src && img.complete && !img.naturalWidth));
}

export const sources = {
  async checkMedia() {
    const present = Media.list().filter((item) => item.file?.size && !item.missing);
    const answers: boolean[] = [];
    for (let at = 0; at < present.length; at += AT_ONCE) {
      const some = present.slice(at, at + AT_ONCE);
      answers.push(...(await Promise.all(some.map(({ file }) => readable(file!)))));
    }
    return present.filter((_, i) => !answers[i]);
  },

  async rescueMedia() {
    const lost = await recover(await ProjectFile.checkMedia());
    const failed = new Set(
      Project.allLayers()
        .filter(hasFailed)
        .map(({ data }) => data.mediaId),
    );
    // Those without a file would only fail again.
    for (const { id } of Media.list()) {
      if (failed.has(id) && !lost.some((item) => item.id === id)) Project.reinitMedia(id);
    }
    return lost;
  },
} satisfies Partial<typeof ProjectFile>;

/** Another project, with media of the same ids, may have been opened meanwhile. */
const isOpen = (item: MediaItem): boolean => Media.get(item.id) === item;

async function recoverFromDisk(item: MediaItem): Promise<boolean> {
  const known = earlier.get(item);
  if (!known || known.now !== item.file || !(await readable(known.before)) || !isOpen(item)) return false;
  Media.rebind(item.id, known.before, known.before.type);
  return true;
}

async function recoverFromLibrary(items: readonly MediaItem[]): Promise<readonly string[]> {
  const ids = items.filter(isOpen).map(({ id }) => id);
  try {
    return (ids.length && (await App.Projects?.recoverMedia?.(ids))) || [];
  } catch (error) {
    console.warn("[Lưu] Thư viện không trả lại được media:", error);
    return [];
  }
}

/** Gives unreadable media another copy of their files, where there is one; answers those without. */
async function recover(lost: readonly MediaItem[]): Promise<MediaItem[]> {
  if (!lost.length) return [];
  const found = await Promise.all(lost.map(recoverFromDisk));
  const still = lost.filter((_, i) => !found[i]);
  const given = await recoverFromLibrary(still);
  const gone = still.filter(({ id }) => !given.includes(id));
  if (gone.length < lost.length) {
    Project.reinitAllMedia(lost.filter((item) => !gone.includes(item)).map(({ id }) => id));
    App.emit("media:changed");
  }
  return gone;
}

/** Files that are gone and have no copy. Their clips fail again and again, but one search is enough. */
const withoutCopy = new WeakSet<Blob>();
const inTurn = takingTurns();

// A memory card may be pulled out at any moment, also during playback. Its clips then go on from the copies.
App.on("media:gone", ({ id }) => {
  const file = Media.get(id)?.file;
  void inTurn(async () => {
    while (ProjectFile.turn() === "no" || Viewer.toolActive()) await pause();
    // Several clips may fail together. The search for the first one has replaced the files of all.
    if (!file || Media.get(id)?.file !== file || withoutCopy.has(file)) return;
    for (const item of await ProjectFile.rescueMedia()) if (item.file) withoutCopy.add(item.file);
  });
});

// Files are moved and deleted in other windows. Until the next save, clips that are read from there would stay dark.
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
 * From now on the media lie in the written file: what was read from its former content would give other bytes.
 * `read` holds the files as they went into the package; a medium that was given another one since keeps it.
 */
export function readFrom(file: Blob, built: BuiltPackage, read: ReadonlyMap<string, Blob | undefined>): void {
  const crcs = new Map(built.entries.map(({ name, crc }) => [name, crc]));
  for (const { id, name, offset, size, mime } of built.mediaEntries) {
    const item = Media.get(id);
    const before = item?.file;
    if (!before || before !== read.get(id)) continue;
    Media.rebind(id, file.slice(offset, offset + size, mime), mime);
    checksums.set(item.file!, crcs.get(name)!);
    earlier.set(item, { now: item.file!, before: originalOf(item, before) });
  }
  if (built.mediaEntries.length) Project.reinitAllMedia();
}

/** Saved once more, a medium still came from where it was before the first save. */
function originalOf(item: MediaItem, file: Blob): Blob {
  const known = earlier.get(item);
  return known?.now === file ? known.before : file;
}
