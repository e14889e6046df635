import { App } from "../core/app";
import type { CommandDef, ExportResult } from "../core/defs";
import type { MediaItem } from "../core/records";
import type { CompItem } from "../model/media-item";
import "../ui/api";
import "./docks/api";

declare module "../ui/api" {
  interface UIApi {
    /** Builds menubar, toolbar and docks. */
    build(): void;
    exportDialog(exporterId?: string): DialogHandle;
    compDialog(): void;
  }
}

export interface KeyboardApi {
  map: Map<string, string>;
  norm(spec: string): string;
  combo(event: KeyboardEvent): string;
  owner(spec: string): string | undefined;
  defaults(id: string): string[];
  get(id: string): string[];
  isCustom(id: string): boolean;
  /** The first effective key, or the empty text. */
  label(id: string): string;
  labelAll(id: string): string;
  list(): { id: string; category: string; label: string; shortcut: string }[];
  groups(): {
    category: string;
    items: (Pick<CommandDef, "id" | "label"> & { keys: string[]; defaults: string[]; custom: boolean })[];
  }[];
  holding(id: string): boolean;
  set(id: string, specs: string[]): void;
  bind(
    id: string,
    spec: string,
    slot: number,
    options?: { swap?: boolean; take?: boolean },
  ): { ok: true } | { conflict: string };
  unbind(id: string, slot: number): void;
  reset(id: string): void;
  resetAll(): void;
  changed(): void;
  exportJSON(): unknown;
  importJSON(json: unknown): void;
  resolve(combo: string): string | undefined;
  /** `order` decides who is asked first; the first that answers true consumes Esc. */
  onEscape(fn: () => boolean, place?: { id: string; order: number }): () => void;
  runEscape(): boolean;
  init(): void;
  isTyping(element: Element | null): boolean;
  unfocus(element: Element | null): void;
  recorder: ((event: KeyboardEvent) => void) | null;
  mouse: { x: number; y: number };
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
    Keyboard: KeyboardApi;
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
    "keymap:changed": undefined;
    "layout:changed": undefined;
    "panel:shown": { id: string };
    "viewerlock:changed": { on: boolean };
    "timefmt:changed": string;
    "app:error": { message: string };
  }
}

/** The one keymap; implemented by the files of `shell/keyboard/`. */
export const Keyboard = {} as KeyboardApi;
App.Keyboard = Keyboard;
