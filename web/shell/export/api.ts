import type { ExportResult } from "../../core/defs";
import { type Ordered, OrderedList } from "../../core/ordered";
import type { FolderChoice, SaveTargetChoice } from "../files/api";

/** What the user chose before the export: the file, or the folder for an exporter that asks for one. */
export interface ExportPlace {
  /** Without one the file is downloaded. */
  target?: SaveTargetChoice | null;
  folder?: FolderChoice | null;
}

export interface ExportHooks extends ExportPlace {
  onProgress?(fraction: number, message?: string): void;
  signal?: AbortSignal | null;
  /** The user's own name for the file; it keeps the extension of what was made. */
  fileName?: string | null;
}

/** What has to happen before the user exports, with a dialog or without. */
export interface ExportStep extends Ordered {
  run(): void;
}
export const exportSteps = new OrderedList<ExportStep>("Trước khi xuất");

declare module "../../ui/api" {
  interface UIApi {
    /** Opens on the given exporter, or on the first. */
    exportDialog(exporterId?: string): DialogHandle;
  }
}

declare module "../../core/app" {
  interface Namespaces {
    /** Runs an exporter and hands its file over. */
    runExporter(
      id: string,
      options?: Record<string, unknown> | null,
      hooks?: ExportHooks,
    ): Promise<ExportResult>;
    /** For exporters that need no dialog. Failures are shown; null when there is no such exporter or the user cancels. */
    quickExport(id: string): Promise<ExportResult | null>;
  }
}
