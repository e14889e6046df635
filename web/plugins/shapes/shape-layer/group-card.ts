/*
 * Builds the card of one shape group in the properties panel: buttons and name in its head, then
 * rows for paths, size, transform, fill and stroke. Handlers keep only ids and look up the current
 * records through the port when they run. Single decisions such as switches, names and order go
 * through `port.restructure`, while values that change continuously, such as colours and lengths,
 * use `port.edit` with a key that merges quick steps.
 */
import { App } from "../../../core/app";
import type { SchemaItem, SectionPort } from "../../../core/defs";
import { util } from "../../../core/util";
import { vertexCount } from "../../../model/path/bezier";
import { iconButton } from "../../../ui/icons";
import {
  Shape,
  type ShapeFill,
  type ShapeGroupEntry,
  type ShapePath,
  type ShapeStroke,
} from "../shape-layer-api";
import { type Axis, groupBox, lengthOf, setGroupSize } from "./size";

const { h } = util;

const CAPS = [
  ["butt", "Phẳng (Butt)"],
  ["round", "Tròn (Round)"],
  ["square", "Vuông (Square)"],
] as const;
const JOINS = [
  ["miter", "Nhọn (Miter)"],
  ["round", "Tròn (Round)"],
  ["bevel", "Vát (Bevel)"],
] as const;

const PLAIN = { step: 1, decimals: 1 };
const PERCENT = { step: 1, decimals: 0, min: 0, max: 100 };
const LENGTH = { step: 1, decimals: 1, min: 0, max: 2000 };

/**
 * The field names are passed to `group.prop`, so one table serves all groups: `posX` becomes
 * `shape:posX` for the root and `shape:g:` with id and field for the others.
 */
const TRANSFORM: [field: string, label: string, options: typeof PLAIN][] = [
  ["posX", "Vị trí X", PLAIN],
  ["posY", "Vị trí Y", PLAIN],
  ["anchorX", "Điểm neo X", PLAIN],
  ["anchorY", "Điểm neo Y", PLAIN],
  ["scaleX", "Tỉ lệ X (%)", PLAIN],
  ["scaleY", "Tỉ lệ Y (%)", PLAIN],
  ["rot", "Xoay (°)", PLAIN],
  ["opacity", "Độ mờ nhóm (%)", PERCENT],
];

/**
 * The fields of one group of a shape layer in the properties panel. The group is looked up each time, because undo
 * and edits replace its records.
 */
class GroupCard {
  constructor(
    readonly port: SectionPort,
    readonly id: string,
  ) {}

  /**
   * Undefined when there is no layer or the group is no longer listed. The fields must cope with
   * both while the panel still shows an old card.
   */
  get group(): ShapeGroupEntry | undefined {
    const layer = this.port.getLayer();
    return layer ? Shape.groupList(layer).find(({ id }) => id === this.id) : undefined;
  }

  /**
   * Creates an input field for the group's fill or stroke. `undoLabel` is the name of the undo step. With
   * `mergesSteps`, quick successive changes become one undo step.
   */
  style<P extends "fill" | "stroke", K extends keyof (ShapeFill & ShapeStroke)>(
    part: P,
    key: K & keyof ShapeGroupEntry[P],
    label: string,
    def: SchemaItem & { type: "checkbox" | "color" | "select" | "number" },
    undoLabel: string,
    mergesSteps = false,
  ): HTMLElement {
    // `set` below is a method with its own `this`, so it needs these as variables. The arrow
    // functions still see the card.
    const { port, id } = this;
    const put = (value: unknown) => {
      // Looked up only when the change is carried out, so that the value goes to the current
      // record. If the group is gone, nothing happens.
      const record = this.group?.[part];
      if (record) Object.assign(record, { [key]: value });
    };
    const field = port.field[def.type]({
      ...def,
      get: () => this.group?.[part][key],
      set(value) {
        // The key names part, field and group. Changes to the colours of fill and stroke, or of
        // two groups, thus never merge into one undo step.
        if (mergesSteps) port.edit(undoLabel, `${part}${String(key)}${id}`, () => put(value));
        else port.restructure(undoLabel, () => put(value));
      },
    });
    return port.UI.row(label, port.add(field).el);
  }
}

