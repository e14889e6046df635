import type { DockSlot } from "../../core/defs";
import { type DockNode, newGroup, newSplit } from "./tree";

export const SLOTS: readonly DockSlot[] = ["left", "center", "bottom", "right", "right2"];

const SIDE = 310;
const LEFT = 270;
const LOW = 330;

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
  const upper = newSplit(
    "row",
    [group("left", LEFT), group("center", width - SIDE - LEFT)],
    height - LOW - 60,
  );
  return newSplit("row", [
    newSplit("col", [upper, group("bottom", LOW)], width - SIDE),
    newSplit("col", [group("right", height - LOW - 60), group("right2", LOW)], SIDE),
  ]);
}
