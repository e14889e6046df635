/**
 * Knows the files on the user's disk that belong to the open project, and decides which name the dialog for saving
 * proposes. An existing file is proposed only if nobody loses anything when the save replaces it.
 */
import { App } from "../../core/app";
import { util } from "../../core/util";
import { Media } from "../../engine/media/api";
import { SaveTarget } from "../../shell/files/api";
import { freeName, isSameFileName } from "../../shell/files/free-name";
import { ProjectFile, type ProjectTarget } from "./api";
import { forgetContent, stateOf } from "./on-disk";

interface OwnFiles {
  /** Identifies the project to which these files belong. */
  mark: symbol;
  /** Names of the files from which the project was opened or its media were read. */
  sources: Set<string>;
  /**
   * The project's former file, to which the project is no longer saved, because the file is damaged or can't be
   * written.
   */
  givenUp: ProjectTarget | null;
}

/** The files of the project for which `ownFiles` was called last. */
let latest: OwnFiles | undefined;

function ownFiles(): OwnFiles {
  const { mark } = App.project;
  if (latest?.mark !== mark) latest = { mark, sources: new Set(), givenUp: null };
  return latest;
}

/** Remembers that the open project or some of its media are read from the file with this name. */
export const noteSource = (name: string): void => void ownFiles().sources.add(name);

/**
 * Call this if a project file can't be written, or if it is damaged and somebody may still be able to repair it. The
 * next save then asks for another file and doesn't propose this one.
 */
export function giveUp(target: ProjectTarget): void {
  ProjectFile.handle = null;
  forgetContent(target);
  noteSource(target.name);
  ownFiles().givenUp = target;
}

/**
 * Returns the last file of the open project that the program has given up (`giveUp`), because it was damaged or
 * couldn't be written; null if there is none.
 */
export const givenUpFile = (): ProjectTarget | null => ownFiles().givenUp;

/**
 * Whether the project's last file can be replaced without any loss. Browsers empty a file as soon as the user chooses
 * it for saving, so the library must contain the whole project. The desktop window only replaces it when the new file
 * is finished, so it is enough that no medium is missing.
 */
async function isExpendable(target: ProjectTarget): Promise<boolean> {
  const state = await stateOf(target);
  if (state !== "same") return state === "gone";
  if (SaveTarget.native()) return !Media.list().some(({ missing }) => missing);
  return App.Projects?.isComplete?.() === true;
}

/**
 * Returns the name that the dialog for saving proposes.
 *
 * `last`: the file to which the project was saved last, or from which it was opened, if any.
 */
export async function proposedName(last: ProjectTarget | null): Promise<string> {
  const base = last?.name.replace(/\.(kivrel|svl)$/i, "") || util.safeName(App.project.comp.name);
  const name = `${base}.${App.Formats.projectExt}`;
  if (last && isSameFileName(last.name, name) && (await isExpendable(last))) return name;
  const ofProjects = (await App.Projects?.fileNames?.()) ?? [];
  return freeName(name, [...ownFiles().sources, ...ofProjects, ...(last ? [last.name] : [])]);
}
