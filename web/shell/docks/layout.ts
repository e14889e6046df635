import { App } from "../../core/app";
import type { PanelDef } from "../../core/defs";
import { panels } from "../../core/registry";
import { stored } from "../../core/stored";
import { util } from "../../core/util";
import { UI } from "../../ui/api";
import type { LayoutSnapshot } from "./api";
import { defaultTree, fitDefault } from "./default-tree";
import { createPanel, currentInstance, instancesOf, notifyPanel, openPanels } from "./panels";
import { bringForward, refreshWeights, render } from "./render";
import { readTree, saveNode } from "./saved";
import { layout } from "./state";
import type { DockGroup } from "./tree";

export const LS_LAYOUT = "svl.layout.v1";

const definitions = () => panels.registered();

const names = {
  savedId: (id: string) => openPanels.get(id)?.def.id ?? id,
  panelsOf(savedId: string): string[] {
    const def = panels.get(savedId);
    if (def?.multi) return instancesOf(savedId).map((record) => record.id);
    return def || openPanels.has(savedId) ? [savedId] : [];
  },
};

export function snapshot(): LayoutSnapshot {
  const { root } = layout.tree;
  const ids = definitions().map((def) => def.id);
  const docked = new Set(layout.tree.groups().flatMap(({ tabs }) => tabs.map(names.savedId)));
  const closed = ids.filter((id) => !docked.has(id));
  return { v: 1, tree: root && saveNode(root, names), known: ids, closed };
}

/** Stores the layout. A layout without panels is not stored, so that the last useful one remains. */
export function saveLayout(): void {
  if (layout.tree.hasPanels && layout.area) stored.write(LS_LAYOUT, snapshot());
}

export const firstGroup = (): DockGroup | null => layout.tree.groups()[0] ?? null;

export const slotGroup = (def: PanelDef) => layout.tree.groupBySlot(def.dock);

/** Returns where to dock a panel that opens without being requested by the user. */
const defaultPlace = (def: PanelDef) => slotGroup(def) ?? layout.tree.groupBySlot("right") ?? firstGroup();

function useDefaultTree(): void {
  const shown = panels.sorted().filter((def) => !def.startHidden);
  const placed = shown
    .map((def) => ({ id: def.multi ? currentInstance(def) : def.id, slot: def.dock }))
    .filter(({ id }) => openPanels.has(id));
  layout.tree.root = defaultTree(placed, window.innerWidth, window.innerHeight);
}

const list = (value: unknown): unknown[] | undefined => (Array.isArray(value) ? value : undefined);

/**
 * Docks panels that were added to the program after the layout was saved, and those that the stored layout has lost.
 * Panels that the user had closed stay closed.
 */
function addMissingPanels(saved: Partial<LayoutSnapshot>, wasViewerLost: boolean): void {
  const closed = list(saved.closed) ?? list(saved.known) ?? [];
  // Layouts of earlier versions don't tell which panels were closed. If the viewer is missing in such a layout, the
  // layout is damaged and may lack other panels too. So all panels are added.
  const known = wasViewerLost && !saved.closed ? [] : (list(saved.known) ?? []);
  for (const def of definitions()) {
    const isExpected = known.includes(def.id) ? !closed.includes(def.id) : !def.startHidden;
    if (def.multi || !isExpected || !openPanels.has(def.id) || layout.tree.groupOf(def.id)) continue;
    layout.tree.append(def.id, defaultPlace(def), false);
  }
}

/** Share of the window's width that the viewer gets if its part of the layout was lost. */
const VIEWER_SHARE = 0.75;

/**
 * Docks the viewer if the stored layout has lost it. Without the viewer the program is of no use, and many people
 * wouldn't find the menu that brings it back. Returns the viewer's group if it had to be created.
 */
