import { App } from "../../core/app";
import { util } from "../../core/util";
import { Project } from "../../model/project-api";
import { timelineParts } from "../../panels/timeline/api";
import { Viewer } from "../../panels/viewer/api";
import { iconEl } from "../../ui/icons";
import "./crumbs.css";

const { h } = util;

function crumb(id: string, index: number, name: string): HTMLElement {
  const current = index === App.project.nav.length - 1;
  const open = () => {
    if (id !== App.project.openId) Project.openComp(id, { path: App.project.nav.slice(0, index + 1) });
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

/** The way from the root to the open composition; each of its entries leads back. */
function fill(strip: HTMLElement): void {
  const entries = App.project.nav.flatMap((id, index) => {
    const name = Project.getCompData(id)?.comp.name;
    if (name === undefined) return [];
    const entry = crumb(id, index, name);
    return index ? [h("span", { class: "crumb-sep", text: "›" }), entry] : [entry];
  });
  strip.replaceChildren(...entries);
}

function newStrip(): HTMLElement {
  return h("div", { class: "crumbs" });
}

const CHANGES = ["nav:changed", "comp:changed", "comps:changed"] as const;

/** Puts the strip on top of the viewer, once the panels are there. */
export function addToViewer(): void {
  if (!Viewer.stage) return;
  const strip = newStrip();
  Viewer.stage.before(strip);
  fill(strip);
  for (const event of CHANGES) App.on(event, () => fill(strip));
}

/** Every timeline has one: a nested composition opens in a timeline of its own. */
timelineParts.add({
  id: "crumbs",
  order: 40,
  attach(tl) {
    const strip = newStrip();
    const refresh = () => {
      // Beside the open timeline, one of another composition stands elsewhere on the way, or not on it.
      strip.hidden = !!tl.inst.compId && tl.inst.compId !== App.project.openId;
      if (!strip.hidden) fill(strip);
    };
    tl.body.querySelector(".tl-toolbar")?.prepend(strip);
    refresh();
    for (const event of CHANGES) tl.on(event, refresh);
  },
});
