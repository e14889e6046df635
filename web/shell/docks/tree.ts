import type { DockSlot } from "../../core/defs";
import type { DockSide } from "./api";

/** Panels that share one place of the layout, as tabs. The field `t` tells groups ("g") from splits ("s"). */
export interface DockGroup {
  t: "g";
  id: string;
  tabs: string[];
  active: string | null;
  /** Size of this node in its parent split, relative to the sizes of the split's other children. */
  w: number;
  /**
   * The default place for which this group of tabs was created. Null if the user created the group by docking a
   * panel.
   */
  slot: DockSlot | null;
}

/** Parts of the layout that lie side by side ("row") or one above the other ("col"). */
export interface DockSplit {
  t: "s";
  dir: "row" | "col";
  kids: DockNode[];
  w: number;
}

export type DockNode = DockGroup | DockSplit;

/**
 * Minimum width and height of a group of tabs, and width of the splitter between two parts of the layout, in pixels.
 */
const GMIN_W = 150;
const GMIN_H = 90;
const SPL = 5;

/** Share of the window that a panel gets when it is docked at one of the window's sides. */
const SIDE_SHARE = 0.3;

let counter = 0;

export function newGroup(tabs: string[] = [], slot: DockSlot | null = null, w = 1): DockGroup {
  return { t: "g", id: `G${++counter}`, tabs, active: tabs[0] ?? null, w, slot };
}

export function newSplit(dir: "row" | "col", kids: DockNode[], w = 1): DockSplit {
  return { t: "s", dir, kids, w };
}

function groupsIn(node: DockNode | null): DockGroup[] {
  if (!node) return [];
  return node.t === "g" ? [node] : node.kids.flatMap(groupsIn);
}

export function minSize(node: DockNode): { w: number; h: number } {
  if (node.t === "g") return { w: GMIN_W, h: GMIN_H };
  const kids = node.kids.map(minSize);
  const gaps = SPL * (kids.length - 1);
  const sum = (side: "w" | "h") => kids.reduce((total, kid) => total + kid[side], gaps);
  const most = (side: "w" | "h") => Math.max(...kids.map((kid) => kid[side]));
  return node.dir === "row" ? { w: sum("w"), h: most("h") } : { w: most("w"), h: sum("h") };
}

/**
 * The arrangement of the docked panels. Each panel id occurs in one group only, and every split has at least two
 * children. This class doesn't access the page.
 */
export class DockTree {
  root: DockNode | null = null;

  /** All groups, from left to right and top to bottom. */
  groups(): DockGroup[] {
    return groupsIn(this.root);
  }

  get hasPanels(): boolean {
    return this.groups().some((group) => group.tabs.length > 0);
  }

  groupOf(id: string): DockGroup | null {
    return this.groups().find((group) => group.tabs.includes(id)) ?? null;
  }

  groupBySlot(slot: DockSlot): DockGroup | null {
    return this.groups().find((group) => group.slot === slot) ?? null;
  }

  parentOf(node: DockNode, from = this.root): DockSplit | null {
    if (from?.t !== "s") return null;
    if (from.kids.includes(node)) return from;
    for (const kid of from.kids) {
      const found = this.parentOf(node, kid);
      if (found) return found;
    }
    return null;
  }

  /** Adds a panel to a group without changing the arrangement. If the tree is empty, creates a group. */
  append(id: string, group: DockGroup | null, activate: boolean): void {
    const target = group ?? (this.root = newGroup());
    target.tabs.push(id);
    if (activate || !target.active) target.active = id;
  }

  detach(id: string): void {
    const group = this.groupOf(id);
    if (!group) return;
    group.tabs.splice(group.tabs.indexOf(id), 1);
    if (group.active === id) group.active = group.tabs[0] ?? null;
    this.prune(group);
    // If no panel is left, remove the whole arrangement, which may still contain empty groups.
    if (!this.hasPanels) this.root = null;
  }

  /**
   * Removes a tab group without tabs from the layout. If its parent then has only one child, the child replaces the
   * parent.
   */
  prune(node: DockNode): void {
    if (node.t === "g" && node.tabs.length > 0) return;
    const parent = this.parentOf(node);
    if (!parent) {
      if (node === this.root) this.root = null;
      return;
    }
    parent.kids.splice(parent.kids.indexOf(node), 1);
    if (parent.kids.length === 0) this.prune(parent);
    else if (parent.kids.length === 1) this.#dissolve(parent);
  }

  /** Replaces a split by its only child. */
  #dissolve(split: DockSplit): void {
    const kid = split.kids[0]!;
    const above = this.parentOf(split);
    if (above && kid.t === "s" && kid.dir === above.dir) {
      // The panels in `kid` move one level up, where they get other neighbours. Their sizes (`w`) are relative to
      // their neighbours, so scale them to keep the panels as large on the screen as before.
      const scale = split.w / kid.kids.reduce((sum, one) => sum + one.w, 0);
      for (const one of kid.kids) one.w *= scale;
      above.kids.splice(above.kids.indexOf(split), 1, ...kid.kids);
      return;
    }
    kid.w = split.w;
    if (above) above.kids.splice(above.kids.indexOf(split), 1, kid);
    else this.root = kid;
  }

  /** Docks a panel among the tabs of a group. By default at the end. */
  dockTab(id: string, group: DockGroup, index = Number.POSITIVE_INFINITY): void {
    if (group.tabs.length === 1 && group.tabs[0] === id) return;
    this.detach(id);
    this.root ??= newGroup();
    const groups = this.groups();
    const target = groups.includes(group) ? group : groups[0]!;
    target.tabs.splice(Math.min(index, target.tabs.length), 0, id);
    target.active = id;
  }

  /** Docks a panel in a new group next to another group, or at a side of the window if `target` is null. */
  dockSide(id: string, target: DockGroup | null, side: DockSide): void {
    if (target?.tabs.length === 1 && target.tabs[0] === id) return;
    this.detach(id);
    this.root ??= newGroup();
    const dir = side === "left" || side === "right" ? "row" : "col";
    const first = side === "left" || side === "top";
    const newTabs = newGroup([id]);
    const pair = (other: DockNode) => (first ? [newTabs, other] : [other, newTabs]);
    if (!target || !this.groups().includes(target)) {
      const root = this.root;
      const weight = Math.max(1, root.w);
      newTabs.w = SIDE_SHARE * weight;
      root.w = (1 - SIDE_SHARE) * weight;
      this.root = newSplit(dir, pair(root));
      return;
    }
    const targetWeight = target.w;
    const parent = this.parentOf(target);
    newTabs.w = target.w = targetWeight / 2;
    if (parent?.dir === dir) parent.kids.splice(parent.kids.indexOf(target) + (first ? 0 : 1), 0, newTabs);
    else {
      const split = newSplit(dir, pair(target), targetWeight);
      if (parent) parent.kids.splice(parent.kids.indexOf(target), 1, split);
      else this.root = split;
    }
  }
}