function addViewer(saved: Partial<LayoutSnapshot>): DockGroup | null {
  const { tree } = layout;
  const def = panels.get("viewer");
  if (!def || !openPanels.has(def.id) || tree.groupOf(def.id) || list(saved.closed)?.includes(def.id))
    return null;
  const place = slotGroup(def);
  if (place) {
    tree.append(def.id, place, true);
    return null;
  }
  tree.dockSide(def.id, null, "left");
  const group = tree.groupOf(def.id)!;
  group.slot = def.dock;
  const others = tree.parentOf(group)!.kids.filter((kid) => kid !== group);
  group.w = (others.reduce((sum, { w }) => sum + w, 0) * VIEWER_SHARE) / (1 - VIEWER_SHARE);
  return group;
}

/**
 * If no timeline is docked, docks the timeline of the open composition, unless the user has closed it.
 *
 * `viewer`: the viewer's group, if the viewer was only just added because the saved layout had none. The timeline is
 * then docked below the viewer.
 */
function addTimeline(viewer: DockGroup | null): void {
  const docked = layout.tree.groups().flatMap((group) => group.tabs);
  const def = panels.get("timeline");
  if (!def || docked.some((id) => openPanels.get(id)?.inst) || UI.panelClosedByUser(def.id)) return;
  const id = currentInstance(def);
  if (!openPanels.has(id)) return;
  if (viewer && !slotGroup(def)) {
    layout.tree.dockSide(id, viewer, "bottom");
    layout.tree.groupOf(id)!.slot = def.dock;
  } else layout.tree.append(id, slotGroup(def) ?? firstGroup(), true);
}

/**
 * Creates all panels that don't exist yet. If a panel exists once for each composition, creates the instance for the
 * open composition, unless the user has closed it.
 */
function createMissing(): void {
  const defs = panels.sorted();
  for (const def of defs) if (!def.multi && !openPanels.has(def.id)) createPanel(def, null, def.id);
  for (const def of defs) {
    const id = currentInstance(def);
    if (!def.multi || openPanels.has(id) || layout.closedByUser.has(def.id)) continue;
    createPanel(def, { key: def.defaultKey?.() ?? "" }, id);
  }
}

/** Ids of the panels that were closed in the restored layout. Plugins register some of them only later. */
let closedBefore: readonly unknown[] = [];

/** Restores a saved layout, or the default layout if the saved one is unusable. */
export function restore(saved: unknown): void {
  createMissing();
  const snapshot = (util.isRecord(saved) ? saved : {}) as Partial<LayoutSnapshot>;
  closedBefore = list(snapshot.closed) ?? [];
  layout.tree = readTree(snapshot.tree, names);
  if (layout.tree.root) {
    fitDefault(layout.tree.root, window.innerWidth, window.innerHeight);
    const viewer = addViewer(snapshot);
    addMissingPanels(snapshot, viewer !== null);
    addTimeline(viewer);
  } else useDefaultTree();
  render();
}

/** Adapts the layout to a new window size, unless the user has changed the layout. */
export function followWindow(): void {
  if (fitDefault(layout.tree.root, window.innerWidth, window.innerHeight)) refreshWeights();
}

/**
 * Adds the panel of a plugin to the layout. Plugins register their panels late, when the saved layout was already
 * restored.
 */
export function addPanelDef(def: PanelDef): void {
  if (def.multi || openPanels.has(def.id)) return;
  createPanel(def, null, def.id);
  if (!layout.tree.groupOf(def.id) && !closedBefore.includes(def.id))
    layout.tree.append(def.id, defaultPlace(def), false);
  render();
}

/** Brings a docked panel to the front of its group. `byUser` tells that the user clicked or moved its tab. */
export function setActive(id: string, byUser = false): void {
  const group = layout.tree.groupOf(id);
  if (!group) return;
  bringForward(group, id);
  notifyPanel(openPanels.get(id), "onShow");
  if (byUser) notifyPanel(openPanels.get(id), "onActivated");
  App.emit("panel:shown", { id });
  saveLayout();
}
