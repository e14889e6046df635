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
    // Files in other folders may have the same name, so a film only counts as a part of `target` if `target` also
    // contains a file of the film's size.
    const isInFileWithThisName = (film: Blob) =>
      isSameFileName(containers.get(film)?.file ?? "", target.name);
    const others = pendingFiles().filter(({ project }) => project !== current);
    const films = others.map(presentFile).filter(isInFileWithThisName);
    if (!films.length) return true;
    const sizes = [...((await archiveAt(target))?.entries.values() ?? [])].map(({ size }) => size);
    // The new file will contain the films of the open project. Other projects that use the same films can read them
    // from there.
    const openProjectMedia = Media.list().flatMap(({ file }) => file ?? []);
    for (const film of films)
      for (const file of openProjectMedia)
        if (film !== file && (await sameBytes(film, file))) movedFiles.set(film, file);
    const isInside = (film: Blob) =>
      isInFileWithThisName(film) && sizes.includes(film.size) && !openProjectMedia.includes(film as File);
    return !(await untilOthersHave(current, isInside, signal)).length;
  },
} satisfies Partial<ProjectsApi>;
