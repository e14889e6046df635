import { App } from "../../../core/app";
import { util } from "../../../core/util";
import { Inplace } from "../../../model/inplace/api";
import { Project } from "../../../model/project/api";
import { pathTo } from "../../../model/project/navigate";
import { timelineParts } from "../../../panels/timeline/api";
import { Viewer } from "../../../panels/viewer/api";
import { iconEl } from "../../../ui/icons";
import "./crumbs.css";

const { h } = util;

function crumb(path: readonly string[], index: number, name: string): HTMLElement {
  const id = path[index]!;
  const current = index === path.length - 1;
  const open = () => {
    if (id !== App.project.openId) Project.openComp(id, { path: path.slice(0, index + 1) });
  };
  const button = h("button", {
    class: current ? "crumb current" : "crumb",
    type: "button",
    title: current ? "Bố cục đang mở" : "Quay về bố cục này",
    "aria-current": current && "page",
    dataset: { comp: id },
    onclick: open,
  });
  button.append(iconEl("layers", 12), " ", h("span", { text: name }));
  return button;
}

/**
 * The path from the root composition to the open one. A click on an entry opens that composition.
 *
 * The elements are only rebuilt if the path has changed. A press in the timeline of another composition first opens
 * that composition. If this replaced the pressed entry, the browser would report no click on it.
 */
class PathBar {
  readonly el = h("div", { class: "crumbs" });
  #shown = "";

  fill(path: readonly string[]): void {
    const names = path.map((id) => Project.getCompData(id)?.comp.name);
    const text = JSON.stringify([path, names]);
    if (text === this.#shown) return;
    this.#shown = text;
    const entries = names.flatMap((name, index) => {
      if (name === undefined) return [];
      const entry = crumb(path, index, name);
      return index ? [h("span", { class: "crumb-sep", text: "›" }), entry] : [entry];
    });
    this.el.replaceChildren(...entries);
  }
}

const CHANGES = ["nav:changed", "comp:changed", "comps:changed"] as const;

/**
 * Adds a bar above the viewer with the path from the root composition to the open one. Does nothing before the panels
 * exist.
 */
export function addToViewer(): void {
  if (!Viewer.stage) return;
  const pathBar = new PathBar();
  const refresh = () => pathBar.fill(App.project.nav);
  Viewer.stage.before(pathBar.el);
  refresh();
  for (const event of CHANGES) App.on(event, refresh);
}

/**
 * Adds a bar with the path of compositions to every timeline, because nested compositions can have their own
 * timelines.
 */
timelineParts.add({
  id: "crumbs",
  order: 40,
  attach(tl) {
    const pathBar = new PathBar();
    // The path bar shows the names of the nested compositions that lead to the timeline's composition. Fill the bar
    // even before the user opens this composition by clicking into the timeline. If the bar appeared only then, the
    // timeline would move away under the pointer.
    const refresh = () => pathBar.fill(pathTo(tl.inst.compId ?? Inplace.dispComp().id));
    tl.body.querySelector(".tl-toolbar")?.prepend(pathBar.el);
    refresh();
    for (const event of CHANGES) tl.on(event, refresh);
  },
});
