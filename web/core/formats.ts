/** The letters and digits after a name's last dot, as they stand; empty without any. */
export const extensionOf = (name: string): string => /\.([a-z0-9]+)$/i.exec(name)?.[1] ?? "";

/** The name of a picture without the ending of its file. */
export const withoutEnding = (name: string): string =>
  name.replace(/\.(png|jpe?g|webp|gif|bmp|svg|avif)$/i, "");

/** What a picture shows, by the name of its layer or file: without folders and the file's ending. */
export const pictureName = (name: string): string => withoutEnding(name.slice(name.lastIndexOf("/") + 1));

const endsIn =
  (...extensions: string[]) =>
  (name?: string | null): boolean => {
    const lower = (name ?? "").toLowerCase();
    return extensions.some((ext) => lower.endsWith(`.${ext}`));
  };

/** The extensions of the program's own files; the legacy ones are still read. */
export const Formats = {
  projectExt: "kivrel",
  projectLegacy: "svl",
  libExt: "kivlib",
  libLegacy: "vqlib",
  motionExt: "kivmotion",
  motionLegacy: "svlmotion",
  fxExt: "kivfx",
  fxLegacy: "svlfx",
  isProjectName: endsIn("kivrel", "svl"),
  isLibName: endsIn("kivlib", "vqlib"),
  isMotionName: endsIn("kivmotion", "svlmotion"),
  isFxName: endsIn("kivfx", "svlfx"),
};
