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

/** Files that the user has imported. They aren't part of a project file, so saving a project never replaces them. */
export const originals = new WeakSet<Blob>();
