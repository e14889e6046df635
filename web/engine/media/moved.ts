/** Maps each file that a save has replaced to the new file with the same content. */
export const movedFiles = new WeakMap<Blob, Blob>();

/**
 * Returns the file from which to read the content of `file` now. Saving a project may replace `file` by a new one
 * with the same content. So long reads call this function before each part.
 */
export function currentFile(file: Blob): Blob {
  const next = movedFiles.get(file);
  return next ? currentFile(next) : file;
}
