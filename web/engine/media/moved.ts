/** Maps each file that a save has replaced to the new file with the same content. */
export const movedFiles = new WeakMap<Blob, Blob>();

/**
 * Returns the file from which the content of `file` can be read now. Saving a project may replace `file` by a new
 * file with the same content. Code that reads a file in several parts must call this function before each part.
 */
export function currentFile(file: Blob): Blob {
  const next = movedFiles.get(file);
  return next ? currentFile(next) : file;
}

/**
 * For media on the user's disk: the name of the project file that contains the medium, or null if it is a file of its own,
 * as the user has imported it. Saving a project replaces only project files. Media in the library or in memory aren't listed.
 */
export const containers = new WeakMap<Blob, string | null>();

/**
 * Notes that `copy` is read from the same project file as `file`. Call this for each new object with the content of
 * `file`.
 */
export function inSameContainer<T extends Blob>(copy: T, file: Blob): T {
  const container = containers.get(file);
  if (container !== undefined) containers.set(copy, container);
  return copy;
}
