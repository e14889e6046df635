/*
 * Turns a press on a tab into either a click or a drag. While the pointer moves, a label follows
 * it and the zone under it is looked up again; the last zone found decides where a release puts
 * the panel. All drags share one highlight element, which is made when first needed and afterwards
 * only hidden. A drop changes the tree before it draws, saves and announces the new layout.
 */
import { App } from "../../core/app";
import { util } from "../../core/util";
import { followPointer } from "../../ui/drag";
import { type DropZone, zoneAt } from "./drop-zone";
import { saveLayout, setActive } from "./layout";
import { notifyPanel, openPanels, panelTitle } from "./panels";
import { render } from "./render";
import { layout } from "./state";

const MIN_DRAG_PX = 6;

let highlight: HTMLElement | null = null;

function showDrop(zone: DropZone | null): void {
  if (!highlight) {
    highlight = util.h("div", { class: "dock-drop" });
    document.body.append(highlight);
  }
  highlight.hidden = !zone;
  if (!zone) return;
  const { x, y, width, height } = zone.rect;
  highlight.dataset["side"] = zone.side;
  Object.assign(highlight.style, {
    left: `${x}px`,
    top: `${y}px`,
    width: `${width}px`,
    height: `${height}px`,
  });
}

function drop(id: string, { group, side, index }: DropZone): void {
  const { tree } = layout;
  if (group && side === "center") {
    // `dockTab` takes the tab out before inserting it, so the places to the right of its old one
    // move down by one. With the tabs a, b and c, dropping a at index 2 must insert it at 1, which
    // gives b, a, c.
    const from = group.tabs.indexOf(id);
    const shifted = index !== undefined && from >= 0 && index > from;
    tree.dockTab(id, group, shifted ? index - 1 : index);
  } else if (side !== "center") tree.dockSide(id, group, side);
  render();
  saveLayout();
  notifyPanel(openPanels.get(id), "onActivated");
  App.emit("layout:changed");
}

/** Handles a press on a tab. A click brings the panel to the front; a drag docks it elsewhere. */
export function pressTab(press: PointerEvent, id: string): void {
  const record = openPanels.get(id);
  if (!record) return;
  let label: HTMLElement | null = null;
  let zone: DropZone | null = null;

  const begin = () => {
    label = util.h("div", { class: "dock-ghost" }, panelTitle(record));
    document.body.append(label);
    document.body.classList.add("dock-dragging");
    return label;
  };
  // The tab bar receives the events, because the tab may be rebuilt during the drag.
  followPointer(press.currentTarget as HTMLElement, press, {
    begins: (dx, dy) => Math.hypot(dx, dy) >= MIN_DRAG_PX,
    move({ clientX: x, clientY: y }) {
      label ??= begin();
      label.style.translate = `${x + 12}px ${y + 8}px`;
      zone = zoneAt(x, y);
      showDrop(zone);
    },
    end(how, moved) {
      document.body.classList.remove("dock-dragging");
      label?.remove();
      if (highlight) highlight.hidden = true;
      if (!moved) setActive(id, true);
      else if (how === "release" && zone) drop(id, zone);
    },
  });
}
