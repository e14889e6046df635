import { App } from "../../../core/app";
import { placeText } from "../../../core/deliveries";
import { isPictureAddress } from "../../../core/picture-address";
import { reasonOf } from "../../../core/reasons";
import { util } from "../../../core/util";
import { Zip, type ZipItem, type ZipReader } from "../../../engine/zip/api";
import { isIntact, readChecked } from "../../../projects/file/damage";
import { UI } from "../../../ui/api";
import { startJob } from "../../../ui/job";
import { CharLib, type CharLibApi, type CharPayload, type LibraryItem } from "../library-api";
import { adoptItem } from "./kinds";

const DOCUMENT = "vqlib.json";
const FORMAT = "VQLib";
const VERSION = 3;
const NO_LIBRARY_FILE = "Không phải tệp thư viện .kivlib / .vqlib";

/** Maximum size in bytes of the JSON document. Browsers can't read longer texts as one string. */
const MAX_DOCUMENT_BYTES = 500_000_000;
const TOO_LARGE = "hình vẽ của các nhân vật quá lớn cho một tệp thư viện";

/** Position of one of the item's files within the library file. */
interface Asset {
  path: string;
  mime: string;
}

interface SavedItem extends Omit<LibraryItem, "blobs"> {
  assets?: Record<string, Asset>;
}

interface LibraryFile {
  format: string;
  version: number;
  items?: (SavedItem | null)[];
  [section: string]: unknown;
}

function pack({ blobs, ...item }: LibraryItem, entries: ZipItem[]): SavedItem {
  const assets: Record<string, Asset> = {};
  for (const [key, blob] of Object.entries(blobs)) {
    const path = `assets/${item.id}/${key}`;
    assets[key] = { path, mime: blob.type || "" };
    entries.push({ name: path, blob });
  }
  return { ...item, assets };
}

/** Returns the data that other features store in library files, such as the user's motions and effect packs. */
function packSections(): Record<string, unknown> {
  const sections: Record<string, unknown> = {};
  CharLib.fileSections.each(({ id, save }) => {
    sections[id] = save();
  });
  return sections;
}

/** Builds the JSON document item by item. With many drawings, the complete text could be too long for one string. */
function documentOf(items: readonly LibraryItem[], exportedAt: string, assets: ZipItem[]): Blob {
  const head = JSON.stringify({ format: FORMAT, version: VERSION, app: App.version, exportedAt });
  const all = items.flatMap((item, i) => [i ? "," : "", JSON.stringify(pack(item, assets))]);
  const others = JSON.stringify(packSections()).slice(1);
  const document = new Blob([head.slice(0, -1), ',"items":[', ...all, others === "}" ? "]" : "],", others]);
  if (document.size > MAX_DOCUMENT_BYTES) throw new Error(TOO_LARGE);
  return document;
}

/**
 * Removes pictures that are links to other servers. They would be loaded without being asked for, and a canvas that
 * shows them can't be exported.
 */
function dropForeignPictures({ comps }: CharPayload): void {
  for (const { data } of Object.values(comps ?? {}).flatMap(({ layers }) => layers ?? [])) {
    if (data?.["png"] && !isPictureAddress(data["png"])) delete data["png"];
  }
}

function unpack({ assets, ...saved }: SavedItem, zip: ZipReader): LibraryItem | null {
  // Existing files of the item serve as a fallback, so that a damaged library file can't delete them.
  const blobs = { ...CharLib.get(saved.id)?.blobs };
  const named = (util.isRecord(assets) ? assets : blobs) as Partial<Record<string, Partial<Asset>>>;
  const files = Object.entries(named).flatMap(([key, asset]) => {
    const path = asset?.path ?? "";
    const file = zip.has(path) ? zip.blob(path, asset?.mime) : blobs[key];
    return file ? [[key, file]] : [];
  });
  const item = adoptItem({ ...saved, blobs: Object.fromEntries(files) });
  if (item) dropForeignPictures(item.payload as CharPayload);
  return item;
}

interface OpenedFile {
  file: File;
  document: LibraryFile;
  zip: ZipReader;
  /**
   * Whether the file's list of library items was damaged after it was written. Every item in it may be wrong then.
   */
  isDamaged: boolean;
}

async function openLibraryFile(file: File): Promise<OpenedFile> {
  const zip = await Zip.read(file);
  const { text, isIntact } = await readChecked(file, zip, DOCUMENT);
  const document: LibraryFile = JSON.parse(text);
  if (document?.format !== FORMAT) throw new Error(NO_LIBRARY_FILE);
  return { file, document, zip, isDamaged: !isIntact };
}

/** Whether the item and all of its files in the library file are undamaged. */
async function isItemIntact({ assets }: SavedItem, { file, zip, isDamaged }: OpenedFile): Promise<boolean> {
  if (isDamaged) return false;
  const paths = Object.values(util.isRecord(assets) ? (assets as NonNullable<typeof assets>) : {});
  // A file is missing if the end of the library file was cut off.
  for (const asset of paths)
    if (!zip.has(asset?.path) || !(await isIntact(file, zip, asset.path))) return false;
  return true;
}

