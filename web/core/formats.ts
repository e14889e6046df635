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
