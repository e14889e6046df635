import { App } from "../../core/app";
import { panels } from "../../core/registry";
import { util } from "../../core/util";
import { Inplace } from "../../model/inplace/api";
import { setChildren } from "../../ui/children";
import { iconEl } from "../../ui/icons";
import { compList, refreshFacts } from "./comps";
import { ReusedRows } from "./kept-rows";
import { mediaList } from "./media";
import { compFacts, smallButton } from "./parts";
import type { ListState } from "./state";
import "./drop";
import "./project.css";

const { h } = util;

const COMMANDS = [
  ["Nhập tệp...", "project.import", "Ctrl+I"],
  ["+ Văn bản", "layer.new.text"],
  ["+ Lớp vẽ", "layer.new.drawing"],
  ["+ Nền", "layer.new.solid"],
] as const;

/** A double click on empty space opens the import dialog. A double click on one of these elements doesn't. */
const NOT_EMPTY_SPACE =
  ".media-item, .media-group, .pj-head, .pj-comp, .pj-tools, button, input, select, textarea, a";

function toolbar(): HTMLElement {
  const buttons = COMMANDS.map(([label, id, title]) =>
    smallButton(label, title, () => void App.runCommand(id)),
  );
  return h("div", { class: "pj-tools" }, buttons);
}

function openCompBox(): HTMLElement {
  const { comp } = App.project;
  const onclick = () => void App.runCommand("comp.settings");
  return h(
    "div",
    { class: "pj-comp", title: "Bấm để mở Cài đặt bố cục", onclick },
    iconEl("layers", 22),
    h(
      "div",
      { class: "mi-texts" },
      h("b", { text: comp.name }),
      h("div", { class: "hint", text: compFacts(comp) }),
    ),
  );
}

function create(body: HTMLElement): void {
  const box = h("div");
  const list = h("div", { class: "pj-list" });
  const state: ListState = { folded: new Map(), rows: new ReusedRows(), render };

  const showEdited = () => box.replaceChildren(openCompBox());

  function render(): void {
    showEdited();
    // The list describes the outer composition, also while the user edits a nested composition inside it.
    setChildren(list, [...Inplace.asHost(() => compList(state)), ...mediaList(state)]);
    state.rows.end();
  }

  body.classList.add("project-panel");
  body.append(box, toolbar(), list);
  body.addEventListener("pointerdown", (event) => {
    const target = event.target as Element;
    const onScrollbar = target === list && event.offsetX >= list.clientWidth;
    if (event.button !== 0 || onScrollbar || target.closest(NOT_EMPTY_SPACE)) return;
    // Run the command at once, because the browser only opens a file dialog during a click.
    if (util.isDouble("pj-empty", event.clientX, event.clientY)) App.runCommand("project.import");
  });
  for (const event of ["media:changed", "comps:changed", "nav:changed", "comp:changed"])
    App.on(event, render);
  App.on("inplace:changed", showEdited);
  App.on("project:changed", ({ comp, structure, restored }) => {
    if (comp) render();
    else if (structure || restored) refreshFacts(list);
  });
  render();
}

panels.add({ id: "project", title: "Dự án (Project)", dock: "left", order: 10, create });
