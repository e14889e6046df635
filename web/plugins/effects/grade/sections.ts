/*
 * Builds two sections of the properties panel: one for the colour correction, and one that chooses
 * which layers an adjustment layer affects. The controls ask `port.getLayer()` for the layer
 * whenever they read a value, because there may be none by then. Values are changed through
 * `port.edit`, while a change of mode goes through `port.restructure`, as it needs other controls.
 */
import { App } from "../../../core/app";
import type { SectionPort } from "../../../core/defs";
import type { Layer } from "../../../core/records";
import { layerTypes, sections } from "../../../core/registry";
import { util } from "../../../core/util";
import { Renderer } from "../../../engine/renderer/api";
import { Anim } from "../../../model/anim/api";
import { UI } from "../../../ui/api";
import { AdjLayer, type AdjScope, Color } from "../grade-api";
import type { GradeId } from "./formula";
import { NAMES, PROPS } from "./table";
import "./grade.css";

const { h } = util;

const hint = (text = "") => h("div", { class: "hint", text });

/**
 * Calls `resetLayer` without `keepKeys`, so the keyframes of the colour correction are deleted
 * along with the values. It also switches the correction on again.
 */
function reset(port: SectionPort): void {
  App.edit("Đặt lại chỉnh màu", () => {
    const layer = port.getLayer();
    if (layer) Color.resetLayer(layer);
  });
  Renderer.request();
}

function buildParam(container: HTMLElement, id: GradeId, port: SectionPort): void {
  // `hint` is renamed here, because it would otherwise hide the function `hint` of this module.
  const { label, min, max, step, decimals, suffix, hint: title } = PROPS[id];
  const field = UI.field.number({
    ...{ min, max, step, decimals, suffix },
    // Reads the animated value at the playhead rather than the stored one, so the field follows
    // the keyframes. It shows 0 if there is no layer.
    get: () => {
      const layer = port.getLayer();
      return layer ? Anim.value(layer, id, App.state.time) : 0;
    },
    // Typed values can lie outside the range, so they are clamped: an exposure of 7 is stored as
    // 4.
    set: (value: number) =>
      port.edit(label, `cc:${id}`, (layer) => Anim.setValue(layer, id, util.clamp(value, min, max))),
  });
  port.animRow(container, id, [field]).querySelector<HTMLElement>(".prop-label")!.title = title;
}

sections.add({
  id: "color-correct",
  title: "Chỉnh màu",
  order: 40,
  appliesTo: (layer) => Color.isVisual(layer),
  build(container, _layer, port) {
    const switchField = UI.field.checkbox({
      // Compares with `false`, so that a layer on which the switch was never set is shown as on,
      // in agreement with `Color.needed`.
      get: () => port.getLayer()?.colorOn !== false,
      // `void` discards the result of the assignment, so that the callback doesn't return the
      // boolean.
      set: (value: boolean) => port.edit("Bật chỉnh màu", "colorOn", (layer) => void (layer.colorOn = value)),
    });
    const title = "Đưa mọi thông số về mặc định (xóa keyframe chỉnh màu)";
    const resetButton = h(
      "button",
      { class: "btn small", type: "button", title, onclick: () => reset(port) },
      "Đặt lại",
    );
    container.classList.add("grade");
    container.append(UI.row("Bật chỉnh màu", port.add(switchField).el), UI.row("", resetButton));
    for (const id of NAMES) buildParam(container, id, port);
    container.append(
      hint(
        "Nhiệt độ: − lạnh / + ấm. Tint: − magenta / + lục. Tắt hoặc Đặt lại thì không tốn tài nguyên. Xuất video giữ đủ nét.",
      ),
    );
  },
});

function setMode(port: SectionPort, mode: AdjScope["mode"]): void {
  // Rebuild the panel, because only one of the modes shows the list of layers.
  port.restructure("Lớp điều chỉnh: áp cho", (layer) => AdjLayer.setMode(layer, mode));
}

/**
 * The row remembers only the id of the candidate. Whether it is ticked is looked up in the current
 * targets each time, so the box stays right when `setTarget` replaces the array.
 */
function targetRow({ id, name, type }: Layer, port: SectionPort): HTMLElement {
  const box = UI.field.checkbox({
    get() {
      const layer = port.getLayer();
      return Boolean(layer && AdjLayer.targets(layer).includes(id));
    },
    set: (on: boolean) =>
      port.edit(`Lớp điều chỉnh: ${on ? "thêm" : "bỏ"} lớp`, `adj:t:${id}`, (layer) =>
        AdjLayer.setTarget(layer, id, on),
      ),
  });
  // Layers whose type isn't registered get a grey chip.
  const backgroundColor = layerTypes.get(type)?.color ?? "#888";
  const chip = h("span", { class: "adj-chip", style: { backgroundColor } });
  return h("label", { class: "adj-target", title: name }, port.add(box).el, chip, h("span", { text: name }));
}

/**
 * `candidates` is read once, when the section is built. The rows therefore show the layers that
 * lay below at that moment, while the ticks and the note are read anew.
 */
function buildTargets(container: HTMLElement, layer: Layer, port: SectionPort): void {
  const candidates = AdjLayer.candidates(layer);
  if (!candidates.length) {
    const text = "Không có lớp nào bên dưới. Kéo lớp điều chỉnh lên trên các lớp cần áp.";
    container.append(UI.row("Các lớp", hint(text)));
    return;
  }
  const note = hint();
  const rows = candidates.map((one) => targetRow(one, port));
  container.append(UI.row("Các lớp", h("div", { class: "adj-targets" }, rows), "adj-row"), note);
  // Counts the ticked rows instead of the stored targets. `setTarget` stores the ids of all pieces
  // of a clip, and a target may no longer lie below the layer, so the number of targets can be
  // higher than the number of rows.
  const refresh = () => {
    const shown = port.getLayer();
    const targets = shown ? AdjLayer.targets(shown) : [];
    const count = candidates.filter(({ id }) => targets.includes(id)).length;
    note.textContent = count
      ? `Chỉ ${count} lớp được tick nhận hiệu ứng; lớp khác (kể cả xen giữa) giữ nguyên. Chỉ liệt kê lớp nằm bên dưới.`
      : "Chưa tick lớp nào — lớp điều chỉnh chưa tác dụng.";
  };
  // The first call fills the note, which is still empty. The port then gets the same function, as
  // it does for the fields.
  refresh();
  port.add({ refresh });
}

sections.add({
  id: "adjustment-layer",
  title: "Lớp điều chỉnh",
  order: 39,
  appliesTo: ({ type }) => type === "adjustment",
  build(container, layer, port) {
    const scope = UI.field.select({
      options: [
        ["all", "Mọi layer bên dưới"],
        ["sel", "Chỉ layer đã chọn"],
      ],
      // Falls back to the layer for which the section was built, so that the select always has a
      // mode to show.
      get: () => AdjLayer.mode(port.getLayer() ?? layer),
      set: (mode: AdjScope["mode"]) => setMode(port, mode),
    });
    container.append(UI.row("Áp cho", port.add(scope).el));
    // The mode is checked only while building, so a new mode needs a new panel to show or hide the
    // list.
    if (AdjLayer.mode(layer) === "sel") buildTargets(container, layer, port);
    else {
      container.append(
        hint(
          'Hiệu ứng trong mục "Chỉnh màu" của lớp này áp lên mọi lớp nằm bên dưới (trong thời gian của lớp; độ mờ và mặt nạ giới hạn mức / vùng tác dụng).',
        ),
      );
    }
  },
});
