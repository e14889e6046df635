import type { DockSlot, PanelApi, PanelDef, PanelInstance } from "../../core/defs";
import "../../ui/api";

export type DockSide = "left" | "right" | "top" | "bottom";

/**
 * A panel, or one instance of a panel that can be open several times (`multi`). Its body is created once and only
 * moved afterwards.
 */
export interface PanelRecord {
  def: PanelDef;
  /** The element that contains the panel's content. */
  wrap: HTMLElement;
  api: PanelApi | null;
  inst: PanelInstance | null;
  /**
   * Id of the panel, for example "project". If there can be several panels of the same kind, a colon and the key of
   * this one follow, for example "timeline:C2".
   */
  id: string;
  /** The panel's tab element. A new one is created each time the layout is rendered. */
  tab: HTMLElement | null;
}

export interface DockInfo {
  id: string;
  slot: DockSlot | null;
  tabs: string[];
  active: string | null;
}

export type SavedNode = SavedGroup | SavedSplit;

/**
 * A saved tab group. If a panel can be open several times, all its instances are saved under the id of its
 * definition.
 */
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
  /**
   * Ids of all panels that existed when the layout was saved. If a panel is listed here but missing in `tree`, the
   * user had closed it.
   */
  known: string[];
  /**
   * Ids of the panels that were closed. A panel that is neither closed nor in the tree was lost, because the stored
   * text was damaged. Absent in layouts of earlier versions.
   */
  closed?: string[];
}

export interface WorkspaceApi {
  DEFAULT: string;
  list(): string[];
  current(): string;
  /** Returns false if the name isn't allowed, no panel is docked or the browser's storage refused the layout. */
  save(name: string): boolean;
  switchTo(name: string): boolean;
  reset(): boolean;
  remove(name: string): boolean;
}

export interface DocksApi {
  /** Opens a panel or brings it to the front. `key` selects the instance if the panel can be open several times. */
  openPanel(defId: string, key?: string, options?: { activate?: boolean }): PanelRecord | null;
  closePanel(id: string, byUser?: boolean): void;
  activatePanel(id: string): void;
  /** Makes a panel visible. On tablets this also opens the drawer that contains the panel. */
  revealPanel(id: string): void;
  togglePanel(id: string): void;
  movePanel(id: string, target: string, side: "center" | DockSide): boolean;
  panelVisible(id: string): boolean;
  panelClosedByUser(defId: string): boolean;
  /** Updates the titles of all tabs. */
  refreshTabs(): void;
  /** Describes the tab groups, from left to right and top to bottom. */
  dockInfo(): DockInfo[];
}

declare module "../../ui/api" {
  interface UIApi extends DocksApi {
    Workspace: WorkspaceApi;
  }
}
