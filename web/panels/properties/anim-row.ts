/*
 * Builds the row through which one property of a layer is animated: stopwatch, label, value
 * controls, keyframe button and, where expressions are available, their button. Clicks go to
 * `Anim` or `App.Expr` with the layer's id, and nothing is updated here directly. The row instead
 * registers a refresher with the port, which reads the layer again and sets the CSS classes that
 * show its state.
 */
import { App } from "../../core/app";
import type { SectionPort } from "../../core/defs";
import { util } from "../../core/util";
import { Anim } from "../../model/anim/api";
import { iconButton } from "../../ui/icons";
import type { AnimRowTexts, Control } from "./api";

const { h } = util;

const ICON_SIZE = 14;
const DIAMOND = '<path d="M12 4l8 8-8 8-8-8z" fill="currentColor"/>';
// Runs when the module loads, so the icon exists before a row asks for it.
App.registerIcon("keyframe", DIAMOND);

/**
 * Builds the row of an animated property. While the property's expression editor is open, it is shown below the row.
 */
export function animRow(
  port: SectionPort,
  container: HTMLElement,
  prop: string,
  controls: readonly Control[],
  texts: AnimRowTexts = {},
): HTMLElement {
  const layer = port.getLayer()!;
  // The handlers keep the id, not the layer, because undo replaces layer objects.
  const { id } = layer;
  const label = texts.label ?? Anim.propLabel(layer, prop);
  // Alt+click opens the expression editor; without `App.Expr` it toggles the stopwatch like a
  // plain click.
  const toggle = ({ altKey }: MouseEvent) => {
    if (altKey && App.Expr) App.Expr.open(id, prop);
    else Anim.toggleStopwatch(id, prop);
  };
  const toggleHere = () => Anim.toggleKeyHere(id, prop);
  const watchTitle = texts.watch ?? `Bật/tắt keyframe cho "${label}"`;
  const keyTitle = texts.key ?? "Thêm/xóa keyframe tại đầu phát";
  const watch = iconButton("stopwatch", watchTitle, toggle, ICON_SIZE);
  const key = iconButton("keyframe", keyTitle, toggleHere, ICON_SIZE);
  key.classList.add("key-btn");
  // Fields are registered with the port and so get refreshed; plain elements are inserted as they
  // are.
  const elements = controls.map((control) =>
    control instanceof HTMLElement ? control : port.add(control).el,
  );
  const row = h(
    "div",
    { class: "prop-row anim-row" },
    watch,
    h("span", { class: "prop-label", text: label }),
    h("div", { class: "prop-ctrl" }, elements),
    key,
    App.Expr?.button(id, prop),
  );
  container.append(row);
  if (App.Expr?.isOpen(id, prop)) container.append(App.Expr.editor(id, prop));
  port.add({
    refresh() {
      const shown = port.getLayer();
      if (!shown) return;
      // With keys at 1 s and 3 s, the stopwatch is on at any time, but the keyframe button only
      // while the playhead is at one of them.
      const keyed = Anim.hasKeys(shown, prop);
      watch.classList.toggle("on", keyed);
      key.classList.toggle("unkeyed", !keyed);
      key.classList.toggle("on", keyed && !!Anim.keyAt(shown, prop, App.state.time));
      row.classList.toggle("exprd", !!shown.expr?.[prop]?.on);
    },
  });
  return row;
}
