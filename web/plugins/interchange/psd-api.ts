import type { Psd } from "ag-psd";
import { App } from "../../core/app";
import type { ImportOptions } from "../../engine/media/api";

export type PsdImportMode = "layers" | "flat" | "both";

export interface PsdImportOptions {
  /** Each layer, only the picture of the whole document, or both. */
  mode: PsdImportMode;
  keepHidden: boolean;
  /** The open composition takes the document's size. */
  resize: boolean;
  /** Onto the timeline, not only into the media library. */
  add: boolean;
  /** As one new composition instead of a row for each layer. */
  asComp: boolean;
  autoRig: boolean;
  /** Seconds. */
  duration: number;
}

/** Layered documents coming in. */
export interface PsdImportApi {
  /** Asks how and imports; the dialog decides, whoever hands the file over. */
  handle(file: File, options?: Pick<ImportOptions, "signal" | "step">): Promise<void>;
  /** The layers of a media group as a new composition on the timeline. */
  addGroup(group: string): Promise<void>;
}

export interface PsdExportOptions {
  mode: "layers" | "flat";
  /** Hidden layers are written too, as hidden ones. */
  hidden: boolean;
  /** A hidden marker for each part of a rigged character, where it turns. */
  pivots: boolean;
}

export interface PsdExportReport {
  layers: number;
  groups: number;
  pivots: number;
  /** Names of the layers that were left out, each with the reason. */
  skipped: string[];
}

/** Layered documents going out. */
export interface PsdExportApi {
  /** The open composition at the playhead. Missing options take their defaults. */
  build(options?: Partial<PsdExportOptions>): { psd: Psd; report: PsdExportReport };
  /** Draws one layer after another and lets the page breathe between them. */
  toBlob(
    options?: Partial<PsdExportOptions>,
    progress?: { signal?: AbortSignal; step?(fraction: number): void },
  ): Promise<{ blob: Blob; filename: string; report: PsdExportReport }>;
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
