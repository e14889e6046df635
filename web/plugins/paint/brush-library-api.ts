import { App } from "../../core/app";
import type { BrushKind, BrushParams } from "../../tools/brush/api";

/** A brush preset in the form in which files and projects store it. */
export interface SavedPreset {
  id: string;
  name: string;
  kind: BrushKind;
  params: BrushParams;
}

export interface UserPreset extends SavedPreset {
  builtin: false;
  /** Time of creation as a Unix time in milliseconds. */
  created: number;
  /**
   * Whether the brush preset was imported from a file or comes from a project. Undefined if the user created the
   * preset in this program.
   */
  source?: "import" | "project";
}

export interface PresetEntry extends SavedPreset {
  builtin: boolean;
  fav: boolean;
  source?: UserPreset["source"];
}

/** The content of a `.vqbrush` file. */
export interface BrushPresetFile {
  format: string;
  version: number;
  app: string;
  presets: SavedPreset[];
}

export interface BrushLibApi {
  user: UserPreset[];
  favs: Record<string, 1>;
  /** Copies of the presets that were used for strokes in the open project. */
  used: Record<string, SavedPreset>;
  /** Returns the built-in presets, followed by the user's own. */
  all(): PresetEntry[];
  get(id: string): PresetEntry | null;
  apply(id: string, kind?: BrushKind): boolean;
  /** Saves the brush's current parameters as a new preset and returns its id. */
  saveCurrent(kind?: BrushKind, name?: string): string;
  updateFromCurrent(id: string, kind?: BrushKind): boolean;
  rename(id: string, name: string): boolean;
  remove(id: string): boolean;
  duplicate(id: string): string | null;
  toggleFav(id: string): boolean;
  resetDefaults(kind?: BrushKind): void;
  exportData(ids?: readonly string[]): BrushPresetFile;
  exportFile(ids?: readonly string[]): BrushPresetFile;
  /** `importData` and `importFile` return the number of new presets. */
  importData(data: unknown): number;
  importFile(file: File): Promise<number>;
  projectExport(): SavedPreset[] | undefined;
  projectImport(list?: unknown): number;
  /** Stores pending changes of the library immediately. */
  flush(): void;
}

declare module "../../core/app" {
  interface Namespaces {
    BrushLib?: BrushLibApi;
  }
}

/** The user's own brush presets, in addition to the built-in ones. */
export const BrushLib = { user: [], favs: {}, used: {} } as unknown as BrushLibApi;
App.BrushLib = BrushLib;
