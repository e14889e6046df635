import type { ExportResult } from "../../core/defs";
import { type Ordered, OrderedList } from "../../core/ordered";
import type { FolderChoice, SaveTargetChoice } from "../files/api";

/** The file or folder that the user chose before the export. */
export interface ExportPlace {
  /** The chosen file. If omitted or null, the browser downloads the export. */
  target?: SaveTargetChoice | null;
  folder?: FolderChoice | null;
  /** Whether the user chooses the file only after the export. */
  chosenLater?: boolean;
}

export interface ExportHooks extends ExportPlace {
  onProgress?(fraction: number, message?: string): void;
  signal?: AbortSignal | null;
  /** File name chosen by the user. The exporter determines the extension. */
  fileName?: string | null;
}

/** A task that runs before every export. */
export interface ExportStep extends Ordered {
  run(): void;
}
export const exportSteps = new OrderedList<ExportStep>("Trước khi xuất");

declare module "../../ui/api" {
  interface UIApi {
    /** Opens the export dialog with the given exporter, or with the first one. */
    exportDialog(exporterId?: string): DialogHandle;
  }
}

declare module "../../core/app" {
  interface Namespaces {
    /** Runs an exporter and saves or downloads the result. */
    runExporter(
      id: string,
      options?: Record<string, unknown> | null,
      hooks?: ExportHooks,
    ): Promise<ExportResult>;
    /**
     * Runs an exporter that needs no dialog. Shows errors to the user. Resolves with null if the exporter doesn't
     * exist or the user cancels.
     */
    quickExport(id: string): Promise<ExportResult | null>;
  }
}
