import { util } from "../../core/util";
import type { SavedNode } from "./api";
import { SLOTS } from "./default-tree";
import { type DockNode, DockTree, newGroup, newSplit } from "./tree";

/** Translates between ids of panels and ids in saved layouts. */
export interface PanelNames {
  /** Returns the id under which a docked panel is saved. */
  savedId(id: string): string;
  /**
   * Returns the ids of the panels that were saved under the id `savedId`. If there can be several panels of the same
   * kind, such as timelines, all of them are saved under one id. Empty if the panel no longer exists.
   */
  panelsOf(savedId: string): string[];
}

export function saveNode(node: DockNode, names: PanelNames): SavedNode {
  if (node.t === "s") {
    return { t: "s", dir: node.dir, w: node.w, kids: node.kids.map((kid) => saveNode(kid, names)) };
  }
  return {
    t: "g",
    tabs: [...new Set(node.tabs.map(names.savedId))],
    active: node.active === null ? null : names.savedId(node.active),
    w: node.w,
    slot: node.slot,
  };
}

/** Rebuilds the tree from a saved layout. Skips unreadable parts and empty groups. */
export function readTree(saved: unknown, names: PanelNames): DockTree {
  const tree = new DockTree();
  tree.root = new Reader(names, saved).node(saved);
  for (const group of tree.groups()) tree.prune(group);
  if (tree.root?.t === "s" && tree.root.kids.length === 1) tree.root = tree.root.kids[0]!;
  return tree;
}

type UncheckedFields = Partial<Record<string, unknown>>;

function weightOf(saved: UncheckedFields): number {
  const weight = Number(saved["w"]);
  return weight > 0 && Number.isFinite(weight) ? weight : 1;
}

function tabsOf(saved: UncheckedFields): string[] {
  const tabs = saved["tabs"];
  return Array.isArray(tabs) ? [...new Set(tabs.filter((id) => typeof id === "string"))] : [];
}

function savedGroups(saved: unknown): UncheckedFields[] {
  if (!util.isRecord(saved)) return [];
  if (saved["t"] === "g") return [saved];
  return saved["t"] === "s" && Array.isArray(saved["kids"]) ? saved["kids"].flatMap(savedGroups) : [];
}

class Reader {
  readonly #panelsByGroup = new Map<UncheckedFields, string[]>();

  /**
   * Decides which tab group gets which panels, since a panel can't be in two groups.
   *
   * A saved id may stand for several panels, for example for the timelines of all compositions. If several groups
   * list this id, these panels are distributed among the groups.
   */
  constructor(
    readonly names: PanelNames,
    saved: unknown,
  ) {
    const groups = savedGroups(saved);
    for (const group of groups) this.#panelsByGroup.set(group, []);
    const assignedPanels = new Set<string>();
    for (const id of new Set(groups.flatMap(tabsOf))) {
      const groupsWithId = groups.filter((group) => tabsOf(group).includes(id));
      const panels = names.panelsOf(id).filter((panel) => !assignedPanels.has(panel));
      panels.forEach((panel, i) => {
        assignedPanels.add(panel);
        this.#panelsByGroup.get(groupsWithId[i % groupsWithId.length]!)!.push(panel);
      });
    }
  }

  node(saved: unknown): DockNode | null {
    if (!util.isRecord(saved)) return null;
    if (saved["t"] === "g") return this.#group(saved);
    if (saved["t"] !== "s" || !Array.isArray(saved["kids"])) return null;
    const kids = saved["kids"].map((kid) => this.node(kid)).filter((kid) => kid !== null);
    return kids.length === 0 ? null : newSplit(saved["dir"] === "col" ? "col" : "row", kids, weightOf(saved));
  }

  #group(saved: UncheckedFields): DockNode {
    const groupPanels = this.#panelsByGroup.get(saved)!;
    const panelsHere = (id: string) => this.names.panelsOf(id).filter((panel) => groupPanels.includes(panel));
    const slot = SLOTS.find((known) => known === saved["slot"]) ?? null;
    const group = newGroup([...new Set(tabsOf(saved).flatMap(panelsHere))], slot, weightOf(saved));
    const active = typeof saved["active"] === "string" ? panelsHere(saved["active"])[0] : undefined;
    if (active) group.active = active;
    return group;
  }
}
