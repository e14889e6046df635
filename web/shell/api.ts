import type { ExportResult } from "../core/defs";
import type { MediaItem } from "../core/records";
import type { CompItem } from "../model/media-item";
import "../ui/api";
import "./docks/api";
import "./keyboard/api";

declare module "../ui/api" {
  interface UIApi {
    /** Builds menubar, toolbar and docks. */
    build(): void;
    exportDialog(exporterId?: string): DialogHandle;
    compDialog(): void;
  }
}

export interface ExportHooks {
  progress?(fraction: number, text?: string): void;
  signal?: AbortSignal;
  [field: string]: unknown;
}

/** Where a file goes: a handle of the system's picker or a path of the host's dialog. */
export interface SaveTargetChoice {
  name: string;
  handle?: FileSystemFileHandle;
  path?: string;
}

export interface SaveTargetApi {
  KEY: string;
  MIME: Record<string, string>;
  ask(): boolean;
  setAsk(on: boolean): void;
  native(): boolean;
  available(): boolean;
  enabled(): boolean;
  /** Must be called inside the user's click or key press; null means download instead. */
  pick(fileName: string, ext?: string): Promise<SaveTargetChoice | "cancel" | null>;
  nativeWrite(path: string, blob: Blob, progress?: (fraction: number) => void): Promise<void>;
  write(target: SaveTargetChoice, blob: Blob): Promise<void>;
}

export interface FilePickerApi {
  IDS: Record<string, string>;
  open(options: {
    id?: string;
    kind?: string;
    accept?: string;
    multiple?: boolean;
    description?: string;
    types?: FilePickerAcceptType[];
    filters?: { name: string; extensions: string[] }[];
  }): Promise<File[]>;
  mapId(id?: string, kind?: string): string;
  dirOf(path: string): string;
  extOfPath(path: string): string;
  isProjectName(name: string): boolean;
  isLibName(name: string): boolean;
  isMotionName(name: string): boolean;
  isFxName(name: string): boolean;
}

export interface FilePickerAcceptType {
  description?: string;
  accept: Record<string, string[]>;
}

declare module "../core/app" {
  interface Namespaces {
    SaveTarget: SaveTargetApi;
    FilePicker: FilePickerApi;
    pickFiles(pickerId: string, accept: string, multiple?: boolean): Promise<File[]>;
    importFiles(files: Iterable<File>, options?: { add?: boolean }): Promise<(MediaItem | CompItem)[]>;
    saveProject(): Promise<unknown>;
    runExporter(id: string, options?: Record<string, unknown>, hooks?: ExportHooks): Promise<ExportResult>;
    quickExport(id: string): Promise<ExportResult | null>;
  }
}

declare module "../core/events" {
  interface Events {
    "layout:changed": undefined;
    "panel:shown": { id: string };
    "viewerlock:changed": { on: boolean };
    "timefmt:changed": string;
    "app:error": { message: string };
  }
}
