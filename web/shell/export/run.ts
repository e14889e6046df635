import { App } from "../../core/app";
import type { ExporterDef, ExportFolder, ExportResult } from "../../core/defs";
import { extensionOf } from "../../core/formats";
import { reasonOf } from "../../core/reasons";
import { exporters } from "../../core/registry";
import { util } from "../../core/util";
import { Engine } from "../../engine/playback/api";
import { UI } from "../../ui/api";
import { type FolderChoice, FolderTarget, SaveTarget } from "../files/api";
import { leaveSteps } from "../leave";
import { type ExportHooks, type ExportPlace, exportSteps } from "./api";
import { deliver } from "./deliver";
import { tellLosses } from "./losses";
import { make } from "./make";
import { exportName, prepareMedia } from "./media";
import { isExporting, noteExport } from "./running";

export function defaultValues(exporter: ExporterDef): Record<string, unknown> {
  return Object.fromEntries(
    exporter.options.flatMap(({ key, default: value }) => (key ? [[key, value]] : [])),
  );
}

/**
 * Whether the user chooses the file only after the export. Browsers empty an existing file as soon as it is chosen: if
 * the export was then cancelled or failed, the user would have lost an older film. The desktop window doesn't do this.
 */
const choosesLater = ({ instant }: ExporterDef): boolean =>
  !SaveTarget.native() && (!instant || App.Projects?.isCopying() === true);

/**
 * Asks where to save the exported file, unless the user is asked only after the export. Call this directly in the
 * click handler, because browsers open their dialogs only in response to a click. If folders can't be chosen, the
 * exporter packs all files into one.
 */
export async function askPlace(
  exporter: ExporterDef,
  values: Record<string, unknown>,
): Promise<ExportPlace | "cancel"> {
  if (exporter.target?.(values) === "folder" && FolderTarget.available()) {
    const folder = await FolderTarget.pick(`export-${exporter.id}`, "export");
    return folder === "cancel" ? folder : { folder };
  }
  if (!SaveTarget.enabled()) return {};
  if (choosesLater(exporter)) return { chosenLater: true };
  const ext = exporter.extFor?.(values) ?? exporter.ext ?? "bin";
  const name = exporter.baseName?.() ?? util.safeName(App.project.comp.name);
  const target = await SaveTarget.pick(exportName(`${name}.${ext}`), ext);
  return target === "cancel" ? target : { target };
}

function openFolder(choice: FolderChoice | null | undefined): ExportFolder | null {
  if (!choice) return null;
  return { name: choice.name, write: (path, content) => FolderTarget.write(choice, path, content) };
}

/** Returns a warning if the composition has no layers, so that the export would show only the background. */
export function emptyNote(): string | null {
  const { comp, layers } = App.project;
  return layers.length ? null : `Bố cục "${comp.name}" chưa có lớp nào: tệp xuất ra chỉ có nền.`;
}

/** Returns the message about the result of an export. */
export function outcome({ cancelled, savedTo, blob, saveError, info }: ExportResult): string {
  let text = "Xong!";
  if (cancelled) text = "Đã hủy.";
  else if (savedTo) text = `Xong! Đã lưu vào tệp "${savedTo}".`;
  else if (blob) text = "Xong! Tệp đã được tải xuống.";
  if (saveError) text += ` (Không ghi được vào nơi đã chọn: ${saveError})`;
  return info ? `${text} ${info}` : text;
}

function ownName(made: string, wanted: string | null | undefined): string {
  const base = wanted?.trim();
  if (!base) return made;
  const ext = extensionOf(made);
  return util.safeName(base) + (ext && `.${ext}`);
}

async function run(
  id: string,
  options: Record<string, unknown> | null | undefined,
  { onProgress = () => {}, signal = null, folder, fileName, ...place }: ExportHooks,
): Promise<ExportResult> {
  const exporter = exporters.get(id);
  if (!exporter) throw new Error(`Không có exporter ${id}`);
  const { comp } = App.project;
  const values = { ...defaultValues(exporter), ...options };
  await prepareMedia(comp);
  const context = { comp, options: values, onProgress, signal, folder: openFolder(folder) };
  const result = await make(exporter, context);
  if (!result?.blob) return result;
  // Some exporters finish although the user has cancelled. Then the file isn't saved.
  if (signal?.aborted) return { ...result, blob: null, cancelled: true };
  const generatedName = result.filename || `${util.safeName(comp.name)}.${exporter.ext ?? "bin"}`;
  const name = ownName(generatedName, fileName);
  return deliver(result, result.blob, name, place);
}

leaveSteps.add({
  id: "export",
  // If the project is already saved, the step "project-library" skips all later steps for closing the page. The
  // negative `order` puts this step before it, so that the browser always asks before a running export is lost.
  order: -10,
  run(event) {
    if (isExporting()) event.preventDefault();
  },
  reason: () =>
    isExporting()
      ? { message: "Đang xuất tệp. Vẫn thoát?", detail: "Tệp đang xuất dở sẽ bị bỏ." }
      : undefined,
});

App.runExporter = async (id, options, hooks = {}) => {
  let saved = false;
  const end = noteExport();
  try {
    const result = await run(id, options, hooks);
    saved = Boolean(result?.savedTo);
    return result;
  } finally {
    end();
    if (hooks.target && !saved) await SaveTarget.discard(hooks.target);
  }
};

App.quickExport = async (id) => {
  const exporter = exporters.get(id);
  if (!exporter) return null;
  exportSteps.each((step) => step.run());
  // Stop the playback first, so that the exported frame is the one on the screen, however long the file dialog takes.
  Engine.pause();
  try {
    const place = await askPlace(exporter, defaultValues(exporter));
    if (place === "cancel") return null;
    const result = await App.runExporter(id, null, place);
    if (result.savedTo) UI.toast(`Đã lưu "${result.savedTo}"`, "ok");
    else if (result.saveError) UI.toast(outcome(result), "warn");
    tellLosses(result);
    return result;
  } catch (error) {
    console.error(`[Xuất ${id}]`, error);
    UI.toast(`Lỗi xuất: ${reasonOf(error)}`, "error");
    return null;
  }
};
