import { App } from "../core/app";
import { panels } from "../core/registry";
import { stored } from "../core/stored";
import { util } from "../core/util";
import { UI, type UIApi } from "../ui/api";
import { addPanelDef, followWindow, LS_LAYOUT, restore } from "./docks/layout";
import { syncMultiPanels } from "./docks/members";
import { openPanels } from "./docks/panels";
import { listenToPointer } from "./docks/pointer";
import { watchScrolls } from "./docks/scroll-memory";
import { layout } from "./docks/state";
import { followFileDrops } from "./file-drop";
import { followLeaving } from "./leave";
import { renderMenubar } from "./menubar";
import { followQuickDrops } from "./quick-drop";
import "./shell.css";
import { updateTitle } from "./title";
import { followRegistry, renderToolbar, updateToolbar } from "./toolbar";

/** Lets a plain mouse wheel scroll the tab bars and the toolbar sideways when they are too narrow. */
function followWheel(root: HTMLElement): void {
  const onWheel = ({ target, deltaY, ctrlKey }: WheelEvent) => {
    if (ctrlKey) return;
    const bar = (target as Element).closest(".dock-tabs, .toolbar");
    if (bar) bar.scrollLeft += deltaY;
  };
  root.addEventListener("wheel", onWheel, { passive: true });
}

function followEvents(menubar: HTMLElement): void {
  App.on("registry:changed", (change) => {
    // Plugins may register menu entries when the menubar already exists. Build the menubar again to show them.
    if (change.kind === "menu") renderMenubar(menubar);
    if (!App.ready) return;
    followRegistry(change);
    const late = change.kind === "panel" && !openPanels.has(change.id) && panels.get(change.id);
    if (late) addPanelDef(late);
  });
  App.on("keymap:changed", () => renderToolbar());
  App.on("tool:changed", updateToolbar);
  App.on("history:changed", updateToolbar);
  App.on("selection:changed", updateToolbar);
  App.on("dirty:changed", updateTitle);
  App.on("comp:changed", updateTitle);
  App.on("comp:changed", syncMultiPanels);
  App.on("comps:changed", syncMultiPanels);
  App.on("nav:changed", syncMultiPanels);
}

const shell = {
  build() {
    const root = document.getElementById("app")!;
    const menubar = util.h("div", { class: "menubar" });
    const toolbar = util.h("div", { class: "toolbar" });
    const main = util.h("div", { class: "main" });
    root.replaceChildren(menubar, toolbar, main);

    layout.area = main;
    watchScrolls(main);
    listenToPointer(main);
    restore(stored.read(LS_LAYOUT));

    renderMenubar(menubar);
    renderToolbar(toolbar);
    followEvents(menubar);
    syncMultiPanels();
    window.addEventListener("resize", followWindow);
    followWheel(root);
    followFileDrops(root);
    followQuickDrops();
    followLeaving();
  },
} satisfies Partial<UIApi>;

Object.assign(UI, shell);
