/**
 * A picture on its way out of the document. Whoever packs the document takes its file and leaves a reference; a
 * document that is written as plain text holds it as a data address, at the price of encoding it on the spot.
 */
export interface SavedPicture {
  /** The picture as it is now. */
  file(): Promise<Blob>;
  toJSON(): string;
}

export const isSavedPicture = (value: unknown): value is SavedPicture =>
  typeof (value as SavedPicture | null)?.file === "function";
