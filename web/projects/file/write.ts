import { App } from "../../core/app";
import { SaveTarget, type SaveTargetChoice } from "../../shell/files/api";
import type { ProjectTarget } from "./api";
import { fileOf } from "./on-disk";

const choiceOf = (target: ProjectTarget): SaveTargetChoice =>
  "native" in target ? target : { handle: target, name: target.name, ext: App.Formats.projectExt };

/** Writes the package; answers the written file, from which the media can be read. */
export async function writeTo(
  target: ProjectTarget,
  blob: Blob,
  onProgress: (fraction: number) => void,
): Promise<File> {
  await SaveTarget.write(choiceOf(target), blob, onProgress);
  return fileOf(target);
}

/** The browser's dialog creates the file before anything is written. An empty one must not stay behind. */
export const removeEmpty = (target: ProjectTarget): Promise<void> => SaveTarget.discard(choiceOf(target));
