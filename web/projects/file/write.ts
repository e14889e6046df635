import { App } from "../../core/app";
import { exchangeFile } from "../../engine/exchange";
import { SaveTarget, type SaveTargetChoice } from "../../shell/files/api";
import type { ProjectTarget } from "./api";
import { fileOf } from "./on-disk";

const choiceOf = (target: ProjectTarget): SaveTargetChoice =>
  "native" in target ? target : { handle: target, name: target.name, ext: App.Formats.projectExt };

/** Writes the package; `taken` gets the written file before anybody reads media again. */
export const writeTo = (
  target: ProjectTarget,
  blob: Blob,
  onProgress: (fraction: number) => void,
  taken: (file: File) => void,
): Promise<void> =>
  SaveTarget.write(choiceOf(target), blob, onProgress, (last) =>
    exchangeFile(async () => {
      await last();
      taken(await fileOf(target));
    }),
  );

/** The browser's dialog creates the file before anything is written. An empty one must not stay behind. */
export const removeEmpty = (target: ProjectTarget): Promise<void> => SaveTarget.discard(choiceOf(target));
