import type { DockSlot } from "../../core/defs";
import { type DockNode, newGroup, newSplit } from "./tree";

export const SLOTS: readonly DockSlot[] = ["left", "center", "bottom", "right", "right2"];

const SIDE_WIDTH_PX = 310;
const LEFT_WIDTH_PX = 270;
const TIMELINE_HEIGHT_PX = 330;
/** Height of the menubar and the toolbar together, in pixels. */
const BARS_HEIGHT_PX = 60;
/**
 * Minimum height in pixels of a window that counts as tall. In lower windows, the viewer gets a fixed share of the
 * height (`VIEWER_HEIGHT_SHARE`), because the timeline would otherwise take up half of the window.
 */
const MIN_TALL_WINDOW_PX = 900;
const VIEWER_HEIGHT_SHARE = 0.6;

/**
 * Returns the default arrangement of the panels for a window of this size. The size of each panel (`weight`) is given
 * in pixels.
 */
export function defaultTree(
  placed: readonly { id: string; slot: string }[],
  innerWidth: number,
  innerHeight: number,
): DockNode {
  // For smaller windows the layout is computed at this minimum size and scaled down, so that all panels shrink alike.
  const width = Math.max(1280, innerWidth || 1500);
  const height = Math.max(720, innerHeight || 900);
  const slotOf = (slot: string) => SLOTS.find((known) => known === slot) ?? "right";
  const group = (slot: DockSlot, weight: number) => {
    const tabs = placed.filter((panel) => slotOf(panel.slot) === slot).map((panel) => panel.id);
    return newGroup(tabs, slot, weight);
  };
  const usableHeight = height - BARS_HEIGHT_PX;
  const timelineHeight =
    height < MIN_TALL_WINDOW_PX ? usableHeight * (1 - VIEWER_HEIGHT_SHARE) : TIMELINE_HEIGHT_PX;
  const upperPart = newSplit(
    "row",
    [group("left", LEFT_WIDTH_PX), group("center", width - SIDE_WIDTH_PX - LEFT_WIDTH_PX)],
    usableHeight - timelineHeight,
  );
  return newSplit("row", [
    newSplit("col", [upperPart, group("bottom", timelineHeight)], width - SIDE_WIDTH_PX),
    newSplit(
      "col",
      [group("right", usableHeight - TIMELINE_HEIGHT_PX), group("right2", TIMELINE_HEIGHT_PX)],
      SIDE_WIDTH_PX,
    ),
  ]);
}

const isNear = (a: number, b = Number.NaN) => Math.abs(a - b) < 1e-6;

/**
 * Pairs each node of a layout with its counterpart in another one. Returns null if the layouts differ. A node with `t`
 * "g" is a group of panels, any other is divided into the nodes `kids`.
 */
function pairNodes(a: DockNode, b: DockNode): [DockNode, DockNode][] | null {
  if (a.t === "g" || b.t === "g") return a.t === "g" && b.t === "g" && a.slot === b.slot ? [[a, b]] : null;
  if (a.dir !== b.dir || a.kids.length !== b.kids.length) return null;
  const all: [DockNode, DockNode][] = [[a, b]];
  for (const [i, kid] of a.kids.entries()) {
    const pairsBelow = pairNodes(kid, b.kids[i]!);
    if (!pairsBelow) return null;
    all.push(...pairsBelow);
  }
  return all;
}

/**
 * Adapts the sizes of all panels to a new window size, unless the user has changed the default layout. Returns
 * whether any size has changed. In the tree of panels, a node with `t` "s" is divided into other nodes (`kids`); `w`
 * is a node's width or height.
 */
export function fitDefault(root: DockNode | null, innerWidth: number, innerHeight: number): boolean {
  if (root?.t !== "s") return false;
  const [leftColumn, rightColumn] = root.kids;
  if (leftColumn?.t !== "s" || rightColumn?.t !== "s") return false;
  const defaultLayout = defaultTree(
    [],
    leftColumn.w + SIDE_WIDTH_PX,
    (rightColumn.kids[0]?.w ?? 0) + TIMELINE_HEIGHT_PX + BARS_HEIGHT_PX,
  );
  // Check whether the user has changed the default layout. In older versions, the panels of the left column were as
  // high as those of the right one, so such heights count as unchanged, too. In a column, `w` is the height of a panel.
  const isOlder = (node: DockNode) => isNear(node.w, rightColumn.kids[leftColumn.kids.indexOf(node)]?.w);
  const isStandard = pairNodes(root, defaultLayout)?.every(
    ([a, b]) => a === root || isNear(a.w, b.w) || isOlder(a),
  );
  const nodes = isStandard ? pairNodes(root, defaultTree([], innerWidth, innerHeight))! : [];
  const changes = nodes.filter(([a, b]) => a.w !== b.w);
  for (const [node, { w }] of changes) node.w = w;
  return changes.length > 0;
}
