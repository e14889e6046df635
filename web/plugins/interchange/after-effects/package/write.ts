import type { ExportFolder, ExportResult } from "../../../../core/defs";
import { Zip } from "../../../../engine/zip/api";
import type { AEBuildResult, AEPackageFile } from "../../after-effects-api";

/** Progress of the whole export (0 to 1) at which writing the files begins. */
const WRITING_STARTS_AT = 0.9;
const TOO_LARGE =
  'gói lớn hơn 4 GB hoặc có quá nhiều tệp cho một tệp .zip. Hãy chọn "Ghi thẳng vào thư mục" rồi xuất lại';

type Progress = (fraction: number, text: string) => void;

const contentOf = ({ blob, text }: AEPackageFile): Blob => blob ?? new Blob([text ?? ""]);

/** Writes the files into a folder. If the user cancels, the files written so far stay in the folder. */
async function intoFolder(
  { folder, files }: AEBuildResult,
  target: ExportFolder,
  progress: Progress,
  signal?: AbortSignal | null,
): Promise<ExportResult> {
  for (const [i, file] of files.entries()) {
    if (signal?.aborted) throw new Error("Đã hủy");
    await target.write(`${folder}/${file.path}`, contentOf(file));
    progress(WRITING_STARTS_AT + ((1 - WRITING_STARTS_AT) * (i + 1)) / files.length, `Ghi: ${file.path}`);
  }
  return { info: `Đã ghi thư mục "${folder}" (${files.length} tệp).` };
}

async function asZip({ folder, files, jsxName }: AEBuildResult, progress: Progress): Promise<ExportResult> {
  const entries = files.map((file) => ({ name: `${folder}/${file.path}`, blob: contentOf(file) }));
  try {
    Zip.check(entries.map(({ name, blob }) => ({ name, size: blob.size })));
  } catch (error) {
    throw new Error(TOO_LARGE, { cause: error });
  }
  const onProgress = (fraction: number) =>
    progress(WRITING_STARTS_AT + (1 - WRITING_STARTS_AT) * fraction, "Đóng gói zip...");
  const { blob } = await Zip.build(entries, { onProgress });
  return { blob, filename: `${folder}.zip`, info: `Giải nén zip rồi chạy ${jsxName} trong After Effects.` };
}

/** Writes the package into a folder, or as one ZIP file if that was chosen or no folder is available. */
export function writePackage(
  result: AEBuildResult,
  target: "zip" | "folder",
  folder: ExportFolder | null | undefined,
  progress: Progress,
  signal?: AbortSignal | null,
): Promise<ExportResult> {
  return target === "folder" && folder
    ? intoFolder(result, folder, progress, signal)
    : asZip(result, progress);
}
