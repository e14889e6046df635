/** Where the content of a file lies since a save has put its medium into another one. */
export const moved = new WeakMap<Blob, Blob>();

/** The file that holds the same bytes now. Whoever reads for long asks before each piece. */
export function whereNow(file: Blob): Blob {
  const next = moved.get(file);
  return next ? whereNow(next) : file;
}
