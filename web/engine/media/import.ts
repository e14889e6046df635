import { App } from "../../core/app";
import type { FileHandlerDef } from "../../core/defs";
import { reasonOf } from "../../core/reasons";
import type { MediaItem } from "../../core/records";
import { isSameName } from "../../core/text";
import type { CompItem, MediaKind } from "../../model/media-item";
import { Project } from "../../model/project/api";
import { UI } from "../../ui/api";
import { dragsEnded } from "../../ui/drag";
import { startJob } from "../../ui/job";
import { releaseAddress } from "./address";
import { adviceFor } from "./advice";
import { type ImportOptions, Media, type MediaApi } from "./api";
import { readable } from "./damage";
import { withEnding } from "./ending";
import { FileReaderAhead, withNewFile } from "./file-reader";
import { tellRefused, withRefusals } from "./running-import";
import { offerSounds } from "./sound-alone";
import { trueKindOf } from "./true-kind";

/**
 * Maximum size, in bytes, of JSON files that are read to find out their format. Larger ones can't be imported anyway.
 */
const MAX_JSON_BYTES = 1 << 26;

/** Milliseconds between updates of the media list during an import. In large projects, each one takes a while. */
const LIST_INTERVAL_MS = 1000;

type Imported = MediaItem | CompItem;

const isCompItem = (result: unknown): result is CompItem => {
  const item = result as Partial<CompItem> | null | undefined;
  return item?.kind === "comp" && Boolean(item.compId);
};

/**
 * Returns the library item whose missing file the user has just imported. Among several items with the same name, the
 * one with the same file size is preferred.
 *
 * An item whose file has become unreadable since the project was opened isn't marked as missing yet. It is returned
 * only if the sizes match.
 */
export async function missingMediumFor(
  file: File,
  isNamed: (item: MediaItem) => boolean,
): Promise<MediaItem | undefined> {
  const named = Media.list().filter(isNamed);
  const missingItems = named.filter(({ missing }) => missing);
  const sameSize = ({ size }: MediaItem) => size === file.size;
  const known = missingItems.find(sameSize);
  if (known) return known;
  for (const item of named.filter(sameSize)) if (item.file && !(await readable(item.file))) return item;
  return missingItems[0];
}

/** Gives a library item its new file, and discards everything made from the old one. */
function replaceFile(item: MediaItem, loadedItem: MediaItem): void {
  releaseAddress(item);
  Object.assign(item, loadedItem);
  App.emit("media:replaced", { id: item.id });
  Project.reinitMedia(item.id);
}

async function importMedium(
  file: File,
  kind: MediaKind,
  items: typeof Media.items,
  { signal, reader = new FileReaderAhead([]) }: ImportOptions = {},
): Promise<MediaItem | undefined> {
  // A sound can't replace a missing film, whose clips would lose their pictures.
  const isFor = (item: MediaItem) =>
    isSameName(item.name, file.name) && !(item.kind === "video" && kind === "audio");
  const missingItem = await missingMediumFor(file, isFor);
  const { id, name } = missingItem ?? { id: `m${++Media._n}`, name: file.name };
  const loadedItem = await reader.read(file, kind);
  if (!loadedItem) return undefined;
  Object.assign(loadedItem, { id, name });
  // While the file was being read, the user may have opened another project or cancelled the import.
  if (
    signal?.aborted ||
    items !== Media.items ||
    (missingItem && Media.get(missingItem.id) !== missingItem)
  ) {
    URL.revokeObjectURL(loadedItem.url ?? "");
    return undefined;
  }
  if (missingItem) {
    replaceFile(missingItem, loadedItem);
    UI.toast(`Đã liên kết lại: ${missingItem.name}`);
  } else Media.items.set(loadedItem.id, loadedItem);
  const item = missingItem ?? loadedItem;
  if (kind === "video") Media._checkAudio(item);
  return item;
}

/** Returns the value of the field `format` in a JSON file, or undefined for other files. */
async function formatOf(file: File): Promise<unknown> {
  if (!/\.json$/i.test(file.name) || file.size > MAX_JSON_BYTES) return undefined;
  try {
    return JSON.parse(await file.text())?.format;
  } catch {
    return undefined;
  }
}

async function handlerOf(file: File): Promise<FileHandlerDef | undefined> {
  const { fileHandlers } = App.reg;
  const format = await formatOf(file);
  const named = fileHandlers.registered().find((one) => one.format && one.format === format);
  return named ?? (fileHandlers.first((one) => one.test(file) && one) || undefined);
}

async function importAll(given?: Iterable<File> | null, options?: ImportOptions): Promise<Imported[]> {
  const { items } = Media;
  const stopped = new AbortController();
  const { signal } = stopped;
  const job = startJob("Đang nhập", () => stopped.abort());
  const files = await Promise.all([...(given ?? [])].map(withEnding));
  const imported: Imported[] = [];
  const givenUp = new Promise<undefined>((done) => signal.addEventListener("abort", () => done(undefined)));
  const reader = new FileReaderAhead(files);
  let listedAt = performance.now();
  try {
    for (const [i, file] of files.entries()) {
      // The project was closed meanwhile, so the remaining files aren't imported.
      if (signal.aborted || items !== Media.items) break;
      const name = `tệp ${i + 1} / ${files.length}: ${file.name}`;
      const step = (text: string, part: number) => job.step(`${name}, ${text}`, (i + part) / files.length);
      job.step(name, i / files.length);
      const item = await Promise.race([
        Media._importOne(file, { ...options, signal, step, reader }),
        givenUp,
      ]);
      if (!item) continue;
      imported.push(item);
      // While the progress window is open, the project panel shows the files that are already imported.
      if (!job.shown || performance.now() - listedAt < LIST_INTERVAL_MS) continue;
      App.emit("media:changed");
      listedAt = performance.now();
    }
  } finally {
    reader.stop();
    job.close();
  }
  if (signal.aborted) UI.toast(`Đã dừng nhập: ${imported.length} / ${files.length} tệp đã vào dự án`, "warn");
  // If the user has opened another project during the import, the imported files don't belong to it.
  if (items !== Media.items) return [];
  if (imported.length) App.markDirty(true);
  App.emit("media:changed");
  offerSounds();
  await dragsEnded();
  return items === Media.items ? imported : [];
}

export const importing = {
  importFiles: (given, options) => withRefusals(() => importAll(given, options)),

  async _importOne(file, options) {
    const { items } = Media;
    const handler = await handlerOf(file);
    if (handler) {
      try {
        const result = await handler.handle(file, options ?? {});
        return isCompItem(result) ? result : undefined;
      } catch (error) {
        console.error(`[Nhập ${file.name}]`, error);
        tellRefused("failed", file.name, reasonOf(error));
        return undefined;
      }
    }
    const kind = await trueKindOf(file);
    if (kind) return importMedium(file, kind, items, options);
    tellRefused("unsupported", file.name, adviceFor(file.name));
    return undefined;
  },

  async relinkWith(id, given) {
    const file = await withEnding(given);
    const item = Media.get(id);
    if (!item) return false;
    if ((await trueKindOf(file)) !== item.kind) {
      UI.toast(`Tệp "${file.name}" không cùng loại (${item.kind})`, "error");
      return false;
    }
    const tried = await withNewFile(item, file);
    if (!tried) return false;
    if (Media.get(id) !== item) {
      URL.revokeObjectURL(tried.url ?? "");
      return false;
    }
    replaceFile(item, tried);
    App.emit("media:changed");
    App.markDirty(true);
    return true;
  },
} satisfies Partial<MediaApi>;
