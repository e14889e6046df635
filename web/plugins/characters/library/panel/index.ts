/*
 * Builds the library panel and registers it under the id "charlib". The tabs and the filter row
 * write to the shared `libraryFilter` and then call `paint`, which rebuilds the tab buttons and
 * the grid. The grid is always derived anew from `CharLib.list()` and that filter, so no card
 * keeps state of its own here. A change of the library repaints the grid alone, and other code
 * reaches the grid through `painting`.
 */
import { App } from "../../../../core/app";
import { commands, panels } from "../../../../core/registry";
import { util } from "../../../../core/util";
import { UI } from "../../../../ui/api";
import { CharLib, type CharLibApi, type ItemKind } from "../../library-api";
import { kinds } from "../kinds";
import { cardOf } from "./card";
import { takeFiles } from "./files";
import { chooseCategory, libraryFilter, passesFilter } from "./filter";
import "./panel.css";

const { h } = util;

/**
 * A button of the library panel. A click runs the command, or `run` if it is given.
 *
 * Some commands do nothing while no character is selected. Their buttons have a function `run`, which tells the user
 * to select one.
 */
type Button = readonly [label: string, command: string, title?: string, run?: () => void];

const TOOLS: readonly Button[] = [
  ["+ Lưu", "char.save", "Lưu nhân vật / lớp đang chọn vào thư viện"],
  [
    "+ Media",
    "charlib.saveMedia",
    "Nhập ảnh / âm thanh / video vào thư viện đang xem (hoặc kéo thả tệp vào panel này)",
  ],
  ["Rig", "char.rig", "Tự động rig nhân vật (tên lớp chuẩn)"],
  ["Đổi bộ phận", "char.swap", undefined, () => CharLib.swapDialog()],
  ["Chuyển động", "char.motion", undefined, () => App.CharRig?.motionDialog?.()],
];
const FILES: readonly Button[] = [
  [
    "Xuất .kivlib",
    "charlib.export",
    "Xuất cả thư viện (nhân vật + media) ra 1 tệp .kivlib để sao lưu / chép sang máy khác (vẫn nhập được .vqlib cũ)",
  ],
  ["Nhập .kivlib", "charlib.import"],
  ["Nhập .kivrel", "charlib.importSvl", "Nhập tệp dự án .kivrel hoặc .svl vào thư viện"],
];
/**
 * The empty kind switches off the tab condition in `passesFilter`, so that tab shows characters
 * and media alike.
 */
const TABS: readonly [ItemKind | "", string][] = [
  ["", "Tất cả"],
  ["char", "Nhân vật"],
  ["media", "Media"],
];
const EMPTY =
  'Thư viện trống. Chọn nhân vật rồi bấm "+ Lưu", chuột phải media trong bảng Dự án → "Lưu vào thư viện", ' +
  "hoặc kéo thả ảnh / âm thanh / video / .kivrel vào đây.";

/**
 * Creates a row of buttons for the library panel. A button is left out if its command doesn't exist, because the
 * feature that provides the command isn't installed.
 */
const buttons = (all: readonly Button[]) =>
  all
    .filter(([, command]) => commands.has(command))
    .map(([label, command, title, run = () => App.runCommand(command)]) =>
      h("button", { type: "button", class: "btn small", title, onclick: run }, label),
    );

/**
 * Whether the tab is selected is fixed when its button is created. A click must therefore call
 * `paint`, which replaces all tab buttons; otherwise the old tab would stay highlighted.
 */
function tabOf([tab, label]: (typeof TABS)[number], paint: () => void): HTMLElement {
  const on = libraryFilter.tab === tab;
  const onclick = () => {
    libraryFilter.tab = tab;
    paint();
  };
  const props = { type: "button", role: "tab", "aria-selected": String(on), onclick };
  return h("button", { ...props, class: on ? "btn small on" : "btn small" }, label);
}

function filterRow(paint: () => void): HTMLElement {
  // The empty value switches off the category condition in `passesFilter`.
  const options = Object.entries({ "": "Tất cả", ...kinds.CATS, ...kinds.MEDIA_CATS });
  const category = h(
    "select",
    { class: "f-input", title: "Loại" },
    options.map(([value, label]) => h("option", { value }, label)),
  );
  category.addEventListener("change", () => {
    // This may also change the tab, so the full `paint` must follow, not just a new grid. Choosing
    // the empty value leaves the tab as it is.
    chooseCategory(category.value);
    paint();
  });
  const search = h("input", { type: "text", class: "f-input", placeholder: "Tìm theo tên..." });
  search.addEventListener("input", () => {
    libraryFilter.query = search.value.trim();
    paint();
  });
  return h("div", { class: "cl-filter" }, category, search);
}

/**
 * Tells an empty library from a filter without matches: with 5 items of which none passes, the
 * hint says that nothing matches; with 0 items, it explains how to add some.
 */
function cards(): HTMLElement[] {
  const all = CharLib.list();
  const shown = all.filter(passesFilter).map(cardOf);
  return shown.length ? shown : [h("div", { class: "hint" }, all.length ? "Không có mục phù hợp." : EMPTY)];
}

/**
 * Does nothing until `create` replaces it, so a repaint may be requested before the panel exists.
 */
let repaint = () => {};

function create(body: HTMLElement) {
  const tabs = h("div", { class: "cl-tabs", role: "tablist" });
  const grid = h("div", { class: "cl-grid" });
  const paintGrid = () => grid.replaceChildren(...cards());
  const paint = () => {
    tabs.replaceChildren(...TABS.map((tab) => tabOf(tab, paint)));
    paintGrid();
  };
  body.classList.add("cl-panel");
  body.append(
    h("div", { class: "cl-tools" }, buttons(TOOLS)),
    tabs,
    filterRow(paint),
    h("div", { class: "cl-scroll" }, ...CharLib.boxes.sorted().map((box) => box.build()), grid),
    h("div", { class: "cl-tools cl-files" }, buttons(FILES)),
  );
  takeFiles(body);
  repaint = paintGrid;
  App.on("charlib:changed", paintGrid);
  paint();
  return { onShow: paintGrid };
}

panels.add({ id: "charlib", title: "Thư viện", dock: "left", order: 20, create });

/**
 * `repaint` is wrapped in a function so that the variable is read at each call. Passing its value
 * directly would keep the initial function that does nothing.
 */
export const painting = {
  repaint: () => repaint(),

  reveal(id) {
    // The panel is revealed before the card is looked up. If the filter hides the item, there is
    // no card and nothing scrolls. The id is escaped because it may contain characters that would
    // break the selector.
    UI.revealPanel("charlib");
    const card = document.querySelector(`.cl-card[data-item="${CSS.escape(id)}"]`);
    card?.scrollIntoView({ block: "nearest" });
  },
} satisfies Partial<CharLibApi>;
