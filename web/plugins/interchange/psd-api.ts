import type { Psd } from "ag-psd";
import { App } from "../../core/app";
import type { ImportOptions } from "../../engine/media/api";

export type PsdImportMode = "layers" | "flat" | "both";

export interface PsdImportOptions {
  /** What is imported: each layer, the picture of the whole document, or both. */
  mode: PsdImportMode;
  keepHidden: boolean;
  /** Give the open composition the size of the imported document. */
  resize: boolean;
  /** Add the pictures to the timeline, not only to the project panel. */
  add: boolean;
  /** Put the pictures into one new composition instead of adding a timeline row for each picture. */
  asComp: boolean;
  autoRig: boolean;
  /** Duration of the new clips in seconds. */
  duration: number;
}

/** Imports layered documents (PSD files). */
export interface PsdImportApi {
  /** Shows the import dialog for a PSD file, then imports the file. */
  handle(file: File, options?: Pick<ImportOptions, "signal" | "step" | "destination">): Promise<void>;
  /**
   * Adds the layers of an imported document to the timeline as a new composition. `group` is the document's group in
   * the project panel.
   */
  addGroup(group: string): Promise<void>;
}

export interface PsdExportOptions {
  mode: "layers" | "flat";
  /** Also write hidden layers into the PSD document. They stay hidden there. */
  hidden: boolean;
  /** For characters with bones, write a small hidden marker layer at the pivot of each body part. */
  pivots: boolean;
}

export interface PsdExportReport {
  layers: number;
  groups: number;
  pivots: number;
  /** Names of the layers that were left out, each with the reason. */
  skipped: string[];
}

/** Exports layered documents (PSD files). */
export interface PsdExportApi {
  /** Builds a PSD document from the open composition at the playhead. Missing options get their default values. */
  build(options?: Partial<PsdExportOptions>): { psd: Psd; report: PsdExportReport };
  /**
   * Builds and encodes a PSD document. Pauses between layers, so that the page stays responsive. `losses` tells which
   * pictures are missing in it.
   */
  toBlob(
    options?: Partial<PsdExportOptions>,
    progress?: { signal?: AbortSignal; step?(fraction: number): void },
  ): Promise<{ blob: Blob; filename: string; report: PsdExportReport; losses: string[] }>;
  dialog(): void;
}

declare module "../../core/app" {
  interface Namespaces {
    PSD?: PsdImportApi;
    PsdExport?: PsdExportApi;
  }
}

export const PSD = {} as PsdImportApi;
export const PsdExport = {} as PsdExportApi;
App.PSD = PSD;
App.PsdExport = PsdExport;
