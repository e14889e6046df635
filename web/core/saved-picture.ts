/**
 * A picture inside a document that is being saved. When the document is packed into a project file, `file` gives a
 * separate file. When the document is written as plain text, `toJSON` encodes the picture into it, which takes
 * longer.
 */
export interface SavedPicture {
  /** Returns the picture as an image file, as it is at the time of the call. */
  file(): Promise<Blob>;
  toJSON(): string;
}

export const isSavedPicture = (value: unknown): value is SavedPicture =>
  typeof (value as SavedPicture | null)?.file === "function";
