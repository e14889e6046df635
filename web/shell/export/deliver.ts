import type { ExportResult } from "../../core/defs";
import { extensionOf } from "../../core/formats";
import { reasonOf } from "../../core/reasons";
import { util } from "../../core/util";
import { UI } from "../../ui/api";
import { SaveTarget, type SaveTargetChoice } from "../files/api";

type Place = SaveTargetChoice | null | undefined;

async function write(result: ExportResult, blob: Blob, name: string, target: SaveTargetChoice) {
  await SaveTarget.write(target, blob);
  const ext = extensionOf(name);
  const other = ext && ext.toLowerCase() !== target.ext;
  const notes = [result.info, other && `(Lưu ý: tệp thật là .${ext})`];
  return { ...result, savedTo: target.name, saveError: undefined, info: notes.filter(Boolean).join(" ") };
}

async function download(result: ExportResult, blob: Blob, name: string): Promise<ExportResult> {
  const given = await util.download(blob, name);
  if (!given) return { ...result, cancelled: true };
  return given.via === "download" ? result : { ...result, savedTo: given.name };
}

function askAgain(name: string, reason: string): Promise<boolean> {
  return new Promise((resolve) => {
    const choose = (close: () => void) => {
      resolve(true);
      close();
    };
    UI.dialog({
      title: "Chưa ghi được tệp",
      width: 480,
      modal: true,
      content: [
        util.h("p", { text: `Không ghi được "${name}": ${reason}.` }),
        util.h("p", { class: "hint", text: "Tệp vừa xuất vẫn còn nguyên — hãy chọn nơi khác để lưu." }),
      ],
      buttons: [{ label: "Bỏ tệp vừa xuất" }, { label: "Chọn nơi khác...", primary: true, run: choose }],
      onClose: () => resolve(false),
    });
  });
}

/**
 * Asks the user for another place after an exported file couldn't be saved. Returns "give up" if the user doesn't
 * want to keep the file. Returns null if this browser has no dialog for saving; the file must then be downloaded.
 */
async function otherPlace(name: string, ext: string, reason: string): Promise<Place | "give up"> {
  while (await askAgain(name, reason)) {
    const chosen = await SaveTarget.pick(name, ext);
    if (chosen !== "cancel") return chosen;
  }
  return "give up";
}

/**
 * Saves an exported file. Since the export may have taken hours, a failure doesn't lose the file: the user can choose
 * another place until saving succeeds or the user gives up.
 */
export async function deliver(
  made: ExportResult,
  blob: Blob,
  name: string,
  target: Place,
): Promise<ExportResult> {
  let place = target;
  let result = made;
  for (;;) {
    try {
      return await (place ? write(result, blob, name, place) : download(result, blob, name));
    } catch (error) {
      console.warn("[Lưu] ghi tệp lỗi:", error);
      if (place) await SaveTarget.discard(place);
      const saveError = reasonOf(error);
      result = { ...result, saveError };
      const next = await otherPlace(place?.name ?? name, place?.ext ?? extensionOf(name), saveError);
      if (next === "give up") return { ...result, cancelled: true };
      place = next;
    }
  }
}
