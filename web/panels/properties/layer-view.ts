/*
 * Fills the properties panel for one layer: a header with type and name, then a series of foldable
 * sections. Fields read through `port.getLayer()` and write through `port.edit`, so they keep
 * working after undo has replaced the layer object. Fields registered with `port.add` are updated
 * by the panel's shared refresh.
 */
import { App } from "../../core/app";
import type { SectionPort } from "../../core/defs";
import type { Layer } from "../../core/records";
import { sections } from "../../core/registry";
import { util } from "../../core/util";
import { Engine } from "../../engine/playback/api";
import { canSound } from "../../model/layer";
import { UI } from "../../ui/api";
import type { NumState } from "./num-field";
import { section } from "./section";
import { buildTiming } from "./timing";
import { buildTransform } from "./transform";

const { h } = util;

/**
 * The layer's type may be unknown; the chip then gets the icon "layers" and no color.
 */
function header(layer: Layer, port: SectionPort): HTMLElement {
  const type = App.layerType(layer);
  const name = UI.field.text({
    get: () => port.getLayer()?.name,
    set: (value: string) => port.edit("Đổi tên lớp", "name", (shown) => void (shown.name = value)),
  });
  name.input?.setAttribute("aria-label", "Tên lớp");
  const chip = { class: "props-chip", title: type?.label, style: { backgroundColor: type?.color ?? "" } };
  return h(
    "div",
    { class: "props-head" },
    h("span", { ...chip, html: App.icon(type?.icon ?? "layers", 14) }),
    port.add(name).el,
  );
}

const severalHint = (count: number, { name }: Layer): HTMLElement =>
  h("div", {
    class: "hint props-several",
    text:
      `Đang chọn ${count} lớp: biến đổi / keyframe áp cho TẤT CẢ (kéo = cộng độ lệch, gõ số = đặt giá trị ` +
      `chung). Hiển thị theo lớp "${name}".`,
  });

function buildSound(body: HTMLElement, port: SectionPort): void {
  const volume = { step: 1, decimals: 0, suffix: "%", min: 0, max: 400 };
  port.animRow(body, "volume", [port.numField("volume", null, volume)]);
  const muted = UI.field.checkbox({
    get: () => port.getLayer()?.muted,
    set(value: boolean) {
      port.edit("Tắt tiếng", "muted", (layer) => void (layer.muted = value));
      // `port.edit` changes the layer and requests a new picture, but doesn't touch the sound, so
      // the media are synced separately with the present play state.
      Engine.syncMedia(Engine.playing);
    },
  });
  body.append(UI.row("Tắt tiếng", port.add(muted).el));
}

/**
 * Needs a layer type with `properties`; `buildLayer` checks this before it adds the section.
 */
function buildTypeOptions(body: HTMLElement, layer: Layer, port: SectionPort): void {
  const type = App.layerType(layer)!;
  // The prefix `d:` keeps undo keys of `data` apart from those of the layer itself: a data field
  // `name` gets `d:name` and doesn't merge with renaming the layer.
  const fields = UI.buildSchema(body, type.properties!, {
    get: (key) => port.getLayer()?.data[key] ?? "",
    set: (key, value) =>
      port.edit(`Sửa ${type.label}`, `d:${key}`, (shown) => void (shown.data[key] = value)),
  });
  // `add` is passed without its object, which works because it doesn't use `this`.
  fields.forEach(port.add);
}

/**
 * Builds the panel for one layer: first the layer's own sections, then those of other modules. `refresh` updates all
 * controls of the panel.
 */
export function buildLayer(
  root: HTMLElement,
  layer: Layer,
  port: SectionPort,
  state: NumState,
  refresh: () => void,
): void {
  const type = App.layerType(layer);
  const { length: selected } = App.getSelectedLayers();
  root.append(header(layer, port));
  if (selected > 1) root.append(severalHint(selected, layer));
  section(root, "Biến đổi (Transform)", (body) => buildTransform(body, layer, port, state));
  section(root, "Thời gian", (body) => buildTiming(body, port));
  if (canSound(layer)) {
    section(root, "Âm thanh", (body) => buildSound(body, port), false, "audio");
  }
  if (type?.properties) {
    section(root, type.label, (body) => buildTypeOptions(body, layer, port), false, `type:${type.id}`);
  }
  sections.each((def) => {
    if (!def.appliesTo(layer)) return;
    // A folded section may be built later, when `layer` is already outdated, so the present object
    // is preferred.
    const build = (body: HTMLElement) => def.build(body, port.getLayer() ?? layer, port);
    // The prefix `plugin:` keeps the fold state of a section with the id "audio" apart from the
    // built-in one.
    section(root, def.title ?? def.id, build, def.collapsed, `plugin:${def.id}`, refresh);
  });
}
