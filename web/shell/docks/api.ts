import type { DockSlot, PanelApi, PanelDef, PanelInstance } from "../../core/defs";
import "../../ui/api";

export type DockSide = "left" | "right" | "top" | "bottom";

/** A panel, or one instance of a `multi` panel. Its body is made once and only moved afterwards. */
export interface PanelRecord {
  def: PanelDef;
  /** The panel's body, the element its `create` was given. */
  wrap: HTMLElement;
  api: PanelApi | null;
  inst: PanelInstance | null;
  /** The definition's id, for an instance followed by a colon and its key. */
  id: string;
  /** The tab of the last rendering. */
  tab: HTMLElement | null;
}

export interface DockInfo {
  id: string;
  slot: DockSlot | null;
  tabs: string[];
  active: string | null;
}

export type SavedNode = SavedGroup | SavedSplit;

/** A multi panel's instances stand under their definition's id. */
export interface SavedGroup {
  t: "g";
  tabs: string[];
  active: string | null;
  w: number;
  slot: DockSlot | null;
}

export interface SavedSplit {
  t: "s";
  dir: "row" | "col";
  w: number;
  kids: SavedNode[];
}

export interface LayoutSnapshot {
  v: 1;
  tree: SavedNode | null;
  /** Every panel the program had when this was saved: one that is missing in the tree was closed. */
  known: string[];
}

export interface WorkspaceApi {
  DEFAULT: string;
  list(): string[];
  current(): string;
  /** False when the name is refused, nothing is docked or the store did not take it. */
  save(name: string): boolean;
  switchTo(name: string): boolean;
  reset(): boolean;
  remove(name: string): boolean;
}

export interface DocksApi {
  /** Opens or brings forward a panel; `key` names the instance of a multi panel. */
  openPanel(defId: string, key?: string, options?: { activate?: boolean }): PanelRecord | null;
  closePanel(id: string, byUser?: boolean): void;
  activatePanel(id: string): void;
  /** Brings a panel before the user's eyes, also on tablets, where panels wait in drawers. */
  revealPanel(id: string): void;
  togglePanel(id: string): void;
  movePanel(id: string, target: string, side: "center" | DockSide): boolean;
  panelVisible(id: string): boolean;
  panelClosedByUser(defId: string): boolean;
  /** Reads the titles of all tabs again. */
  refreshTabs(): void;
  /** The tab groups, left to right and top to bottom. */
  dockInfo(): DockInfo[];
}

declare module "../../ui/api" {
  interface UIApi extends DocksApi {
    Workspace: WorkspaceApi;
  }
}
