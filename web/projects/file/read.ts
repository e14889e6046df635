import { App } from "../../core/app";
import { isPictureAddress } from "../../core/picture-address";
import type { MediaItem } from "../../core/records";
import { someOf } from "../../core/text";
import { Media } from "../../engine/media/api";
import { noteSameContainer } from "../../engine/media/moved";
import { ENDLESS_PICTURE, isEndlessPicture } from "../../engine/svg/check";
import { Zip, type ZipReader } from "../../engine/zip/api";
import type { MediaMeta } from "../../model/media-item";
import type { ProjectJSON } from "../../model/project/api";
import { UI } from "../../ui/api";
import type { ProjectFile } from "./api";
import { DOCUMENT } from "./build";
import { dropDamaged, readChecked, tellDamagedDocument } from "./damage";
import { ASSET, savedLayers } from "./pictures";

/**
 * Media above this size (in bytes) are always read from the project file, even on devices that should copy them into
 * memory.
 */
const MEMORY_LIMIT = 1200 * 1_048_576;

export async function isPackage(file: Blob): Promise<boolean> {
  const [p, k] = new Uint8Array(await file.slice(0, 2).arrayBuffer());
  return p === 0x50 && k === 0x4b;
}

/**
 * Removes web addresses of media from the document. A project file may come from a stranger, and loading a picture
 * from an address in it would contact that stranger's server.
 */
function withoutForeign(json: ProjectJSON): ProjectJSON {
  for (const meta of json?.media ?? []) {
    if (!isPictureAddress(meta.thumb)) delete meta.thumb;
    delete (meta as Partial<MediaItem>).url;
    delete (meta as Partial<MediaItem>).file;
  }
  for (const { data } of savedLayers(json ?? {})) {
    const png = data?.png;
    if (typeof png === "string" && !png.startsWith(ASSET) && !isPictureAddress(png)) delete data.png;
  }
  return json;
}

/**
 * Maximum number of media in a project. If a project file contains more, the file is damaged, or somebody has made it
 * to freeze the editor.
 */
const MAX_MEDIA = 10_000;

export function parseDocument(text: string): ProjectJSON {
  const json: ProjectJSON = JSON.parse(text);
  const dropped = dropDamaged(json);
  if ((json?.media?.length ?? 0) > MAX_MEDIA) throw new Error("danh sách media dài quá mức có thể có");
  if (dropped) UI.toast(`${dropped} phần của dự án bị hỏng trong tệp nên không mở được.`, "warn");
  return withoutForeign(json);
}

/** Reads the document of a package and tells the user if it is damaged. */
export async function readDocument(
  file: File,
  zip: ZipReader,
): Promise<{ json: ProjectJSON; isIntact: boolean }> {
  const { text, isIntact } = await readChecked(file, zip, DOCUMENT);
  const json = parseDocument(text);
  if (!isIntact) tellDamagedDocument(file);
  return { json, isIntact };
}

/** Returns a reader for the package that also finds the files stored beside the package. */
function joined(zip: ZipReader, beside: ReadonlyMap<string, Blob>): ZipReader {
  const entries = new Map(zip.entries);
  for (const [name, { size }] of beside)
    entries.set(name, { name, size, method: 0, crc: 0, headerOffset: 0, offset: 0 });
  const blob = (name: string, type = "") => {
    const file = beside.get(name);
    return file ? noteSameContainer(file.slice(0, file.size, type), file) : zip.blob(name, type);
  };
  return {
    entries,
    names: [...entries.keys()],
    has: (name) => entries.has(name),
    blob,
    bytes: async (name) => new Uint8Array(await blob(name).arrayBuffer()),
    text: (name) => blob(name).text(),
    intact: async (name) => beside.has(name) || zip.intact(name),
  };
}

/** Opens a project package. `beside`: files that the project library stores beside the package, by name. */
export async function openZip(file: Blob, beside?: ReadonlyMap<string, Blob>): Promise<ZipReader> {
  const zip = await Zip.read(file);
  const document = zip.entries.get(DOCUMENT);
  // Only the project library passes `beside`. It has just created the package, so checking the document for damage
  // would only take time.
  if (beside && document) document.crc = 0;
  return beside?.size ? joined(zip, beside) : zip;
}

/**
 * Copies a film or sound into memory if this device can't play it directly from the project file. Returns null if the
 * medium can stay in the file, or can't be read.
 */
export async function inMemory(zip: ZipReader, meta: MediaMeta): Promise<Uint8Array<ArrayBuffer> | null> {
  const size = zip.entries.get(meta.asset ?? "")?.size;
  const copy = size !== undefined && size <= MEMORY_LIMIT && /^(video|audio)$/.test(meta.kind);
  if (!copy || !App.ProjectFile.materializeMedia()) return null;
  return zip.bytes(meta.asset!).catch(() => null);
}

/**
 * Removes vector graphics (SVG) that would block the page forever. Their media then count as missing. Returns whether
 * there were any.
 */
export async function leaveOutEndless(json: ProjectJSON, zip: ZipReader): Promise<boolean> {
  const names: string[] = [];
  const check = async (meta: MediaMeta) => {
    const { asset, mime, fileName, name, kind } = meta;
    const type = mime || Media.mimeOf(fileName || asset || name, kind);
    if (!asset || !zip.has(asset) || !(await isEndlessPicture(zip.blob(asset, type)))) return;
    delete meta.asset;
    names.push(`"${name}"`);
  };
  await Promise.all((json.media ?? []).map(check));
  if (names.length) UI.toast(`Không mở được ${someOf(names)}: ${ENDLESS_PICTURE}.`, "warn");
  return names.length > 0;
}

export const reading = {
  materializeMedia: () => Media._isIOS() || Boolean(App.Touch?.on),
} satisfies Partial<typeof ProjectFile>;
