import type { DockSide } from "./api";
import { nodeOf } from "./render";
import { layout } from "./state";
import type { DockGroup } from "./tree";

export interface DropZone {
  /** Null for a side of the whole window. */
  group: DockGroup | null;
  side: "center" | DockSide;
  /** Place among the tabs; without it the end. */
  index?: number;
  /** What the highlight covers. */
  rect: DOMRect;
}

/** Width of the band along the window's sides. */
const BAND = 22;
/** Tab bars fill the upper band, so it goes on above them, over the lower edge of the toolbar. */
const ABOVE = 12;
const WINDOW_SHARE = 0.15;

/** The part of a box at one of its sides. */
function strip(box: DOMRect, side: DockSide, share: number): DOMRect {
  const width = side === "left" || side === "right" ? box.width * share : box.width;
  const height = side === "top" || side === "bottom" ? box.height * share : box.height;
  const x = side === "right" ? box.right - width : box.left;
  const y = side === "bottom" ? box.bottom - height : box.top;
  return new DOMRect(x, y, width, height);
}

function windowSide(area: DOMRect, x: number, y: number): DockSide | null {
  if (x < area.left || x > area.right || y < area.top - ABOVE || y > area.bottom) return null;
  if (y < area.top) return "top";
  if (x - area.left < BAND) return "left";
  if (area.right - x < BAND) return "right";
  if (y - area.top < BAND) return "top";
  return area.bottom - y < BAND ? "bottom" : null;
}

/** The side that a point is nearest to, by fractions of the box; the middle joins the group. */
function groupSide(fx: number, fy: number): "center" | DockSide {
  const inner = (fraction: number) => fraction > 0.28 && fraction < 0.72;
  if (inner(fx) && inner(fy)) return "center";
  const distances: [DockSide, number][] = [
    ["left", fx],
    ["right", 1 - fx],
    ["top", fy],
    ["bottom", 1 - fy],
  ];
  return distances.reduce((best, next) => (next[1] < best[1] ? next : best))[0];
}

function tabIndex(bar: Element, x: number): number {
  const tabs = [...bar.querySelectorAll(".dock-tab")];
  const next = tabs.findIndex((tab) => {
    const box = tab.getBoundingClientRect();
    return box.left + box.width / 2 > x;
  });
  return next < 0 ? tabs.length : next;
}

/** Where a tab released at that point of the window would go. Tab bars come before the window's sides. */
export function zoneAt(x: number, y: number): DropZone | null {
  if (!layout.area) return null;
  const element = document.elementFromPoint(x, y)?.closest(".dock");
  const group = element && nodeOf.get(element);
  const bar = element?.querySelector(".dock-tabs");
  if (element && group?.t === "g" && bar && y <= bar.getBoundingClientRect().bottom) {
    return { group, side: "center", index: tabIndex(bar, x), rect: element.getBoundingClientRect() };
  }
  const area = layout.area.getBoundingClientRect();
  const edge = windowSide(area, x, y);
  if (edge) return { group: null, side: edge, rect: strip(area, edge, WINDOW_SHARE) };
  if (!element || group?.t !== "g") return null;
  const box = element.getBoundingClientRect();
  const side = groupSide((x - box.left) / box.width, (y - box.top) / box.height);
  return { group, side, rect: side === "center" ? box : strip(box, side, 0.5) };
}
