import type { ProjectsApi } from "../../core/ports";
import { Zip } from "../../engine/zip-api";
import { readable } from "../project-file/sources";
import { type LibraryMediaRecord, type LibraryProjectMeta, Projects } from "./api";
import { database, read } from "./store";

const INCOMPLETE = "Thiếu dữ liệu dự án";

/** A medium whose copy is damaged is left out, and then missing: the project opens all the same. */
async function readMedia(keys: readonly string[]): Promise<LibraryMediaRecord[]> {
  const one = async (key: string) => {
    const record = await read<LibraryMediaRecord>("media", key).catch(() => undefined);
    return record && (await readable(record.blob)) ? record : undefined;
  };
  return (await Promise.all(keys.map(one))).filter((record) => record !== undefined);
}

/** `readNow`: it is read back at once, so that nobody will ask for checksums, which take long for films. */
export async function packageFor(
  id: string,
  readNow = false,
): Promise<{ blob: Blob; meta: LibraryProjectMeta }> {
  const meta = await Projects.get(id);
  if (!meta) throw new Error("Không thấy dự án");
  if (meta.kind === "pkg") {
    const blob = await read<Blob>("pkg", id);
    if (!blob) throw new Error(INCOMPLETE);
    return { blob, meta };
  }
  const text = await read<string>("json", id);
  if (!text) throw new Error(INCOMPLETE);
  const crc = readNow ? 0 : undefined;
  const files = (await readMedia(meta.media)).map(({ asset, blob }) => ({ name: asset, blob, crc }));
  const { blob } = await Zip.build([{ name: "project.json", text }, ...files]);
  return { blob, meta };
}

export const reading = {
  async list() {
    try {
      const all = await database.run<LibraryProjectMeta[]>("meta", "readonly", (store) => store.getAll());
      return all.sort((a, b) => b.modified - a.modified);
    } catch (error) {
      console.warn("[Thư viện dự án]", error);
      return [];
    }
  },

  get: (id) => read<LibraryProjectMeta>("meta", id),
  packageOf: (id) => packageFor(id),
} satisfies Partial<ProjectsApi>;
