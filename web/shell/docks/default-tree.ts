import type { DockSlot } from "../../core/defs";
import { type DockNode, newGroup, newSplit } from "./tree";

export const SLOTS: readonly DockSlot[] = ["left", "center", "bottom", "right", "right2"];

const SIDE = 310;
const LEFT = 270;
const LOW = 330;
/** What menus and toolbar take of the height. */
const ABOVE = 60;
/** In windows lower than this the picture gets a fixed share, or the timeline would take half of everything. */
const TALL = 900;
const PICTURE_SHARE = 0.6;

/** The standard arrangement for a window of that size, in pixels as weights. */
export function defaultTree(
  placed: readonly { id: string; slot: string }[],
  innerWidth: number,
  innerHeight: number,
): DockNode {
  // In smaller windows all parts shrink alike: the picture must not pay for all of it.
  const width = Math.max(1280, innerWidth || 1500);
  const height = Math.max(720, innerHeight || 900);
  const slotOf = (slot: string) => SLOTS.find((known) => known === slot) ?? "right";
  const group = (slot: DockSlot, weight: number) => {
    const tabs = placed.filter((panel) => slotOf(panel.slot) === slot).map((panel) => panel.id);
    return newGroup(tabs, slot, weight);
  };
  const whole = height - ABOVE;
  const low = height < TALL ? whole * (1 - PICTURE_SHARE) : LOW;
  const upper = newSplit("row", [group("left", LEFT), group("center", width - SIDE - LEFT)], whole - low);
  return newSplit("row", [
    newSplit("col", [upper, group("bottom", low)], width - SIDE),
    newSplit("col", [group("right", whole - LOW), group("right2", LOW)], SIDE),
  ]);
}

const isNear = (a: number, b = Number.NaN) => Math.abs(a - b) < 1e-6;

/** Each node beside the one in the same place of the other tree; null when the trees differ in shape. */
function pairs(a: DockNode, b: DockNode): [DockNode, DockNode][] | null {
  if (a.t === "g" || b.t === "g") return a.t === "g" && b.t === "g" && a.slot === b.slot ? [[a, b]] : null;
  if (a.dir !== b.dir || a.kids.length !== b.kids.length) return null;
  const all: [DockNode, DockNode][] = [[a, b]];
  for (const [i, kid] of a.kids.entries()) {
    const below = pairs(kid, b.kids[i]!);
    if (!below) return null;
    all.push(...below);
  }
  return all;
}

/**
 * Makes the standard arrangement fit another window. One in which somebody has moved a border or a group is the user's
 * own and stays: its weights are those of no window. Answers whether anything has changed.
 */
export function fitDefault(root: DockNode | null, innerWidth: number, innerHeight: number): boolean {
  if (root?.t !== "s") return false;
  const [main, side] = root.kids;
  if (main?.t !== "s" || side?.t !== "s") return false;
  const madeFor = defaultTree([], main.w + SIDE, (side.kids[0]?.w ?? 0) + LOW + ABOVE);
  // Older versions divided both columns alike in every window.
  const isOlder = (node: DockNode) => isNear(node.w, side.kids[main.kids.indexOf(node)]?.w);
  const isStandard = pairs(root, madeFor)?.every(([a, b]) => a === root || isNear(a.w, b.w) || isOlder(a));
  const nodes = isStandard ? pairs(root, defaultTree([], innerWidth, innerHeight))! : [];
  const changes = nodes.filter(([a, b]) => a.w !== b.w);
  for (const [node, { w }] of changes) node.w = w;
  return changes.length > 0;
}
