import { App } from "../../core/app";
import type { PanelDef } from "../../core/defs";
import { panels } from "../../core/registry";
import { stored } from "../../core/stored";
import { UI } from "../../ui/api";
import type { LayoutSnapshot } from "./api";
import { defaultTree, fitDefault } from "./default-tree";
import { createPanel, currentInstance, instancesOf, openPanels, tell } from "./panels";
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
  return { v: 1, tree: root && saveNode(root, names), known: definitions().map((def) => def.id) };
}

/** The store keeps the last layout that had panels. */
export function saveLayout(): void {
  if (layout.tree.hasPanels && layout.area) stored.write(LS_LAYOUT, snapshot());
}

export const firstGroup = (): DockGroup | null => layout.tree.groups()[0] ?? null;

export const slotGroup = (def: PanelDef) => layout.tree.groupBySlot(def.dock);

/** Where a panel goes that the user did not ask for. */
const quietPlace = (def: PanelDef) => slotGroup(def) ?? layout.tree.groupBySlot("right") ?? firstGroup();

function useDefaultTree(): void {
  const shown = panels.sorted().filter((def) => !def.startHidden);
  const placed = shown
    .map((def) => ({ id: def.multi ? currentInstance(def) : def.id, slot: def.dock }))
    .filter(({ id }) => openPanels.has(id));
  layout.tree.root = defaultTree(placed, window.innerWidth, window.innerHeight);
}

/** Panels that the program did not have yet when the layout was saved. One that was closed stays closed. */
function addNewPanels(known: readonly unknown[]): void {
  for (const def of definitions()) {
    const old = def.multi || def.startHidden || known.includes(def.id);
    if (old || !openPanels.has(def.id) || layout.tree.groupOf(def.id)) continue;
    layout.tree.append(def.id, quietPlace(def), false);
  }
}

/** A layout without any timeline gets that of the open composition, unless the user closed it. */
function addTimeline(): void {
  const docked = layout.tree.groups().flatMap((group) => group.tabs);
  const def = panels.get("timeline");
  if (!def || docked.some((id) => openPanels.get(id)?.inst) || UI.panelClosedByUser(def.id)) return;
  const id = currentInstance(def);
  if (openPanels.has(id)) layout.tree.append(id, slotGroup(def) ?? firstGroup(), true);
}

/** Every single panel, and for each multi panel the instance of what is open unless the user closed it. */
function createMissing(): void {
  const defs = panels.sorted();
  for (const def of defs) if (!def.multi && !openPanels.has(def.id)) createPanel(def, null, def.id);
  for (const def of defs) {
    const id = currentInstance(def);
    if (!def.multi || openPanels.has(id) || layout.closedByUser.has(def.id)) continue;
    createPanel(def, { key: def.defaultKey?.() ?? "" }, id);
  }
}

/** Arranges the panels as in the snapshot; without a usable one, in the standard way. */
export function restore(saved: unknown): void {
  createMissing();
  const { tree, known } = (saved ?? {}) as Partial<LayoutSnapshot>;
  layout.tree = readTree(tree, names);
  if (layout.tree.root) {
    fitDefault(layout.tree.root, window.innerWidth, window.innerHeight);
    addNewPanels(Array.isArray(known) ? known : []);
    addTimeline();
  } else useDefaultTree();
  render();
}

/** The window has another size: an arrangement that nobody changed is made anew for it. */
export function followWindow(): void {
  if (fitDefault(layout.tree.root, window.innerWidth, window.innerHeight)) refreshWeights();
}

/** A panel registered after the start takes its place at every start, since its plugin comes late each time. */
export function addPanelDef(def: PanelDef): void {
  if (def.multi || openPanels.has(def.id)) return;
  createPanel(def, null, def.id);
  if (!layout.tree.groupOf(def.id)) layout.tree.append(def.id, quietPlace(def), false);
  render();
}

/** Brings a docked panel to the front of its group; `byUser` when its tab was clicked or dropped. */
export function setActive(id: string, byUser = false): void {
  const group = layout.tree.groupOf(id);
  if (!group) return;
  bringForward(group, id);
  tell(openPanels.get(id), "onShow");
  if (byUser) tell(openPanels.get(id), "onActivated");
  App.emit("panel:shown", { id });
  saveLayout();
}