/**
 * What became of an item of a library file.
 *
 * "damaged": it was imported although parts of it are damaged.
 *
 * "kept": it is damaged, and the library keeps the item that it already has.
 */
type Outcome = "imported" | "damaged" | "kept" | "unusable";

/** Stores one imported item. If the item is unusable, the import continues with the others. */
async function storeItem(saved: SavedItem | null, opened: OpenedFile): Promise<Outcome> {
  let item: LibraryItem | null = null;
  try {
    item = saved && unpack(saved, opened.zip);
  } catch (error) {
    console.warn("[Thư viện]", saved?.name, error);
  }
  if (!item || !saved) return "unusable";
  const isWhole = await isItemIntact(saved, opened);
  const stored = CharLib.get(item.id);
  if (!isWhole && stored) return "kept";
  if (stored) for (const section of CharLib.fileSections) section.keepNewer?.(item, stored);
  await CharLib._put(item);
  return isWhole ? "imported" : "damaged";
}

/** Tells the user about the damaged items of a library file. */
function tellDamage({ name }: File, outcomes: readonly Outcome[]): void {
  const tell = (outcome: Outcome, consequence: string) => {
    const count = outcomes.filter((one) => one === outcome).length;
    if (count) UI.toast(`${count} mục trong tệp "${name}" bị hỏng ${consequence}`, "warn");
  };
  tell("unusable", "nên không nhập được.");
  tell("kept", "nên thư viện giữ bản đang có.");
  tell("damaged", "một phần. Hãy kiểm tra các mục vừa nhập.");
}

/**
 * Imports the sections that plugins have written into the library file, such as the user's motions. Sections of
 * unknown plugins are ignored.
 */
async function loadSections({ document, isDamaged }: OpenedFile): Promise<string[]> {
  const descriptions: string[] = [];
  for (const { id, load } of CharLib.fileSections) {
    const text = document[id] === undefined ? null : await load(document[id], isDamaged);
    if (text) descriptions.push(text);
  }
  return descriptions;
}

async function importAll(file: File): Promise<number> {
  const opened = await openLibraryFile(file);
  const { document } = opened;
  await CharLib.refresh();
  const items = Array.isArray(document.items) ? document.items : [];
  let stopped = false;
  const job = startJob("Đang nhập thư viện", () => {
    stopped = true;
  });
  const outcomes: Outcome[] = [];
  const countImported = () => outcomes.filter((one) => one === "imported" || one === "damaged").length;
  try {
    for (const [i, item] of items.entries()) {
      if (stopped) {
        UI.toast(`Đã dừng nhập: ${countImported()} / ${items.length} mục đã vào thư viện`, "warn");
        return countImported();
      }
      job.step(`mục ${i + 1} / ${items.length}: ${item?.name ?? ""}`, i / items.length);
      outcomes.push(await storeItem(item, opened));
    }
  } finally {
    job.close();
  }
  const count = countImported();
  const others = await loadSections(opened);
  UI.toast([`Đã nhập ${count} mục vào thư viện`, ...others].join(" + "), "ok");
  tellDamage(file, outcomes);
  return count;
}

export async function pickLibrary(): Promise<void> {
  const [file] = await App.pickFiles("file-import-vqlib", ".kivlib,.vqlib,.zip", false);
  if (file) await CharLib.importFile(file);
}

export const libraryFile = {
  async exportLib(ids) {
    const items = CharLib.list().filter(({ id }) => !ids || ids.includes(id));
    if (!items.length) {
      UI.toast("Thư viện trống", "warn");
      return null;
    }
    const assets: ZipItem[] = [];
    const exportedAt = new Date().toISOString();
    const document = documentOf(items, exportedAt, assets);
    const stopped = new AbortController();
    const job = startJob("Đang xuất thư viện", () => stopped.abort());
    const onProgress = (fraction: number) => {
      stopped.signal.throwIfAborted();
      job.step(`${items.length} mục`, fraction);
    };
    try {
      const entries = [{ name: DOCUMENT, blob: document }, ...assets];
      const { blob } = await Zip.build(entries, { onProgress });
      const date = exportedAt.slice(0, 10);
      const given = await util.download(blob, `thu-vien-${date}.${App.Formats.libExt}`);
      if (!given) return null;
      UI.toast(`Đã xuất ${items.length} mục thư viện (${util.fmtBytes(blob.size)})${placeText(given)}`, "ok");
      return blob;
    } catch (error) {
      if (stopped.signal.aborted) return null;
      throw error;
    } finally {
      job.close();
    }
  },

  async importFile(file) {
    try {
      return await importAll(file);
    } catch (error) {
      console.error("[Thư viện]", error);
      UI.toast(`Không nhập được thư viện: ${reasonOf(error)}`, "error");
      return 0;
    } finally {
      // If the import fails, the items that were stored before the failure must appear as well.
      await CharLib.refresh();
    }
  },
} satisfies Partial<CharLibApi>;
