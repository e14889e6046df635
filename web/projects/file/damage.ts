/** A file may be damaged in part: what is whole is opened, and the user hears of the rest. */

import { App } from "../../core/app";
import { someOf } from "../../core/text";
import { util } from "../../core/util";
import { Media } from "../../engine/media/api";
import type { ZipReader } from "../../engine/zip/api";
import type { ProjectJSON } from "../../model/project/api";
import { isProject } from "../../model/project/format/load";
import { UI } from "../../ui/api";
import { ProjectFile } from "./api";
import { checksums } from "./media-entry";
import { ASSET, savedLayers } from "./pictures";

/** Leaves out of a document's lists what is no record at all; answers how much that was. */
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
  /** Entry name. */
  name: string;
  /** What the user knows it by. */
  label: string;
  mediaId?: string;
}

/** What the document names as part of its package. */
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

/** True when everything is there. */
export function tellMissing(file: File, zip: ZipReader, contents: readonly Content[]): boolean {
  const missing = contents.filter(({ name }) => !zip.has(name));
  if (!missing.length) return true;
  const what = someOf(missing.map(({ label }) => label));
  UI.toast(`Tệp "${file.name}" bị hỏng, thiếu ${what}. Phần còn lại đã được mở.`, "warn");
  return false;
}

const SOON = 1000;

/**
 * Reads what opening left unread, while nothing else goes on, and names what is damaged. The next save can do without
 * reading the rest again.
 */
export async function inspect(file: File, zip: ZipReader, contents: readonly Content[]): Promise<void> {
  const { mark } = App.project;
  const damaged: string[] = [];
  for (const { name, label, mediaId } of contents) {
    while (ProjectFile.turn() !== "yes") await new Promise((done) => setTimeout(done, SOON));
    if (App.project.mark !== mark) return;
    const medium = Media.get(mediaId)?.file;
    // What can't be read any more is found when it is needed.
    const intact = await zip.intact(name).catch(() => null);
    const crc = zip.entries.get(name)?.crc;
    if (intact === false) damaged.push(label);
    else if (intact && medium && crc) checksums.set(medium, crc);
  }
  if (!damaged.length || App.project.mark !== mark) return;
  UI.toast(`Trong tệp "${file.name}" có nội dung bị hỏng: ${someOf(damaged)}.`, "warn");
}
