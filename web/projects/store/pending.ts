/** Knows the media files that are still to be copied into the library, and from where each of them can be read now. */
import { App } from "../../core/app";
import { Media } from "../../engine/media/api";
import { containers, currentFile, movedFiles } from "../../engine/media/moved";
import { type LibraryMediaRecord, Projects } from "./api";
import { isWritten, session } from "./session";
import { mediaIdOf } from "./store";

/** A media file that is still to be copied into the library, although the stored document already names it. */
export interface PendingFile {
  project: string;
  key: string;
  /** The file's name in messages to the user. */
  name: string;
  record: LibraryMediaRecord;
  /**
   * Why the last attempt to copy this file failed. "lost": the original file can't be read, for example because its
   * memory card was removed.
   */
  fault?: "lost" | "other" | undefined;
  error?: unknown;
  /**
   * How often the program has tried to copy this file. Each attempt may read gigabytes in vain, so the delay before
   * the next attempt grows.
   */
  attempts: number;
  /** The program doesn't try again to copy the file before this time (as told by `performance.now()`). */
  nextAt: number;
}

export const pendingFile = (
  project: string,
  key: string,
  name: string,
  record: LibraryMediaRecord,
): PendingFile => ({
  project,
  key,
  name,
  record,
  attempts: 0,
  nextAt: 0,
});

/** The files that are still to be copied, by their media keys. */
export const pending = new Map<string, PendingFile>();

/** Returns the files that are still to be copied, of one project or (without an argument) of all projects. */
export const pendingFiles = (project?: string | null): PendingFile[] =>
  [...pending.values()].filter((one) => project === undefined || one.project === project);

/** Whether the library contains every change of the open project and all of its files. */
export const isStored = (): boolean => isWritten() && !pendingFiles(Projects.current).length;

export const sizeOf = (files: readonly PendingFile[]): number =>
  files.reduce((sum, { record }) => sum + record.size, 0);

/**
 * Returns the file from which the project reads a medium now. After the project was saved to a file, this is the medium
 * inside that file, and the original (`record.blob`) may be gone.
 */
export function presentFile({ project, key, record }: PendingFile): Blob {
  const id = mediaIdOf(key);
  const isOpen = Projects.current === project && !session.replaced.has(id);
  const now = (isOpen && Media.get(id)?.file) || currentFile(record.blob);
  return now.size === record.size ? now : record.blob;
}

/**
 * Whether this is the file that the user has imported, not a part of a project file. Saves never replace such a file,
 * so they needn't interrupt its copying.
 */
export const isOriginal = (file: Blob): boolean => containers.get(file) === null;

// After a save, the user may remove the original media and open another project. So note from which files the media
// that are still to be copied can be read then.
App.on("project:saved", () => {
  for (const one of pendingFiles(Projects.current)) {
    const { blob } = one.record;
    const now = presentFile(one);
    if (currentFile(now) !== currentFile(blob)) movedFiles.set(blob, now);
  }
});
