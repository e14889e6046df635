/*
 * Provides two ways to edit speed and direction: a dialog for several clips and a section for one
 * layer. Both use the same number range and preset buttons, and both end in `VideoSpeed.apply`.
 * The dialog collects the values in local variables until the user confirms, while the section
 * applies each accepted value at once.
 */
import { App } from "../../../core/app";
import type { SchemaItem, SectionPort } from "../../../core/defs";
import type { Layer } from "../../../core/records";
import { util } from "../../../core/util";
import { UI } from "../../../ui/api";
import { VideoSpeed } from "../clip-speed-api";
import { canChangeDirection, MAX_SPEED, MIN_SPEED, sameSpeed } from "./edits";
import "./speed.css";

const { h } = util;
const PRESETS = [0.25, 0.5, 0.75, 1, 1.5, 2, 3, 4];
const NOTE =
  "< 1x = chậm (clip dài ra), > 1x = nhanh (clip ngắn lại). Clip phía sau cùng hàng tự dời theo. Phát ngược: không có tiếng.";

const NUMBER: SchemaItem = { min: MIN_SPEED, max: MAX_SPEED, step: 0.05, decimals: 2, suffix: "x" };

/** Creates a button for each common playback speed and highlights the present speed. */
function presets(get: () => number, choose: (speed: number) => void) {
  const buttons = PRESETS.map((speed) =>
    h("button", { class: "btn small", type: "button", onclick: () => choose(speed) }, `${speed}x`),
  );
  // Compares with a small tolerance, so rounding errors don't matter. At a speed between the
  // presets, such as 1.1, no button is highlighted.
  const refresh = () => {
    for (const [i, button] of buttons.entries()) {
      button.classList.toggle("primary", sameSpeed(PRESETS[i]!, get()));
    }
  };
  refresh();
  return { el: h("div", { class: "speed-presets" }, buttons), refresh };
}

export function openSpeedDialog(clips: readonly Layer[]): void {
  const [first] = clips;
  // With an empty list, `apply` just shows its warning and makes no edit.
  if (!first) {
    VideoSpeed.apply([]);
    return;
  }
  // Keeps ids instead of layers, and looks the layers up again on confirmation. Clips that no
  // longer exist by then are dropped.
  const ids = clips.map(({ id }) => id);
  const wasReversed = Boolean(first.reverse);
  // The first clip supplies the initial values, but the confirmed speed goes to all clips.
  let speed = App.clipSpeed(first);
  let reversed = wasReversed;
  // Serves the number field and the presets alike, so each must be refreshed when the other
  // changes the value.
  const set = (value: number) => {
    speed = value;
    field.refresh();
    buttons.refresh();
  };
  const field = UI.field.number({ ...NUMBER, get: () => speed, set });
  const buttons = presets(() => speed, set);
  const direction = UI.field.checkbox({ get: () => reversed, set: (on: boolean) => void (reversed = on) });
  const apply = (close: () => void) => {
    close();
    const layers = ids.map((id) => App.getLayer(id)).filter((layer) => layer !== null);
    // An untouched checkbox passes `undefined`, so a mixed selection keeps its directions. If the
    // first clip runs forwards and the second is reversed, changing just the speed leaves the
    // second reversed.
    VideoSpeed.apply(layers, speed, reversed === wasReversed ? undefined : reversed);
  };
  UI.dialog({
    title: "Tốc độ clip",
    width: 380,
    content: [
      UI.row("Tốc độ", field.el),
      buttons.el,
      clips.some(canChangeDirection) && UI.row("Phát ngược", direction.el),
      h("p", { class: "hint", text: NOTE }),
    ],
    buttons: [{ label: "Hủy" }, { label: "Áp dụng", primary: true, run: apply }],
  });
}

export function buildSection(container: HTMLElement, given: Layer, port: SectionPort): void {
  const speed = () => App.clipSpeed(port.getLayer());
  const apply = (value?: number, reverse?: boolean) => {
    // Asks the port each time instead of using `given`, which serves only to decide whether the
    // direction row is shown.
    const layer = port.getLayer();
    if (layer) VideoSpeed.apply([layer], value, reverse);
  };
  const field = port.add(
    UI.field.number({
      ...NUMBER,
      get: speed,
      // For a value that wasn't typed, the refresh runs after the current handler and puts the
      // clip's real speed back into the field.
      set(value: number, info) {
        if (info?.typed) apply(value);
        // Ignore the values while the user drags the number, because each change of the speed also changes the clip's
        // length and moves the later clips. Only a typed number is applied.
        else queueMicrotask(field.refresh);
      },
    }),
  );
  container.append(UI.row("Tốc độ", field.el), port.add(presets(speed, apply)).el);
  if (!canChangeDirection(given)) return;
  const direction = port.add(
    UI.field.checkbox({
      get: () => port.getLayer()?.reverse,
      set: (on: boolean) => apply(undefined, on),
    }),
  );
  const note = h("span", { class: "hint", text: "không có tiếng" });
  container.append(UI.row("Phát ngược ◀", [direction.el, note]));
}
