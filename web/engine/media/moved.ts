/** Maps each file that a save has replaced to the new file with the same content. */
export const movedFiles = new WeakMap<Blob, Blob>();

/**
 * Returns the file from which the content of `file` can be read now. Saving a project may replace `file` by a new
 * file with the same content. Code that reads a file in several parts must call this function before each part.
 */
export function currentFile(file: Blob): Blob {
  let current = file;
  // The entries should never form a circle. If they do, stop after one round: the program must go on reading and saving.
  const passed = new Set([file]);
  for (let next = movedFiles.get(file); next && !passed.has(next); next = movedFiles.get(next)) {
    passed.add(next);
    current = next;
  }
  return current;
}

/** Something that contains media and may be replaced or deleted: a project file, or a project of the library. */
export interface Container {
  /** Name of the project file. Saving a project replaces such files. */
  file?: string;
  /** Id of the project in the library. Deleting this project deletes its copies of media. */
  project?: string;
}

/**
 * For each medium: the project file or stored project that contains it, or null if the medium is a separate file that
 * the user has imported. Media in memory aren't listed.
 */
export const containers = new WeakMap<Blob, Container | null>();

/**
 * Call this after creating another file object (`copy`) with the content of `file`. Notes that both are read from the
 * same project file, because a save that replaces the project file must know this.
 */
export function noteSameContainer<T extends Blob>(copy: T, file: Blob): T {
  const container = containers.get(file);
  if (container !== undefined) containers.set(copy, container);
  return copy;
}
