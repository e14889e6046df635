import { App } from "../../core/app";
import { util } from "../../core/util";
import { type DropZone, zoneAt } from "./drop-zone";
import { saveLayout, setActive } from "./layout";
import { panels, panelTitle, tell } from "./panels";
import { render } from "./render";
import { layout } from "./state";

const THRESHOLD = 6;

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
    const from = group.tabs.indexOf(id);
    const shifted = index !== undefined && from >= 0 && index > from;
    tree.dockTab(id, group, shifted ? index - 1 : index);
  } else if (side !== "center") tree.dockSide(id, group, side);
  render();
  saveLayout();
  tell(panels.get(id), "onActivated");
  App.emit("layout:changed");
}

/** Follows a press on a tab: a click brings the panel forward, a drag docks it somewhere else. */
export function pressTab(press: PointerEvent, id: string): void {
  const record = panels.get(id);
  if (!record) return;
  let label: HTMLElement | null = null;
  let zone: DropZone | null = null;
  const listening = new AbortController();

  const begin = () => {
    label = util.h("div", { class: "dock-ghost" }, panelTitle(record));
    document.body.append(label);
    document.body.classList.add("dock-dragging");
  };
  const move = (event: PointerEvent) => {
    const { clientX: x, clientY: y } = event;
    if (!label && Math.hypot(x - press.clientX, y - press.clientY) < THRESHOLD) return;
    if (!label) begin();
    label!.style.translate = `${x + 12}px ${y + 8}px`;
    zone = zoneAt(x, y);
    showDrop(zone);
  };
  const end = () => {
    listening.abort();
    document.body.classList.remove("dock-dragging");
    label?.remove();
    if (highlight) highlight.hidden = true;
  };
  const release = () => {
    end();
    if (!label) setActive(id, true);
    else if (zone) drop(id, zone);
  };
  const key = (event: KeyboardEvent) => {
    if (event.key !== "Escape") return;
    event.preventDefault();
    event.stopImmediatePropagation();
    end();
    if (!label) setActive(id, true);
  };

  const options = { capture: true, signal: listening.signal };
  const ours =
    <E extends PointerEvent>(handle: (event: E) => void) =>
    (event: E) => {
      if (event.pointerId === press.pointerId) handle(event);
    };
  window.addEventListener("pointermove", ours(move), options);
  window.addEventListener("pointerup", ours(release), options);
  window.addEventListener("pointercancel", ours(end), options);
  window.addEventListener("keydown", key, options);
}
