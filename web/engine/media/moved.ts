/** Maps each file that a save has replaced to the new file with the same content. */
export const movedFiles = new WeakMap<Blob, Blob>();

/**
 * Returns the file that contains the same bytes now. Long reads call this before each part, since a save may replace
 * the file.
 */
export function currentFile(file: Blob): Blob {
  const next = movedFiles.get(file);
  return next ? currentFile(next) : file;
}
