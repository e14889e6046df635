import type { DockSide } from "./api";
import { nodeOf } from "./render";
import { layout } from "./state";
import type { DockGroup } from "./tree";

export interface DropZone {
  /** Group of tabs that receives the panel. Null docks the panel at a side of the whole window. */
  group: DockGroup | null;
  side: "center" | DockSide;
  /** Index of the panel among the group's tabs. If omitted, the panel is added at the end. */
  index?: number;
  /** Area of the page that is highlighted while the user drags a panel to this place. */
  rect: DOMRect;
}

/** A panel that is dropped within this many pixels of a side of the window is docked along the whole side. */
const EDGE_ZONE_PX = 22;
/**
 * To dock a panel at the top of the window, the user can also drop it up to this many pixels above the dock area.
 * Inside the area, there is little space for this, because tab bars lie along the upper edge.
 */
const EXTRA_TOP_ZONE_PX = 12;
const WINDOW_SHARE = 0.15;

/** Returns the part of a box along one of its sides. `share` is the fraction of the box's width or height. */
function partAtSide(box: DOMRect, side: DockSide, share: number): DOMRect {
  const width = side === "left" || side === "right" ? box.width * share : box.width;
  const height = side === "top" || side === "bottom" ? box.height * share : box.height;
  const x = side === "right" ? box.right - width : box.left;
  const y = side === "bottom" ? box.bottom - height : box.top;
  return new DOMRect(x, y, width, height);
}

function windowSide(area: DOMRect, x: number, y: number): DockSide | null {
  if (x < area.left || x > area.right || y < area.top - EXTRA_TOP_ZONE_PX || y > area.bottom) return null;
  if (y < area.top) return "top";
  if (x - area.left < EDGE_ZONE_PX) return "left";
  if (area.right - x < EDGE_ZONE_PX) return "right";
  if (y - area.top < EDGE_ZONE_PX) return "top";
  return area.bottom - y < EDGE_ZONE_PX ? "bottom" : null;
}

/**
 * Returns the side of a tab group that is nearest to a point, or "center" if the panel should become a tab of the
 * group. The point is given as fractions of the group's width and height.
 */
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

/**
 * Returns where a tab would be docked if it were released at this point. Tab bars take precedence over the window's
 * sides.
 */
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
  if (edge) return { group: null, side: edge, rect: partAtSide(area, edge, WINDOW_SHARE) };
  if (!element || group?.t !== "g") return null;
  const box = element.getBoundingClientRect();
  const side = groupSide((x - box.left) / box.width, (y - box.top) / box.height);
  return { group, side, rect: side === "center" ? box : partAtSide(box, side, 0.5) };
}
