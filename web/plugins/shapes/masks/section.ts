/*
 * Builds the panel section that lists the masks of a layer, with one card for each. A card's head
 * selects or deletes the mask, and its body edits mode, inversion, numbers and path. Numbers and
 * path are addressed by property name, so that they can be animated, whereas mode and inversion
 * are written straight into the mask's object. Deletions and changes of mode or inversion go
 * through `port.restructure`, with a label for the step.
 */
import { App } from "../../../core/app";
import type { SectionPort } from "../../../core/defs";
import type { Layer } from "../../../core/records";
import { sections } from "../../../core/registry";
import { util } from "../../../core/util";
import { vertexCount } from "../../../model/path/bezier";
import { hasSize } from "../../../tools/edited-layers";
import { iconButton } from "../../../ui/icons";
import { type Mask, type MaskField, type MaskMode, Masks } from "../masks-api";
import "./masks.css";

const { h } = util;

const EMPTY =
  "Chưa có mặt nạ. Dùng công cụ Bút (G), Mặt nạ chữ nhật (Q) hoặc Elip (Shift+Q) rồi kéo trên khung xem để " +
  "cắt/ẩn một vùng của lớp.";

/**
 * These limits apply to the input fields. Opacity is entered in percent here and becomes a
 * fraction in `Masks.values`.
 */
const NUMBERS: [label: string, field: MaskField, min: number, max: number, decimals: number][] = [
  ["Làm mờ viền (px)", "feather", 0, 500, 1],
  ["Độ mờ mask (%)", "opacity", 0, 100, 0],
  ["Mở rộng (px)", "expansion", -500, 500, 1],
];

function tools(): HTMLElement {
  const button = (text: string, title: string, run: () => void) =>
    h("button", { type: "button", class: "btn small", title, onclick: run }, text);
  return h(
    "div",
    { class: "prop-tools" },
    button("+ Chữ nhật (cả lớp)", "Thêm mặt nạ chữ nhật bằng đúng khung lớp", () =>
      App.runCommand("mask.addRectLayer"),
    ),
    button("✎ Bút (G)", "Chọn công cụ Bút để vẽ mặt nạ tự do", () => App.setTool("pen")),
  );
}

/**
 * The colour depends on the mask's place in the list and starts again from the first when the
 * colours run out.
 */
function head(layer: Layer, { id, name }: Mask, place: number, port: SectionPort): HTMLElement[] {
  const pick = () => Masks.choose(layer.id, id);
  const title = "Chọn mặt nạ này để sửa đỉnh trên khung xem";
  return [
    h("span", { class: "mask-chip", style: { backgroundColor: Masks.COLORS[place % Masks.COLORS.length]! } }),
    h("button", { type: "button", class: "btn ghost small path-name", title, onclick: pick }, name),
    iconButton("close", "Xóa mặt nạ", () =>
      port.restructure("Xóa mặt nạ", (shown) => Masks.remove(shown, id)),
    ),
  ];
}

/**
 * Adds the fields for the mask's mode and inversion. They look up the mask by its id each time, because undo replaces
 * the mask's object.
 */
function addChoices(body: HTMLElement, { id }: Mask, port: SectionPort): void {
  const mask = () => Masks.list(port.getLayer()).find((one) => one.id === id);
  // If the mask no longer exists, the fields go into a throwaway object and nothing changes.
  const change = (label: string, fields: Partial<Mask>) =>
    port.restructure(label, () => void Object.assign(mask() ?? {}, fields));
  const mode = port.field.select({
    options: Masks.MODES,
    // The result is undefined when the mask is gone, so reading the field doesn't fail.
    get: () => mask()?.mode,
    set: (value: MaskMode) => change("Chế độ mặt nạ", { mode: value }),
  });
  const inverted = port.field.checkbox({
    get: () => mask()?.inverted,
    set: (value: boolean) => change("Đảo mặt nạ", { inverted: value }),
  });
  body.append(port.UI.row("Chế độ", port.add(mode).el), port.UI.row("Đảo (Inverted)", port.add(inverted).el));
}

function addCard(container: HTMLElement, layer: Layer, mask: Mask, place: number, port: SectionPort): void {
  const fold = "Thu gọn / mở mặt nạ này (nhớ cho các lớp khác)";
  // The key contains the mask's name and not its id, so masks of the same name on different layers
  // share it. That is how the folded state can carry over to other layers.
  const body = port.card(container, `maskcard:${mask.name}`, fold, head(layer, mask, place, port));
  // The `active` class goes on the element around the body, so that it marks the whole card
  // including its head.
  body.parentElement?.classList.toggle("active", Masks.getActive(layer) === mask);
  addChoices(body, mask, port);
  for (const [label, field, min, max, decimals] of NUMBERS) {
    // The row receives only the property's name and holds no reference to the mask, so it needs no
    // lookup like the one in `addChoices`.
    port.numberRow(body, Masks.prop(mask, field), label, { min, max, step: 1, decimals });
  }
  const count = `${vertexCount(mask.path)} đỉnh${mask.closed ? "" : " (hở)"}`;
  port.animRow(body, Masks.prop(mask, "path"), [h("span", { class: "hint" }, count)], {
    label: "Đường dẫn (hình dạng)",
    watch: 'Bật keyframe "Đường dẫn" (hoạt hình hình dạng mặt nạ)',
    key: "Thêm/xóa keyframe đường dẫn tại đầu phát",
  });
}

sections.add({
  id: "masks",
  title: "Mặt nạ (Masks)",
  order: 45,
  appliesTo: hasSize,
  build(container, layer, port) {
    const masks = Masks.list(layer);
    container.append(tools());
    // The hint appears below the tools, which are present in either case, so that the first mask
    // can be added from here.
    if (!masks.length) container.append(h("div", { class: "hint" }, EMPTY));
    for (const [place, mask] of masks.entries()) addCard(container, layer, mask, place, port);
  },
});
