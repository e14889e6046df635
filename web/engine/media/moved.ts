/** Maps a file to the one that contains its content since the last save. */
export const moved = new WeakMap<Blob, Blob>();

/**
 * Returns the file that contains the same bytes now. Long reads call this before each part, since a save may replace
 * the file.
 */
export function currentFile(file: Blob): Blob {
  const next = moved.get(file);
  return next ? currentFile(next) : file;
}
