import { App } from "../../core/app";
import type { CompData, Composition, Layer } from "../../core/records";
import { commands } from "../../core/registry";
import { util } from "../../core/util";
import { Project } from "../../model/project/api";
import { hostedComp } from "../../model/project/nesting";
import { pickEntry } from "../../shell/commands/list-entry";
import { addButton, compFacts, deleteButton, dragAs, smallButton, texts } from "./parts";
import type { ListState } from "./state";

const { h } = util;

declare module "../../core/app" {
  interface Namespaces {
    /** Adds a composition to the open one as a layer. Without `time`, it starts at the playhead. */
    addCompLayer?(compId: string, time?: number): Layer | null;
  }
}

/** Returns how many layers show each composition, by composition id. */
function countUses(): Map<string, number> {
  const uses = new Map<string, number>();
  for (const id of Project.allLayers().map(hostedComp)) {
    if (id) uses.set(id, (uses.get(id) ?? 0) + 1);
  }
  return uses;
}

function addToTimeline(id: string): HTMLElement {
  const button = addButton("Thêm bố cục này vào timeline đang mở");
  button.addEventListener("click", () => App.addCompLayer?.(id));
  return button;
}

function open(id: string): void {
  const { rootId } = App.project;
  Project.openComp(id, id === rootId ? {} : { path: [rootId, id] });
}

function facts({ comp, layers }: CompData, uses = 0): string {
  return `${compFacts(comp)} • ${layers.length} lớp${uses ? ` • dùng ${uses}×` : ""}`;
}

function compRow(id: string, comp: Composition, isRoot: boolean, isOpen: boolean): HTMLElement {
  const state = `${isRoot ? "  (gốc)" : ""}${isOpen ? "  • đang mở" : ""}`;
  const title = isOpen
    ? "Bố cục đang mở"
    : "Kéo thả vào timeline / khung xem hoặc bấm ＋ để thêm • nhấp đúp để MỞ bố cục này";
  const remove = () => App.edit("Xóa bố cục", () => Project.removeComp(id));
  const described = texts(comp.name, "");
  const remark = h("span", { class: "mi-remark", text: state });
  if (state) described.querySelector(".mi-name")!.replaceChildren(h("span", { text: comp.name }), remark);
  const row = h(
    "div",
    { class: isOpen ? "media-item comp-item open" : "media-item comp-item", title, dataset: { comp: id } },
    h("div", { class: "mi-thumb", html: App.icon("layers", 20) }),
    described,
    !isRoot && !isOpen && deleteButton("Xóa bố cục (nếu không được dùng)", remove),
    !isOpen && App.addCompLayer && addToTimeline(id),
  );
  row.addEventListener("pointerdown", () => pickEntry({ delete: isRoot || isOpen ? undefined : remove }));
  if (isOpen) return row;
  dragAs(row, `comp:${id}`, comp.name);
  row.addEventListener("pointerdown", (event) => {
    if (event.button !== 0 || (event.target as Element).closest("button")) return;
    if (util.isDouble(`pj${id}`, event.clientX, event.clientY)) open(id);
  });
  return row;
}

function writeFacts(row: Element, text: string): void {
  const hint = row.querySelector(".hint");
  if (hint && hint.textContent !== text) hint.textContent = text;
}

/**
 * Updates only the details (such as size and number of uses) in the composition list. Building the whole list again
 * after each change of a layer would be slow.
 */
export function refreshFacts(list: HTMLElement): void {
  const uses = countUses();
  for (const row of list.querySelectorAll<HTMLElement>(".comp-item")) {
    const id = row.dataset.comp ?? "";
    const data = Project.getCompData(id);
    if (data) writeFacts(row, facts(data, uses.get(id)));
  }
}

export function compList({ rows }: ListState): HTMLElement[] {
  const listed = Project.allComps().filter(({ comp }) => !comp.swOf);
  const uses = countUses();
  const create = () => void App.runCommand("comp.new");
  const head = h(
    "div",
    { class: "pj-head" },
    h("span", { text: `Bố cục (${listed.length})` }),
    commands.has("comp.new") && smallButton("＋ Bố cục", "Tạo bố cục rỗng", create),
  );
  const rowOf = (data: CompData & { id: string }) => {
    const { id, comp } = data;
    const [isRoot, isOpen] = [id === App.project.rootId, id === App.project.openId];
    const shownFacts = [comp.name, isRoot, isOpen, App.addCompLayer];
    const row = rows.row(id, shownFacts, () => compRow(id, comp, isRoot, isOpen));
    writeFacts(row, facts(data, uses.get(id)));
    return row;
  };
  return [head, ...listed.map(rowOf)];
}
