/**
 * The column of buttons at the right edge of the window. Each button opens or closes a panel that slides in from the
 * right.
 */
import { App } from "../../../core/app";
import { panels } from "../../../core/registry";
import { util } from "../../../core/util";
import type { DockInfo } from "../../../shell/docks/api";
import { openPanels, panelTitle } from "../../../shell/docks/panels";
import { notifyResize } from "../../../shell/docks/render";
import { UI } from "../../../ui/api";
import { Touch } from "../touch-mode-api";
import { fitAgain } from "./floating";
import { touchButton } from "./tap-button";

const MENU_WIDTH = 200;

let rail: HTMLElement | null = null;
let shownKey = "";

const button = (text: string, title: string, on: boolean, run: (event: UIEvent) => void) => {
  const made = touchButton(on ? "btn svl-rail-btn on" : "btn svl-rail-btn", title, run, text);
  made.setAttribute("aria-pressed", String(on));
  return made;
};

function titleOf(id: string): string {
  const record = openPanels.get(id);
  return record ? panelTitle(record) : id;
}

function panelButton(id: string, on: boolean): HTMLElement {
  const title = titleOf(id);
  const toggle = () => (on ? Touch.closeDrawer() : Touch.openDrawer(id));
  const made = button("", `Mở / đóng bảng "${title}"`, on, toggle);
  // The title may contain a long explanation in brackets, which is shown in small letters.
  const [name, ...rest] = title.split(/(?= \()/);
  made.append(name!, util.h("small", null, rest.join("")));
  return made;
}

function timelineButton(updateDrawers: () => void): HTMLElement {
  const { tlCollapsed } = Touch.st;
  const title = "Thu gọn / mở rộng timeline (kéo thanh chia phía trên timeline để đổi chiều cao)";
  return button(tlCollapsed ? "Timeline ▴" : "Timeline ▾", title, !tlCollapsed, () => {
    Touch.st.tlCollapsed = !tlCollapsed;
    Touch.save();
    updateDrawers();
    notifyResize();
  });
}

function openPanelMenu(event: UIEvent): void {
  const { left, top } = (event.currentTarget as Element).getBoundingClientRect();
  const items = panels
    .sorted()
    .filter(({ id }) => id !== "viewer")
    .map(({ id, title }) => ({
      label: typeof title === "function" ? title() : title,
      checked: () => UI.panelVisible(id),
      run: () => UI.togglePanel(id),
    }));
  UI.popupMenu(items, left - MENU_WIDTH, top);
}

/**
 * Creates the button that folds the column of panel buttons. It comes last, so that it never moves the other buttons.
 */
function foldButton(updateDrawers: () => void): HTMLElement {
  const { railCollapsed } = Touch.st;
  return button(railCollapsed ? "«" : "» Ẩn", "Thu gọn / mở rộng cột nút bảng", false, () => {
    Touch.st.railCollapsed = !railCollapsed;
    Touch.save();
    updateDrawers();
    fitAgain();
    App.emit("ipad:bar", { rail: !railCollapsed });
  });
}

/**
 * Shows a button for each drawer, which is a panel that slides in from the right. If nothing has changed, the buttons
 * aren't created again, because a finger may be resting on one.
 */
export function showRail(drawers: readonly DockInfo[], open: string | null, updateDrawers: () => void): void {
  if (!Touch.on) {
    rail?.remove();
    rail = null;
    shownKey = "";
    return;
  }
  const { tlCollapsed, railCollapsed } = Touch.st;
  const tabs = drawers.flatMap(({ id, tabs, active }) =>
    tabs.map((panel) => ({ panel, title: titleOf(panel), on: id === open && panel === active })),
  );
  const newKey = JSON.stringify([tabs, tlCollapsed, railCollapsed]);
  if (rail && newKey === shownKey) return;
  shownKey = newKey;
  if (!rail) {
    rail = util.h("div", { class: "svl-rail", role: "toolbar", "aria-label": "Bảng" });
    document.body.append(rail);
  }
  const others = railCollapsed
    ? []
    : [
        ...tabs.map(({ panel, on }) => panelButton(panel, on)),
        timelineButton(updateDrawers),
        button("Bảng…", "Mở menu Cửa sổ (bật / tắt bảng)", false, openPanelMenu),
      ];
  rail.replaceChildren(...others, foldButton(updateDrawers));
}
