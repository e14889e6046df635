import { App } from "../../core/app";
import { replaceMediaFile } from "../../engine/replace-file";
import { SaveTarget, type SaveTargetChoice } from "../../shell/files/api";
import type { ProjectTarget } from "./api";
import { fileOf } from "./on-disk";

const choiceOf = (target: ProjectTarget): SaveTargetChoice =>
  "native" in target ? target : { handle: target, name: target.name, ext: App.Formats.projectExt };

/**
 * Writes a project file. `onWritten` receives the written file. All media files stay closed until `onWritten`
 * returns, because media may be read from the file that is being overwritten.
 */
export const writeTo = (
  target: ProjectTarget,
  blob: Blob,
  onProgress: (fraction: number) => void,
  onWritten: (file: File) => void,
): Promise<void> =>
  SaveTarget.write(choiceOf(target), blob, onProgress, (last) =>
    replaceMediaFile(async () => {
      await last();
      onWritten(await fileOf(target));
    }),
  );

/** Deletes the empty file that the browser's file dialog creates before anything is written. */
export const removeEmpty = (target: ProjectTarget): Promise<void> => SaveTarget.discard(choiceOf(target));
