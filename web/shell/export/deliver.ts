import { App } from "../../core/app";
import type { ExportResult } from "../../core/defs";
import { extensionOf } from "../../core/formats";
import { reasonOf } from "../../core/reasons";
import { util } from "../../core/util";
import { SaveTarget, type SaveTargetChoice } from "../files/api";
import type { ExportPlace } from "./api";
import { exportName } from "./media";
import { firstPlace, otherPlace } from "./place";

async function write(result: ExportResult, blob: Blob, name: string, target: SaveTargetChoice) {
  // If a media file of the project is called `target.name`, `exportName` returns another name. The export may then
  // replace this media file, so wait until the library has copied it.
  if (exportName(target.name) !== target.name) await App.Projects?.untilAllCopied();
  await SaveTarget.write(target, blob);
  const ext = extensionOf(name);
  const other = ext && ext.toLowerCase() !== target.ext;
  const notes = [result.info, other && `(Lưu ý: tệp thật là .${ext})`];
  return { ...result, savedTo: target.name, saveError: undefined, info: notes.filter(Boolean).join(" ") };
}

async function download(result: ExportResult, blob: Blob, name: string): Promise<ExportResult> {
  const download = await util.download(blob, name);
  if (!download) return { ...result, cancelled: true };
  return download.via === "download" ? result : { ...result, savedTo: download.name };
}

/**
 * Saves an exported file. Since the export may have taken hours, a failure doesn't lose the file: the user can choose
 * another place until saving succeeds or the user gives up.
 */
export async function deliver(
  exported: ExportResult,
  blob: Blob,
  name: string,
  { target, chosenLater }: ExportPlace,
): Promise<ExportResult> {
  const chosen = chosenLater ? await firstPlace(blob, name) : target;
  if (chosen === "refuse") return { ...exported, cancelled: true };
  if (chosen === "downloaded") return exported;
  let place = chosen;
  let result = exported;
  for (;;) {
    try {
      return await (place ? write(result, blob, name, place) : download(result, blob, name));
    } catch (error) {
      console.warn("[Lưu] ghi tệp lỗi:", error);
      if (place) await SaveTarget.discard(place);
      const saveError = reasonOf(error);
      result = { ...result, saveError };
      const next = await otherPlace(place?.name ?? name, place?.ext ?? extensionOf(name), saveError);
      if (typeof next === "string") return { ...result, cancelled: true };
      place = next;
    }
  }
}
