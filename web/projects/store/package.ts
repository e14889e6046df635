import { App } from "../../core/app";
import type { ProjectsApi } from "../../core/ports";
import { reasonOf } from "../../core/reasons";
import { Media } from "../../engine/media/api";
import { readable } from "../../engine/media/damage";
import { Zip } from "../../engine/zip/api";
import { Project } from "../../model/project/api";
import { type LibraryMediaRecord, type LibraryProjectMeta, Projects } from "./api";
import { session } from "./session";
import { shelf } from "./shelf";

const INCOMPLETE = "Thiếu dữ liệu dự án";

interface StoredMedium extends LibraryMediaRecord {
  id: string;
}

interface StoredPackage {
  blob: Blob;
  meta: LibraryProjectMeta;
  /** Media that the package has no room for. */
  apart: StoredMedium[];
}

/** A medium whose copy is damaged is left out, and then missing: the project opens all the same. */
async function readMedia({ id: project, media }: LibraryProjectMeta): Promise<StoredMedium[]> {
  const records = await shelf.files(project, media);
  const one = async ([key, record]: [string, LibraryMediaRecord]) => {
    const id = key.slice(key.indexOf("|") + 1);
    return (await readable(record.blob)) ? [{ ...record, id }] : [];
  };
  return (await Promise.all([...records].map(one))).flat();
}

/** Packages end at 4 GB, the library does not. */
function fits(media: readonly StoredMedium[]): boolean {
  try {
    Zip.check(media.map(({ asset, size }) => ({ name: asset, size })));
    return true;
  } catch {
    return false;
  }
}

/**
 * `readNow`: it is read back at once, so that nobody will ask for checksums, which take long for films, and media
 * can come beside it.
 */
export async function packageFor(id: string, readNow = false): Promise<StoredPackage> {
  const meta = await Projects.get(id);
  if (!meta) throw new Error("Không thấy dự án");
  if (meta.kind === "pkg") {
    const blob = await shelf.pack(id);
    if (!blob) throw new Error(INCOMPLETE);
    return { blob, meta, apart: [] };
  }
  const text = await shelf.text(id);
  if (!text) throw new Error(INCOMPLETE);
  const crc = readNow ? 0 : undefined;
  const media = await readMedia(meta);
  const apart = readNow && !fits(media) ? media.filter(({ asset }) => asset.startsWith("media/")) : [];
  const inside = media.filter((medium) => !apart.includes(medium));
  const files = inside.map(({ asset, blob }) => ({ name: asset, blob, crc }));
  const { blob } = await Zip.build([{ name: "project.json", text }, ...files]);
  return { blob, meta, apart };
}

/** Hands the open project the media that came beside its package. */
export function giveMedia(media: readonly StoredMedium[]): void {
  for (const { id, blob, mime, size } of media) {
    const item = Media.get(id);
    if (!item) continue;
    Object.assign(item, { missing: false, size });
    Media.rebind(id, blob, mime);
  }
  if (!media.length) return;
  Project.reinitAllMedia();
  App.emit("media:changed");
}

export const reading = {
  async list() {
    try {
      const all = await shelf.list();
      session.damaged = (await shelf.damaged?.()) ?? [];
      session.unreadable = "";
      return all.sort((a, b) => b.modified - a.modified);
    } catch (error) {
      console.warn("[Thư viện dự án]", error);
      session.unreadable = reasonOf(error);
      return [];
    }
  },

  get: (id) => shelf.get(id),
  packageOf: (id) => packageFor(id),
} satisfies Partial<ProjectsApi>;