function pathRows(body: HTMLElement, { id, name, closed, path }: ShapePath, port: SectionPort): void {
  const pick = () => App.Masks?.choose(port.getLayer()?.id ?? null, id);
  // A path without this flag counts as closed, as in the evaluation.
  const isClosed = h("input", { type: "checkbox", checked: closed !== false });
  isClosed.addEventListener("change", () =>
    port.restructure("Đóng/mở đường dẫn", (layer) => {
      // The path is searched again by its id, because the record that the row was built from may
      // have been replaced.
      const shown = Shape.ensure(layer).paths.find((one) => one.id === id);
      if (shown) shown.closed = isClosed.checked;
    }),
  );
  const remove = () =>
    port.restructure("Xóa đường dẫn", (layer) => {
      // The path must go first. Only then can `pruneGroups` see that its group has become empty
      // and remove it together with its keyframes.
      App.Masks?.remove(layer, id);
      Shape.pruneGroups(layer);
    });
  const title = "Chọn đường dẫn để sửa đỉnh trên khung xem";
  // Determined once, while the row is built.
  const active = App.Masks?.getActive(port.getLayer())?.id === id;
  body.append(
    h(
      "div",
      { class: active ? "shape-path active" : "shape-path" },
      h("button", { type: "button", class: "btn ghost small path-name", title, onclick: pick }, name),
      h("label", { class: "shape-closed" }, isClosed, " kín"),
      iconButton("close", "Xóa đường dẫn", remove, 12),
    ),
  );
  // The shape is animated under the same `mask:` property that `pathAt` reads. The number of
  // vertices comes from the stored path, not from the animated one.
  port.animRow(body, `mask:${id}:path`, [h("span", { class: "hint" }, `${vertexCount(path)} đỉnh`)], {
    label: "Hình dạng",
    watch: "Bật keyframe hình dạng đường dẫn",
    key: "Thêm/xóa keyframe đường dẫn tại đầu phát",
  });
}

function sizeRow({ port, id }: GroupCard, label: string, axis: Axis): HTMLElement {
  // The group's record has no field for its size. The value is measured from the group's box at
  // the current time and is 0 if there is no box. `PLAIN` has no limits, so spreading it leaves
  // the two above intact.
  const field = port.field.number({
    min: 0.1,
    max: 100_000,
    ...PLAIN,
    get() {
      const layer = port.getLayer();
      const box = layer && groupBox(layer, id, App.state.time);
      return box ? lengthOf(box, axis) : 0;
    },
    // The axis is part of the key, which keeps changes of width and height in separate undo steps.
    set: (v: number) =>
      port.edit("Kích thước nhóm hình", `shsize${id}${axis}`, (layer) => setGroupSize(layer, id, axis, v)),
  });
  return port.UI.row(label, port.add(field).el);
}

const heading = (text: string) => h("div", { class: "shape-heading" }, text);

function styleRows(body: HTMLElement, card: GroupCard, group: ShapeGroupEntry): void {
  const { port } = card;
  const length = { type: "number" as const, ...LENGTH };
  body.append(
    heading("Tô màu (Fill)"),
    card.style("fill", "on", "Bật tô", { type: "checkbox" }, "Bật/tắt tô màu"),
    card.style("fill", "color", "Màu tô", { type: "color" }, "Màu tô", true),
  );
  // Opacities and the stroke's width are read by property name through `Anim`, so they get number
  // rows. Colour, caps, joins and dashes are read directly from the record and therefore use
  // `card.style`.
  port.numberRow(body, group.prop("fillOpacity"), "Độ mờ tô (%)", PERCENT);
  body.append(
    heading("Nét viền (Stroke)"),
    card.style("stroke", "on", "Bật viền", { type: "checkbox" }, "Bật/tắt viền"),
    card.style("stroke", "color", "Màu viền", { type: "color" }, "Màu viền", true),
  );
  port.numberRow(body, group.prop("strokeWidth"), "Độ dày (px)", { ...PLAIN, min: 0, max: 500 });
  port.numberRow(body, group.prop("strokeOpacity"), "Độ mờ viền (%)", PERCENT);
  body.append(
    card.style("stroke", "cap", "Đầu nét (Cap)", { type: "select", options: CAPS }, "Đầu nét"),
    card.style("stroke", "join", "Góc nối (Join)", { type: "select", options: JOINS }, "Góc nối"),
    card.style("stroke", "dash", "Nét đứt (px, 0 = liền)", length, "Nét đứt", true),
    card.style("stroke", "gap", "Khoảng hở (px)", length, "Khoảng hở nét đứt", true),
  );
}

