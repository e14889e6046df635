import { App } from "../../../core/app";
import { plugins } from "../../../core/registry";
import { util } from "../../../core/util";
import { Anim } from "../../../model/anim/api";
import { Project } from "../../../model/project/api";
import type { ExprApi } from "../../../panels/properties/api";
import { UI } from "../../../ui/api";
import { Expr } from "../expressions-api";
import { editor, focusEditor } from "./editor";
import { expressionOf, isOpen, toggle } from "./edits";
import { errorOf } from "./errors";
import { finalValue } from "./evaluate";
import { isClear } from "./meant";
import "./marks";
import "./refs";
import "./upgrade";
import "./expressions.css";

Anim.exprEval = finalValue;

const LOOKS = { none: "Chưa có", off: "Đang tắt", on: "Đang bật" };

/**
 * Opens the editor for a property that was clicked in the timeline. The properties panel shows only the selected
 * layer, so the layer is selected first.
 */
function open(layerId: string, prop: string): void {
  const isOtherLayer = App.getLayer(layerId) && App.getSelectedLayer()?.id !== layerId;
  if (isOtherLayer) App.setSelection([layerId]);
  if (!isOtherLayer || !isOpen(layerId, prop)) toggle(layerId, prop);
  if (!isOpen(layerId, prop)) return;
  UI.revealPanel("properties");
  focusEditor(layerId, prop);
}

const members: ExprApi = {
  has: (layer, prop) => Boolean(layer.expr?.[prop]),
  isOn: (layer, prop) => Boolean(layer.expr?.[prop]?.on),
  isClear(layer, prop) {
    const home = Project.getCompData(Project.compIdOf(layer));
    const expression = layer.expr?.[prop];
    return !home || !expression || isClear(expression, home, layer);
  },
  error: (layer, prop) => (Expr.isOn(layer, prop) ? errorOf(layer.id, prop) : null),
  open,
  isOpen,
  editor,

  button(layerId, prop) {
    const expression = expressionOf(layerId, prop);
    const look = expression ? (expression.on ? "on" : "off") : "none";
    const title = `Biểu thức (Alt+bấm đồng hồ). ${LOOKS[look]}`;
    const onclick = () => Expr.open(layerId, prop);
    return util.h("button", { type: "button", class: `icon-btn expr-btn ${look}`, title, onclick }, "=");
  },
};
Object.assign(Expr, members);

plugins.add({
  id: "expressions",
  name: "Biểu thức (Expressions)",
  description: "Alt+bấm đồng hồ để nhập biểu thức cho Vị trí/Tỉ lệ/Xoay/Độ mờ/ghim Puppet.",
});
