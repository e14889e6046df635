/*
 * Builds the properties section of a shape layer: drawing tools, a card per group and the Trim
 * Paths card. The fields reach the layer through the port, and structural changes go through its
 * restructure call. A fingerprint of groups and paths, taken while building, is compared on
 * refresh, and a difference leads to an announcement in the history.
 */
import { App } from "../../../core/app";
import type { SectionPort } from "../../../core/defs";
import type { Layer } from "../../../core/records";
import { sections } from "../../../core/registry";
import { util } from "../../../core/util";
import { History } from "../../../model/history/api";
import { Shape } from "../shape-layer-api";
import { addGroupCard } from "./group-card";
import "./section.css";

const { h } = util;

const EMPTY =
  "Chưa có đường dẫn. Dùng Bút (G), Chữ nhật (Q) hoặc Elip (Shift+Q) rồi vẽ trên khung xem (chế độ Hình). " +
  "Vẽ thêm khi đang chọn lớp này = thêm nhóm Hình 2, Hình 3…";
const TRIM = "Trim Paths (vẽ dần nét viền)";
const TRIM_NOTE =
  "Trim chỉ cắt nét viền, không cắt phần tô. Đặt keyframe cho “Kết thúc” từ 0 đến 100 để nét viền tự vẽ dần.";

/**
 * The offset is in degrees, so 3600 allows ten full turns either way.
 */
const TRIM_ROWS: [field: string, label: string, min: number, max: number][] = [
  ["trimStart", "Bắt đầu (%)", 0, 100],
  ["trimEnd", "Kết thúc (%)", 0, 100],
  ["trimOffset", "Độ lệch (°)", -3600, 3600],
];

function tools(): HTMLElement {
  // A click just switches the tool; the shape comes from drawing in the viewer afterwards.
  const button = (text: string, tool: string, title?: string) =>
    h("button", { type: "button", class: "btn small", title, onclick: () => App.setTool(tool) }, text);
  return h(
    "div",
    { class: "prop-tools" },
    button("✎ Bút (G)", "pen", "Vẽ hình mới vào lớp này (thành nhóm Hình mới)"),
    button("▭ Chữ nhật (Q)", "maskrect"),
    button("◯ Elip (Shift+Q)", "maskellipse"),
  );
}

function addTrim(container: HTMLElement, port: SectionPort): void {
  const fold = "Thu gọn / mở nhóm này (nhớ cho các lớp khác)";
  const body = port.card(container, `shapegroup:${TRIM}`, fold, [h("b", { class: "shape-title" }, TRIM)]);
  // Looks the trim record up anew on each call, so the switch follows the port's current layer and
  // not the one present at build time.
  const trim = () => Shape.ensure(port.getLayer()!).trim;
  const switchField = port.field.checkbox({
    get: () => trim().on,
    set: (value: boolean) => port.restructure("Bật/tắt Trim Paths", () => void (trim().on = value)),
  });
  body.append(port.UI.row("Bật", port.add(switchField).el));
  for (const [field, label, min, max] of TRIM_ROWS) {
    port.numberRow(body, `shape:${field}`, label, { min, max, step: 1, decimals: 1 });
  }
  body.append(h("div", { class: "hint" }, TRIM_NOTE));
}

/** Returns a text that changes whenever the properties section of the shape layer needs other fields. */
const controlsOf = (layer: Layer): string =>
  JSON.stringify(
    Shape.groupList(layer).map(({ id, name, hidden, paths }) => [
      id,
      name,
      hidden,
      paths.map((path) => path.id),
    ]),
  );

/** Rebuilds the section if groups or paths have changed, because not every change is reported to this panel. */
function rebuildWhenChanged(layer: Layer, port: SectionPort): void {
  let shownControls = controlsOf(layer);
  port.add({
    refresh() {
      const currentLayer = port.getLayer();
      // If the port has no layer or one of another type, the old text is kept, so nothing is
      // announced for it.
      const controls = currentLayer?.type === "shape" ? controlsOf(currentLayer) : shownControls;
      if (controls === shownControls) return;
      // Stored before the timer runs, so a second refresh with the same groups doesn't announce
      // again.
      shownControls = controls;
      // The timer lets the running refresh finish before the announcement sets off further work.
      setTimeout(() => History.announce({ structure: true, source: "props" }));
    },
  });
}

sections.add({
  id: "shape",
  title: "Lớp hình (Shape)",
  order: 12,
  appliesTo: (layer) => layer.type === "shape",
  build(container, layer, port) {
    const groups = Shape.groupList(layer);
    container.append(
      tools(),
      h("div", { class: "hint" }, "Nhóm hình & đường dẫn (Contents): nhóm trên cùng vẽ đè lên nhóm dưới."),
    );
    rebuildWhenChanged(layer, port);
    // Groups without a single path count as empty too, so the hint can stand above their cards.
    if (!groups.some(({ paths }) => paths.length))
      container.append(h("div", { class: "hint shape-empty" }, EMPTY));
    // The last group in the list is the topmost one, so counting down puts the cards in visual
    // order from top to bottom.
    for (let i = groups.length - 1; i >= 0; i--) addGroupCard(container, groups[i]!, i, groups.length, port);
    addTrim(container, port);
  },
});
