/** Returns a file name's extension without the dot, or an empty string. */
export const extensionOf = (name: string): string => /\.([a-z0-9]+)$/i.exec(name)?.[1] ?? "";

/** Removes the extension of an image file from a name. */
export const withoutEnding = (name: string): string =>
  name.replace(/\.(png|jpe?g|webp|gif|bmp|svg|avif)$/i, "");

/** Returns a file or layer name without folders and without the extension of an image file. */
export const pictureName = (name: string): string => withoutEnding(name.slice(name.lastIndexOf("/") + 1));

const endsIn =
  (...extensions: string[]) =>
  (name?: string | null): boolean => {
    const lower = (name ?? "").toLowerCase();
    return extensions.some((ext) => lower.endsWith(`.${ext}`));
  };

/** File extensions of the program's own formats. The legacy extensions are still read. */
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
