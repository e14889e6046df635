import { App } from "../../../core/app";
import { type Delivery, deliveries, type HandOver } from "../../../core/deliveries";
import { util } from "../../../core/util";
import { isCancel } from "../../../shell/files/allowed";
import { UI } from "../../../ui/api";
import { typeFirst } from "../../../ui/dialog";
import { PWA } from "../offline-api";

const MAX_NAME_CHARS = 120;
const HINT =
  'Lưu vào Tệp / Chia sẻ: chọn "Lưu vào Tệp" (iCloud Drive, Trên iPad) hoặc AirDrop. Tải xuống: tệp vào thư mục Tải về của ' +
  "Safari (ứng dụng Tệp).";

const fileOf = (blob: Blob, name: string) =>
  new File([blob], name, { type: blob.type || "application/octet-stream" });
const shares = (files: File[]): boolean => navigator.canShare?.({ files }) ?? false;

export const naming = {
  fileName(base: string, ext: string): string {
    const text = base.trim();
    const own = text.replace(/^\.+/, "");
    return (own || !text ? util.safeName(own).slice(0, MAX_NAME_CHARS) : "tep") + ext;
  },

  async share(blob: Blob, name: string): Promise<true> {
    const files = [fileOf(blob, name)];
    if (!shares(files)) throw new Error("Trình duyệt không hỗ trợ chia sẻ tệp");
    await navigator.share({ files, title: name });
    return true;
  },
};

/**
 * Opens the share dialog. If sharing fails, `next` saves the file instead. Resolves with null if the user closes the
 * dialog.
 */
async function shareOr(next: HandOver, blob: Blob, name: string): Promise<Delivery | null> {
  try {
    await PWA.share(blob, name);
    return { via: "share", name };
  } catch (error) {
    return isCancel(error) ? null : next(blob, name);
  }
}

/**
 * Asks for a file name, and whether to share or download the file. Resolves with null if the user closes the dialog.
 */
function ask(blob: Blob, given: string, next: HandOver): Promise<Delivery | null> {
  const [, base = "", ext = ""] = /^(.*?)(\.[a-z0-9]{1,6})?$/is.exec(given) ?? [];
  const sharing = shares([fileOf(blob, given)]);
  const input = util.h("input", {
    class: "f-input",
    type: "text",
    value: base || "tep",
    autocomplete: "off",
    autocapitalize: "off",
    spellcheck: false,
    onfocus: () => input.select(),
    onkeydown: (event: KeyboardEvent) => event.stopPropagation(),
  });
  return new Promise((resolve, reject) => {
    let busy = false;
    const run = (deliver: (name: string) => Promise<Delivery | null>) => async (close: () => void) => {
      if (busy) return;
      busy = true;
      try {
        // Call `deliver` directly in the click handler, because browsers open the share dialog only in response to a
        // click.
        const delivered = await deliver(PWA.fileName(input.value, ext));
        // If the user closed the share dialog, this dialog stays open. Otherwise a film that took an hour to export
        // could be lost.
        if (delivered) {
          resolve(delivered);
          close();
        }
      } catch (error) {
        reject(error);
        close();
      }
      busy = false;
    };
    const download = (name: string) => next(blob, name);
    const dialog = UI.dialog({
      title: "Lưu tệp",
      width: 460,
      content: [
        UI.row("Tên tệp", [input, util.h("b", { text: ext })]),
        util.h("p", { text: util.fmtBytes(blob.size) }),
        util.h("p", { class: "hint", text: HINT }),
      ],
      buttons: [
        { label: "Tải xuống", run: run(download) },
        {
          label: sharing ? "Lưu vào Tệp / Chia sẻ…" : "Lưu vào Tệp",
          primary: true,
          run: run(sharing ? (name) => shareOr(next, blob, name) : download),
        },
      ],
      // A touch beside the dialog doesn't close it. Otherwise, a file that isn't saved yet, such as an exported film,
      // could be lost.
      canClose: (reason) => reason !== "overlay",
      onClose: () => resolve(null),
    });
    // While a project is being saved, a progress box covers the page and its dialogs. This class puts the dialog in
    // front of the progress box.
    dialog.el.parentElement?.classList.add("save-over");
    typeFirst(dialog, input);
  });
}

deliveries.add({
  id: "save-dialog",
  order: 10,
  async deliver(blob, name, next) {
    if (!App.Touch?.on) return next(blob, name);
    App.emit("ipad:download", { name, size: blob.size });
    const delivered = await ask(blob, name, next);
    if (delivered) App.emit("ipad:saved", { name: delivered.name });
    return delivered;
  },
});
