import { App } from "../../../core/app";
import type { SectionPort } from "../../../core/defs";
import type { Layer } from "../../../core/records";
import { util } from "../../../core/util";
import { UI } from "../../../ui/api";
import { IK } from "../ik-api";

const { h } = util;

const lowerOf = (layer: Layer | null): Layer | null =>
  layer?.ik ? layer : (App.getLayer(layer?.ikLower) ?? null);

function addCreateButton(container: HTMLElement, { field, getLayer }: SectionPort): void {
  container.append(
    h("p", { class: "hint" }, "Chọn bàn tay (cha: cẳng tay → bắp tay) rồi bấm. Kéo đích để gập khuỷu."),
    field.button({
      label: "Tạo IK 2 khúc từ lớp này",
      run() {
        const layer = getLayer();
        if (layer) IK.create({ layers: [layer] });
      },
    }).el,
  );
}

/**
 * Builds the section for inverse kinematics in the properties panel of a layer. The layer may be the upper or the
 * lower part of a limb, such as an upper arm or a forearm.
 */
export function buildSection(container: HTMLElement, layer: Layer, port: SectionPort): void {
  const lower = () => lowerOf(port.getLayer());
  const found = lowerOf(layer);
  if (!found?.ik) {
    addCreateButton(container, port);
    return;
  }
  const { ik } = found;
  const end = App.getLayer(ik.end);
  const target = App.getLayer(ik.target);
  const names = [App.getLayer(ik.upper)?.name ?? "?", found.name, end?.name].filter(Boolean);
  const check = (label: string, get: () => boolean, change: (on: boolean) => void) =>
    UI.row(label, port.add(port.field.checkbox({ get, set: change })).el);
  const button = (label: string, run: (now: Layer) => void) =>
    port.field.button({
      label,
      run() {
        const now = lower();
        if (now) run(now);
      },
    }).el;
  container.append(
    h("p", null, names.join(" → ")),
    check(
      "Bật IK",
      () => lower()?.ik?.on !== false,
      (on) => {
        const now = lower();
        if (now) IK.setOn(now, on);
      },
    ),
    check(
      "Đảo hướng gập khuỷu",
      () => Boolean(lower()?.ik?.flip),
      (on) => {
        const now = lower();
        if (now) IK.setFlip(now, on);
      },
    ),
    h(
      "div",
      { class: "ik-buttons" },
      button(`Chọn đích${target ? ` (${target.name})` : ""}`, (now) => {
        const found = App.getLayer(now.ik!.target);
        if (found) App.setSelection([found.id]);
      }),
      button("Ghi tư thế thành keyframe", IK.bake),
      button("Gỡ IK", (now) => IK.remove(now)),
    ),
  );
}
