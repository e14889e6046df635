/**
 * A picture inside a project that is being saved. Project files store the picture as a separate file, which `file`
 * returns. If the project is written as plain JSON instead, `toJSON` encodes the picture as text, which takes longer.
 */
export interface SavedPicture {
  /** Returns the picture as an image file, as it is at the time of the call. */
  file(): Promise<Blob>;
  toJSON(): string;
}

export const isSavedPicture = (value: unknown): value is SavedPicture =>
  typeof (value as SavedPicture | null)?.file === "function";
