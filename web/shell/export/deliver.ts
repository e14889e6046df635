import { App } from "../../core/app";
import type { ExportResult } from "../../core/defs";
import { extensionOf } from "../../core/formats";
import { reasonOf } from "../../core/reasons";
import { util } from "../../core/util";
import { UI } from "../../ui/api";
import { SaveTarget, type SaveTargetChoice } from "../files/api";
import type { ExportPlace } from "./api";
import { exportName } from "./media";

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

interface Question {
  title: string;
  text: string;
  hint: string;
  /** Label of the button that opens the dialog for saving. */
  choose: string;
  /** The button can be clicked only when this has resolved. */
  ready?: Promise<void>;
}

/** Lets the user click before the dialog for saving opens: browsers show it only then. Returns false if the user refuses. */
function askForClick({ title, text, hint, choose, ready }: Question): Promise<boolean> {
  return new Promise((resolve) => {
    const agree = (close: () => void) => {
      resolve(true);
      close();
    };
    const { el } = UI.dialog({
      title,
      width: 480,
      modal: true,
      content: [util.h("p", { text }), util.h("p", { class: "hint", text: hint })],
      buttons: [{ label: "Bỏ tệp vừa xuất" }, { label: choose, primary: true, run: agree }],
      onClose: () => resolve(false),
    });
    const button = el.querySelector<HTMLButtonElement>(".btn.primary")!;
    button.disabled = Boolean(ready);
    void ready?.then(() => {
      button.disabled = false;
    });
  });
}

/**
 * Asks the user for a place for an exported file. Returns "give up" if the user doesn't want to keep the file. Returns
 * null if this browser has no dialog for saving; the file must then be downloaded.
 */
async function askForPlace(name: string, ext: string, question: Question): Promise<Place | "give up"> {
  while (await askForClick(question)) {
    const chosen = await SaveTarget.pick(name, ext);
    if (chosen !== "cancel") return chosen;
  }
  return "give up";
}

const otherPlace = (name: string, ext: string, reason: string) =>
  askForPlace(name, ext, {
    title: "Chưa ghi được tệp",
    text: `Không ghi được "${name}": ${reason}.`,
    hint: "Tệp vừa xuất vẫn còn nguyên — hãy chọn nơi khác để lưu.",
    choose: "Chọn nơi khác...",
  });

const firstPlace = (name: string, ext: string) =>
  askForPlace(exportName(name), ext, {
    title: "Đã xuất xong",
    text: `Hãy chọn nơi lưu "${name}".`,
    hint: "Chọn được ngay khi thư viện đã chép xong media của dự án.",
    choose: "Chọn nơi lưu...",
    ready: App.Projects?.untilAllCopied(),
  });

/**
 * Saves an exported file. Since the export may have taken hours, a failure doesn't lose the file: the user can choose
 * another place until saving succeeds or the user gives up.
 */
export async function deliver(
  made: ExportResult,
  blob: Blob,
  name: string,
  { target, chosenLater }: ExportPlace,
): Promise<ExportResult> {
  const first = chosenLater ? await firstPlace(name, extensionOf(name)) : target;
  if (first === "give up") return { ...made, cancelled: true };
  let place = first;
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
