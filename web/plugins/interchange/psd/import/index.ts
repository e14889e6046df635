/*
 * Takes a PSD file from reading to finished clips: the document is flattened into pictures, the
 * user chooses options, the pictures become media items, and these go to the destination as
 * separate layers or as one nested composition. If the dialog is cancelled, no items are made. A
 * second entry point builds a nested composition from PSD items that a media group already holds.
 */
import { App } from "../../../../core/app";
import type { MediaItem } from "../../../../core/records";
import { Media } from "../../../../engine/media/api";
import { currentDestination, type Destination } from "../../../../model/moment";
import { UI } from "../../../../ui/api";
import { dragsEnded } from "../../../../ui/drag";
import type { PsdImportApi, PsdImportOptions } from "../../psd-api";
import { askImportOptions } from "./dialog";
import { groupFor, jobsFor, makeItems } from "./items";
import { lossMessage } from "./lost";
import { placeComp, placeLayers } from "./place";
import { groupsIn, hasComposite, picturesIn, readDocument, uniqueNames } from "./read";

const NO_COMPOSITE = 'PSD không có ảnh gộp (lưu PSD với "Tương thích tối đa").';
/** Minimum length in seconds of the new clips. If the composition ends earlier, it becomes longer. */
const MIN_CLIP_SECONDS = 0.5;
const DEFAULT_CLIP_SECONDS = 5;

async function place(
  items: MediaItem[],
  file: File,
  options: PsdImportOptions,
  destination: Destination,
): Promise<void> {
  // `items` must not be empty. The items of one import carry the same document size, so the first
  // one is enough.
  const { psdW, psdH } = items[0]!.psd!;
  const placing = { ...options, psdW, psdH, destination };
  if (!options.asComp) {
    await dragsEnded();
    if (placeLayers(items, placing)) UI.toast(`Đã nhập PSD: ${items.length} lớp ảnh`, "ok");
    return;
  }
  const rigged = await placeComp(items, file.name, placing);
  // Null means that the destination no longer exists, while an empty string means only that there
  // is no rig report. A plain truth test would mix them up.
  if (rigged === null) return;
  const importedText = `Đã nhập PSD thành 1 bố cục (${items.length} lớp) - nhấp đúp lớp comp để mở`;
  UI.toast(rigged ? `${rigged} — Nhân vật > Chuyển động mẫu / Lưu vào thư viện` : importedText, "ok");
}

export const importing = {
  // The default destination is taken when the call starts, before the first await, so the time
  // spent on reading and the dialog doesn't change it.
  async handle(file, { signal, step, destination = currentDestination() } = {}) {
    UI.toast(`Đang đọc PSD: ${file.name}...`);
    const psd = await readDocument(file);
    const found = picturesIn(psd.children);
    const names = uniqueNames(found.map(({ name }) => name));
    const pictures = found.map((picture, i) => ({ ...picture, name: names[i]! }));
    const options = await askImportOptions({
      name: file.name,
      width: psd.width,
      height: psd.height,
      layers: pictures.length,
      hidden: pictures.filter(({ hidden }) => hidden).length,
      groups: groupsIn(psd.children),
    });
    if (!options) return;
    const composite = hasComposite(psd);
    // Without a composite, "flat" has nothing to import and stops, while "both" goes on with the
    // layers alone.
    if (options.mode !== "layers" && !composite) {
      UI.toast(NO_COMPOSITE, "warn");
      if (options.mode === "flat") return;
    }
    const group = groupFor(file.name);
    const jobs = jobsFor(psd, pictures, options, composite);
    const { items, relinked } = await makeItems(group, jobs, { signal, step });
    // If the user stopped the import, a message about the imported layers has already been shown.
    if (signal?.aborted) return;
    // One relinked item is enough to skip placing, even if other items are new.
    if (relinked.length) UI.toast(`Đã liên kết lại ${relinked.length} lớp PSD.`);
    else if (!items.length) UI.toast("PSD này không có lớp ảnh nào để nhập", "warn");
    else if (options.add) await place(items, file, options, destination);
    else UI.toast(`Đã đưa ${items.length} lớp PSD vào bảng Dự án (nhóm "${group}")`, "ok");
    const lost = options.mode === "flat" || relinked.length ? null : lossMessage(psd.children, composite);
    const again = { label: "Nhập lại...", run: () => void Media.importFiles([file]) };
    if (lost) UI.toast(lost, "warn", composite ? again : undefined);
  },

  async addGroup(group) {
    const items = Media.list().filter((item) => item.group === group && item.psd && !item.missing);
    const layers = items.filter(({ psd }) => !psd!.flat);
    if (!layers.length) {
      UI.toast("Nhóm này không có lớp PSD để thêm", "warn");
      return;
    }
    const { psdW, psdH } = layers[0]!.psd!;
    // With a 10 s composition and the playhead at 8 s, the clip gets 2 s. At 9.8 s only 0.2 s
    // remain, so it gets 5 s and the composition grows to 15 s.
    const room = App.project.comp.duration - App.state.time;
    const duration = room > MIN_CLIP_SECONDS ? room : DEFAULT_CLIP_SECONDS;
    const placing = { mode: "layers", resize: false, autoRig: true, duration, psdW, psdH } as const;
    await placeComp(layers, group, { ...placing, destination: currentDestination() });
  },
} satisfies PsdImportApi;
