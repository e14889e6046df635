/*
 * Stores the alpha lock and the mirroring of layers as optional flags, and offers them as methods,
 * as check boxes in two sections and as menu commands. The commands for these flags go through
 * `QuickDraw`, which changes the selected layers in one edit, while a check box edits through its
 * section's port. Both ways end in `setSwitch`, so they leave a flag either true or absent. Images
 * can also be converted to drawings here, with `Draw` doing the work.
 */
import { App } from "../../../core/app";
import type { SectionPort } from "../../../core/defs";
import type { Layer } from "../../../core/records";
import { commands, sections } from "../../../core/registry";
import { util } from "../../../core/util";
import { Renderer } from "../../../engine/renderer/api";
import { Draw, type DrawingData, isPaintable } from "../../../layers/drawing/api";
import { isVisual } from "../../../model/layer";
import { outermost } from "../../../model/project/carriers";
import { UI } from "../../../ui/api";
import { QuickDraw, type QuickDrawApi } from "../quick-draw-api";

const { h } = util;

type Switch = "alphaLock" | "flipH" | "flipV";

/**
 * Turns a switch of a layer on or off. The field of a switch that is off is deleted, because projects store only
 * switches that are on.
 */
function setSwitch(layer: Layer, field: Switch, on: boolean): void {
  if (on) layer[field] = true;
  else delete layer[field];
}

const lockLabel = (on: boolean) => (on ? "Bật khóa alpha" : "Tắt khóa alpha");

export const switches = {
  toggleAlphaLock(on) {
    // Other kinds of selected layers are skipped silently; the warning appears only when none is
    // left.
    const layers = App.getSelectedLayers().filter(isPaintable);
    if (!layers.length) {
      UI.toast("Hãy chọn một lớp vẽ (hoặc lớp ảnh)", "warn");
      return;
    }
    // Without `on`, the first layer decides for all, so a mixed selection ends up uniform: if the
    // first is locked and the second isn't, both are unlocked.
    const next = on ?? !layers[0]!.alphaLock;
    App.edit(lockLabel(next), () => {
      for (const layer of layers) setSwitch(layer, "alphaLock", next);
    });
    UI.toast(`Khóa alpha: ${next ? "BẬT — vẽ chỉ tô lên phần đã có nét, không tràn ra ngoài" : "TẮT"}`);
    App.emit("alphalock:changed", { on: next });
  },

  flip(axis) {
    const layers = App.getSelectedLayers().filter(isVisual);
    if (!layers.length) {
      UI.toast("Hãy chọn lớp cần lật", "warn");
      return;
    }
    const field = axis === "v" ? "flipV" : "flipH";
    App.edit(axis === "v" ? "Lật dọc" : "Lật ngang", () => {
      // Unlike the lock, each layer that `outermost` returns toggles its own flag: if one is
      // mirrored and another isn't, they swap states.
      for (const layer of outermost(layers, App.state.time, "scale")) setSwitch(layer, field, !layer[field]);
    });
    Renderer.request();
  },
} satisfies Partial<QuickDrawApi>;

/** Creates a check box for a switch of the selected layer. */
function row(port: SectionPort, title: string, field: Switch, label: (on: boolean) => string, hint?: string) {
  const box = port.add(
    port.field.checkbox({
      // A switch that is off has no field, so this reads undefined, not false.
      get: () => port.getLayer()?.[field],
      set: (on: boolean) => port.edit(label(on), field, (layer) => setSwitch(layer, field, on)),
    }),
  );
  box.input?.setAttribute("aria-label", title);
  return UI.row(title, [box.el, hint && h("span", { class: "hint" }, hint)]);
}

sections.add({
  id: "drawlock",
  title: "Vẽ trên lớp",
  order: 20,
  appliesTo: isPaintable,
  build(container, layer, port) {
    container.append(row(port, "Khóa alpha", "alphaLock", lockLabel, "vẽ không tràn (phím /)"));
    if (layer.type === "image") {
      const convert = () => {
        // Asks for the layer when the button is clicked instead of relying on the one that `build`
        // received, and does nothing if there is none.
        const shown = port.getLayer();
        if (shown) Draw.convertImage(shown);
      };
      container.append(
        port.field.button({ label: "Chuyển thành lớp vẽ (vẽ / tẩy lên ảnh)", run: convert }).el,
      );
    } else if ((layer.data as DrawingData).fromMedia) {
      const note = "Lớp vẽ này được chuyển từ ảnh (vẫn xếp chung hàng với ảnh / lớp vẽ khác).";
      container.append(h("p", { class: "hint" }, note));
    }
  },
});

sections.add({
  id: "flip",
  title: "Lật hình",
  order: 21,
  collapsed: true,
  appliesTo: isVisual,
  build(container, _layer, port) {
    for (const [title, field] of [
      ["Lật ngang ↔", "flipH"],
      ["Lật dọc ↕", "flipV"],
    ] as const) {
      // The edit gets the same name whether the flag is turned on or off.
      container.append(row(port, title, field, () => title));
    }
  },
});

const command = { category: "Lớp", contexts: ["layer"] };

commands.add({
  ...command,
  id: "layer.alphaLock",
  menu: ["layer", 24.1, "line"],
  label: "Khóa alpha (vẽ không tràn ra ngoài nét có sẵn)",
  shortcut: "/",
  layerMenu: ["rows", 25],
  checked: () => Boolean(App.getSelectedLayer()?.alphaLock),
  // Passes no value, which makes the lock toggle.
  run: () => QuickDraw.toggleAlphaLock(),
});
commands.add({
  ...command,
  id: "layer.toDrawing",
  menu: ["layer", 24.2],
  label: "Chuyển ảnh thành lớp vẽ (vẽ / tẩy lên ảnh)",
  layerMenu: ["transform", 90],
  enabled: () => {
    const layer = App.getSelectedLayer();
    return layer?.type === "image" && !layer.locked;
  },
  // The assertion relies on `enabled`, which requires a selected image that isn't locked.
  run: () => Draw.convertImage(App.getSelectedLayer()!),
});
commands.add({
  ...command,
  id: "layer.flipH",
  menu: ["layer", 24.3],
  label: "Lật ngang (gương trái ↔ phải)",
  shortcut: "Alt+Shift+H",
  layerMenu: ["transform", 60],
  run: () => QuickDraw.flip("h"),
});
commands.add({
  ...command,
  id: "layer.flipV",
  menu: ["layer", 24.4],
  label: "Lật dọc (trên ↕ dưới)",
  shortcut: "Alt+Shift+V",
  layerMenu: ["transform", 70],
  run: () => QuickDraw.flip("v"),
});