function nameBox({ id, name }: ShapeGroupEntry, port: SectionPort): HTMLInputElement {
  const box = h("input", {
    class: "f-input shape-name",
    value: name,
    title: "Tên nhóm (gõ để đổi tên)",
    "aria-label": "Tên nhóm",
  });
  box.addEventListener("keydown", (event) => {
    // Keeps typed keys from reaching handlers further up in the page.
    event.stopPropagation();
    // While an input method composes a character, Enter only confirms it and must not leave the
    // field.
    if (event.isComposing) return;
    // The old name is put back before the field loses focus, so the typed text isn't taken over.
    if (event.key === "Escape") box.value = name;
    if (event.key === "Escape" || event.key === "Enter") box.blur();
  });
  box.addEventListener("change", () =>
    port.restructure("Đổi tên nhóm hình", (layer) => Shape.renameGroup(layer, id, box.value)),
  );
  return box;
}

function head(group: ShapeGroupEntry, place: number, count: number, port: SectionPort): HTMLElement[] {
  const { id, hidden } = group;
  // `last` is the index at which a move would leave the list. With three groups, the button for up
  // is disabled at 2 and the one for down at 0.
  const move = (text: string, title: string, direction: 1 | -1, last: number) => {
    const run = () =>
      port.restructure("Đổi thứ tự nhóm hình", (layer) => void Shape.moveGroup(layer, id, direction));
    const props = { type: "button", class: "icon-btn", title, disabled: place === last, onclick: run };
    return h("button", props, text);
  };
  // Uses the state from when the card was built, so the action matches the icon and the title
  // shown.
  const show = () =>
    port.restructure(hidden ? "Hiện nhóm hình" : "Ẩn nhóm hình", (layer) =>
      Shape.setGroupHidden(layer, id, !hidden),
    );
  return [
    iconButton(hidden ? "eyeoff" : "eye", hidden ? "Đang ẩn — bấm để hiện nhóm" : "Ẩn nhóm này", show, 14),
    nameBox(group, port),
    move("▲", "Đưa nhóm lên trên (vẽ đè lên nhóm khác)", 1, count - 1),
    move("▼", "Đưa nhóm xuống dưới", -1, 0),
    iconButton("close", "Xóa nhóm (cả đường dẫn của nhóm)", () =>
      port.restructure("Xóa nhóm hình", (layer) => Shape.removeGroup(layer, id)),
    ),
  ];
}

/**
 * Adds the fields of a shape layer's group to the properties panel. `place` is the group's index, counted from the
 * lowest of `count` groups.
 */
export function addGroupCard(
  container: HTMLElement,
  group: ShapeGroupEntry,
  place: number,
  count: number,
  port: SectionPort,
): void {
  const buttons = head(group, place, count, port);
  const body = port.card(container, `shapegrp:${group.id}`, "Thu gọn / mở nhóm này", buttons);
  const card = new GroupCard(port, group.id);
  // The class goes to the element around the body, so it can also affect the head. The second
  // argument removes it again for visible groups.
  body.parentElement!.classList.toggle("shape-hidden", group.hidden);
  for (const path of group.paths) pathRows(body, path, port);
  // A group without paths has no extent to measure or change, so it gets no size fields.
  if (group.paths.length) body.append(sizeRow(card, "Rộng (px)", "x"), sizeRow(card, "Cao (px)", "y"));
  for (const [field, label, options] of TRANSFORM) port.numberRow(body, group.prop(field), label, options);
  styleRows(body, card, group);
}
