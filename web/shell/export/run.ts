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
import { make } from "./make";
import { prepareMedia } from "./media";

export function defaultValues(exporter: ExporterDef): Record<string, unknown> {
  return Object.fromEntries(
    exporter.options.flatMap(({ key, default: value }) => (key ? [[key, value]] : [])),
  );
}

/**
 * Asks for the place that the export needs: at once, because the browser shows its pickers only inside the user's
 * click. Where no folder can be chosen, the exporter makes one file of them all.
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
  const ext = exporter.extFor?.(values) ?? exporter.ext ?? "bin";
  const name = exporter.baseName?.() ?? util.safeName(App.project.comp.name);
  const target = await SaveTarget.pick(`${name}.${ext}`, ext);
  return target === "cancel" ? target : { target };
}

function openFolder(choice: FolderChoice | null | undefined): ExportFolder | null {
  if (!choice) return null;
  return { name: choice.name, write: (path, content) => FolderTarget.write(choice, path, content) };
}

/** Says so when the film would only show its background. */
export function emptyNote(): string | null {
  const { comp, layers } = App.project;
  return layers.length ? null : `Bố cục "${comp.name}" chưa có lớp nào: tệp xuất ra chỉ có nền.`;
}

/** What became of an export, in words. */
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
  { onProgress = () => {}, signal = null, target, folder, fileName }: ExportHooks,
): Promise<ExportResult> {
  const exporter = exporters.get(id);
  if (!exporter) throw new Error(`Không có exporter ${id}`);
  const { comp } = App.project;
  const values = { ...defaultValues(exporter), ...options };
  await prepareMedia(comp);
  const context = { comp, options: values, onProgress, signal, folder: openFolder(folder) };
  const result = await make(exporter, context);
  if (!result?.blob) return result;
  // Some exporters notice too late; nobody wants the file of an export that was stopped.
  if (signal?.aborted) return { ...result, blob: null, cancelled: true };
  const made = result.filename || `${util.safeName(comp.name)}.${exporter.ext ?? "bin"}`;
  const name = ownName(made, fileName);
  return deliver(result, result.blob, name, target);
}

/** Exports under way. */
let running = 0;

leaveSteps.add({
  id: "export",
  // Before those that end the matter because the project is stored.
  order: -10,
  run(event) {
    if (running) event.preventDefault();
  },
  reason: () =>
    running ? { message: "Đang xuất tệp. Vẫn thoát?", detail: "Tệp đang xuất dở sẽ bị bỏ." } : undefined,
});

App.runExporter = async (id, options, hooks = {}) => {
  let saved = false;
  running++;
  try {
    const result = await run(id, options, hooks);
    saved = Boolean(result?.savedTo);
    return result;
  } finally {
    running--;
    if (hooks.target && !saved) await SaveTarget.discard(hooks.target);
  }
};

App.quickExport = async (id) => {
  const exporter = exporters.get(id);
  if (!exporter) return null;
  exportSteps.each((step) => step.run());
  // The frame that is seen now is meant, however long choosing a place takes.
  Engine.pause();
  try {
    const place = await askPlace(exporter, defaultValues(exporter));
    if (place === "cancel") return null;
    const result = await App.runExporter(id, null, place);
    if (result.savedTo) UI.toast(`Đã lưu "${result.savedTo}"`, "ok");
    else if (result.saveError) UI.toast(outcome(result), "warn");
    return result;
  } catch (error) {
    console.error(`[Xuất ${id}]`, error);
    UI.toast(`Lỗi xuất: ${reasonOf(error)}`, "error");
    return null;
  }
};
