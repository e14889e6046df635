import { App } from "../../core/app";
import type { BrushKind, BrushParams } from "../../tools/brush/api";

/** A preset as files and projects carry it. */
export interface SavedPreset {
  id: string;
  name: string;
  kind: BrushKind;
  params: BrushParams;
}

export interface UserPreset extends SavedPreset {
  builtin: false;
  /** In milliseconds. */
  created: number;
  /** Where it came from, when the user did not make it here. */
  source?: "import" | "project";
}

export interface PresetEntry extends SavedPreset {
  builtin: boolean;
  fav: boolean;
  source?: UserPreset["source"];
}

/** A `.vqbrush` file. */
export interface BrushPresetFile {
  format: string;
  version: number;
  app: string;
  presets: SavedPreset[];
}

export interface BrushLibApi {
  user: UserPreset[];
  favs: Record<string, 1>;
  /** What the strokes of the open project used. */
  used: Record<string, SavedPreset>;
  /** The built-in presets in their order, then the user's. */
  all(): PresetEntry[];
  get(id: string): PresetEntry | null;
  apply(id: string, kind?: BrushKind): boolean;
  /** Makes a preset of the present parameters; its id. */
  saveCurrent(kind?: BrushKind, name?: string): string;
  updateFromCurrent(id: string, kind?: BrushKind): boolean;
  rename(id: string, name: string): boolean;
  remove(id: string): boolean;
  duplicate(id: string): string | null;
  toggleFav(id: string): boolean;
  resetDefaults(kind?: BrushKind): void;
  exportData(ids?: readonly string[]): BrushPresetFile;
  exportFile(ids?: readonly string[]): BrushPresetFile;
  /** These two answer how many presets were new. */
  importData(data: unknown): number;
  importFile(file: File): Promise<number>;
  projectExport(): SavedPreset[] | undefined;
  projectImport(list?: unknown): number;
  /** Writes at once what waits to be stored. */
  flush(): void;
}

declare module "../../core/app" {
  interface Namespaces {
    BrushLib?: BrushLibApi;
  }
}

/** The user's brushes beside those of the program. */
export const BrushLib = { user: [], favs: {}, used: {} } as unknown as BrushLibApi;
App.BrushLib = BrushLib;
