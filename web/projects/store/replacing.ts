/** Keeps project files from being replaced while other projects still need the media in them. */
import type { ProjectsApi } from "../../core/ports";
import { Media } from "../../engine/media/api";
import { sameBytes } from "../../engine/media/arrivals";
import { containers, movedFiles } from "../../engine/media/moved";
import { isSameFileName } from "../../shell/files/free-name";
import { Projects } from "./api";
import { untilOthersHave } from "./copying";
import { pendingFiles, presentFile } from "./pending";
import { archiveAt } from "./source";
import { continueCopying } from "./stored-files";

export const replacing = {
  async mayReplace(target, signal) {
    const { current } = Projects;
    await continueCopying(target.name);
    // Films that other projects still have to copy from `target` would be lost if it was replaced. A film only notes
    // the name of its project file, and files in other folders may have the same name. So `target` must also contain a
    // file of the film's size.
    const isNamed = (film: Blob) => isSameFileName(containers.get(film)?.file ?? "", target.name);
    const others = pendingFiles().filter(({ project }) => project !== current);
    const films = others.map(presentFile).filter(isNamed);
    if (!films.length) return true;
    const sizes = [...((await archiveAt(target))?.entries.values() ?? [])].map(({ size }) => size);
    // The new file will contain the films of the open project. Other projects that use the same films can then read
    // them from the new file.
    const own = Media.list().flatMap(({ file }) => file ?? []);
    for (const film of films)
      for (const file of own) if (film !== file && (await sameBytes(film, file))) movedFiles.set(film, file);
    const isInside = (film: Blob) =>
      isNamed(film) && sizes.includes(film.size) && !own.includes(film as File);
    return !(await untilOthersHave(current, isInside, signal)).length;
  },
} satisfies Partial<ProjectsApi>;
