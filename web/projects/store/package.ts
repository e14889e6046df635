import type { ProjectsApi } from "../../core/ports";
import { reasonOf } from "../../core/reasons";
import { isWhole } from "../../engine/media/damage";
import { Zip } from "../../engine/zip/api";
import { type LibraryMediaRecord, type LibraryProjectMeta, Projects } from "./api";
import { filesOf } from "./pending";
import { session } from "./session";
import { projectStorage } from "./shelf";
import { mediaIdOf } from "./store";

const INCOMPLETE = "Thiếu dữ liệu dự án";

async function metaOf(id: string): Promise<LibraryProjectMeta> {
  const meta = await Projects.get(id);
  if (!meta) throw new Error("Không thấy dự án");
  return meta;
}

/**
 * Returns the media files and pictures of a stored project. The keys are the file names that the project's document
 * uses. Damaged and incomplete files are left out: the project then opens with missing media.
 */
async function contentsOf({ id, media, assets, msize }: LibraryProjectMeta): Promise<Map<string, Blob>> {
  const records = await filesOf(id, media);
  const wholeFile = async ([key, { blob, asset }]: [string, LibraryMediaRecord]) => {
    const size = msize?.[key] || blob.size;
    const isUsable = size > 0 && blob.size === size && (await isWhole(blob));
    return isUsable ? [[assets?.[mediaIdOf(key)] ?? asset, blob] as const] : [];
  };
  return new Map((await Promise.all([...records].map(wholeFile))).flat());
}

async function documentOf({ id }: LibraryProjectMeta): Promise<string> {
  const text = await projectStorage.text(id);
  if (!text) throw new Error(INCOMPLETE);
  return text;
}

async function oldPackage({ id }: LibraryProjectMeta): Promise<Blob> {
  const blob = await projectStorage.pack(id);
  if (!blob) throw new Error(INCOMPLETE);
  return blob;
}

/** Returns a stored project for opening. The media stay separate files, because a package is limited to 4 GB. */
export async function storedProject(id: string) {
  const meta = await metaOf(id);
  if (meta.kind === "pkg") return { meta, blob: await oldPackage(meta), files: undefined };
  const { blob } = await Zip.build([{ name: "project.json", text: await documentOf(meta) }]);
  return { meta, blob, files: await contentsOf(meta) };
}

async function packageOf(id: string): Promise<{ blob: Blob; meta: LibraryProjectMeta }> {
  const meta = await metaOf(id);
  if (meta.kind === "pkg") return { meta, blob: await oldPackage(meta) };
  const text = await documentOf(meta);
  const files = [...(await contentsOf(meta))].map(([name, blob]) => ({ name, blob }));
  const { blob } = await Zip.build([{ name: "project.json", text }, ...files]);
  return { meta, blob };
}

export const reading = {
  async list() {
    try {
      const all = await projectStorage.list();
      session.damaged = (await projectStorage.damaged?.()) ?? [];
      session.unreadable = "";
      return all.sort((a, b) => b.modified - a.modified);
    } catch (error) {
      console.warn("[Thư viện dự án]", error);
      session.unreadable = reasonOf(error);
      return [];
    }
  },

  get: (id) => projectStorage.get(id),
  packageOf,
} satisfies Partial<ProjectsApi>;
