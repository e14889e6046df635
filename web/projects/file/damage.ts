/** Opens what is intact in a partly damaged project file, and tells the user what is damaged. */

import { App } from "../../core/app";
import { someOf } from "../../core/text";
import { util } from "../../core/util";
import { checksumInWorker } from "../../engine/file-checks";
import { Media } from "../../engine/media/api";
import { isImporting } from "../../engine/media/import";
import type { ZipEntryRecord, ZipReader } from "../../engine/zip/api";
import type { ProjectJSON } from "../../model/project/api";
import { isProject } from "../../model/project/format/load";
import { UI } from "../../ui/api";
import { ProjectFile } from "./api";
import { checksums } from "./media-entry";
import { ASSET, savedLayers } from "./pictures";

/** Removes malformed records from the document's lists. Returns how many were removed. */
export function dropDamaged(json: ProjectJSON): number {
  if (!isProject(json)) return 0;
  let dropped = 0;
  const clean = <T extends object>(owner: T, field: keyof T) => {
    const saved: unknown = owner[field];
    if (saved === undefined) return;
    const all: unknown[] = Array.isArray(saved) ? saved : [saved];
    const whole = Array.isArray(saved) ? all.filter(util.isRecord) : [];
    dropped += all.length - whole.length;
    Object.assign(owner, { [field]: whole });
  };
  clean(json, "media");
  clean(json, "comps");
  for (const comp of [json, ...(json.comps ?? [])]) clean(comp, "layers");
  return dropped;
}

interface Content {
  /** Name of the file inside the package. */
  name: string;
  /** Name by which the user knows this content, for messages. */
  label: string;
  mediaId?: string;
}

/** Lists the files that the document refers to and that its package should contain. */
export function contentsOf(json: ProjectJSON): Content[] {
  const media = (json.media ?? []).map(({ id, name, asset }) => ({
    name: asset ?? "",
    label: `"${name}"`,
    mediaId: id,
  }));
  const pictures = savedLayers(json).map(({ name, data }) => {
    const png = data?.png;
    const asset = typeof png === "string" && png.startsWith(ASSET) ? png.slice(ASSET.length) : "";
    return { name: asset, label: `hình của lớp "${name}"` };
  });
  return [...media, ...pictures].filter(({ name }) => name);
}

/** Warns the user about files that the package lacks. Returns true if none is missing. */
export function tellMissing(file: File, zip: ZipReader, contents: readonly Content[]): boolean {
  const missing = contents.filter(({ name }) => !zip.has(name));
  if (!missing.length) return true;
  const what = someOf(missing.map(({ label }) => label));
  UI.toast(`Tệp "${file.name}" bị hỏng, thiếu ${what}. Phần còn lại đã được mở.`, "warn");
  return false;
}

/** Whether the content of a package's entry matches its checksum. Entries without a checksum always match. */
async function isIntact(
  source: File,
  zip: ZipReader,
  { name, crc, offset, size }: ZipEntryRecord,
): Promise<boolean> {
  if (!crc) return true;
  const found = await checksumInWorker({ source, from: offset, to: offset + size });
  return found === undefined ? zip.intact(name) : found === crc;
}

const RETRY_MS = 1000;

/**
 * Checks the files of the package that weren't read when the project was opened, and tells the user which ones are
 * damaged. Reads only while the user is idle. The checksums found here spare the next save from reading these files
 * again.
 */
export async function checkContents(file: File, zip: ZipReader, contents: readonly Content[]): Promise<void> {
  const { mark } = App.project;
  const damaged: string[] = [];
  for (const { name, label, mediaId } of contents) {
    while (ProjectFile.turn() !== "yes" || isImporting())
      await new Promise((done) => setTimeout(done, RETRY_MS));
    if (App.project.mark !== mark) return;
    const medium = Media.get(mediaId)?.file;
    // An unreadable file isn't reported here: other code notices as soon as the file is needed.
    const entry = zip.entries.get(name);
    const intact = entry ? await isIntact(file, zip, entry).catch(() => null) : null;
    const crc = entry?.crc;
    if (intact === false) damaged.push(label);
    else if (intact && medium && crc) checksums.set(medium, crc);
  }
  if (!damaged.length || App.project.mark !== mark) return;
  UI.toast(`Trong tệp "${file.name}" có nội dung bị hỏng: ${someOf(damaged)}.`, "warn");
}
