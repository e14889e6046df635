import type { ProjectsApi } from "../../core/ports";
import { reasonOf } from "../../core/reasons";
import { Zip } from "../../engine/zip/api";
import { type LibraryProjectMeta, Projects } from "./api";
import { session } from "./session";
import { projectStorage } from "./shelf";
import { mediaIn } from "./source";
import { mediaIdOf } from "./store";
import { filesOf } from "./stored-files";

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
async function contentsOf(meta: LibraryProjectMeta): Promise<Map<string, Blob>> {
  const records = [...(await filesOf(meta))];
  return new Map(records.map(([key, { blob, asset }]) => [meta.assets?.[mediaIdOf(key)] ?? asset, blob]));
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

async function packageOf(id: string): ReturnType<typeof Projects.packageOf> {
  const meta = await metaOf(id);
  if (meta.kind === "pkg") return { meta, blob: await oldPackage(meta), absent: [] };
  const text = await documentOf(meta);
  const contents = await contentsOf(meta);
  const files = [...contents].map(([name, blob]) => ({ name, blob }));
  const { blob } = await Zip.build([{ name: "project.json", text }, ...files]);
  return { meta, blob, absent: mediaIn(text).filter(({ asset = "" }) => !contents.has(asset)) };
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
