import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { Renderer } from "../../../engine/renderer/api";
import { Anim, type LayerExpression } from "../../../model/anim/api";
import { History } from "../../../model/history/api";
import { recordError } from "./errors";
import { forgetDeleted } from "./meant";
import { keyOf } from "./running";

/** The properties whose expression editors are open. The editors stay open after undo. This state is never saved. */
const openEditors = new Set<string>();

export const isOpen = (layerId: string, prop: string): boolean => openEditors.has(keyOf(layerId, prop));

export const expressionOf = (layerId: string, prop: string): LayerExpression | undefined =>
  App.getLayer(layerId)?.expr?.[prop];

/** Makes all panels rebuild their rows, including the expression editors. */
export function rebuild(): void {
  History.announce({ structure: true, source: "expr-ui" });
  Renderer.request();
}

function put(layer: Layer, prop: string, change: LayerExpression): void {
  layer.expr ??= {};
  const expression = { on: true, text: "", ...layer.expr[prop], ...change };
  layer.expr[prop] = expression;
  if (change.text !== undefined) forgetDeleted(expression);
}

export function close(layerId: string, prop: string): void {
  openEditors.delete(keyOf(layerId, prop));
  rebuild();
}

/** Opens or closes the editor of a property. Adds an expression if the property has none. */
export function toggle(layerId: string, prop: string): void {
  const layer = App.getLayer(layerId);
  if (!layer) return;
  const key = keyOf(layerId, prop);
  if (!layer.expr?.[prop]) {
    const change = { structure: true, source: "expr" };
    App.edit("Thêm biểu thức", () => put(layer, prop, { on: true, text: "value" }), { change });
    openEditors.add(key);
  } else if (!openEditors.delete(key)) openEditors.add(key);
  rebuild();
}

/** Changes an expression. Quick successive changes with `typed` set become one undo step. */
export function change(layerId: string, prop: string, to: LayerExpression, typed = false): void {
  const layer = App.getLayer(layerId);
  if (!layer) return;
  const coalesce = typed ? `expr:${keyOf(layerId, prop)}` : undefined;
  // Don't add `structure: true` to `change`. Panels would then rebuild their rows, and the text field in which the
  // user types the expression would lose the cursor.
  App.edit("Biểu thức", () => put(layer, prop, to), { coalesce, change: { source: "expr" } });
  // Evaluate the expression now, so that the editor shows errors even if the layer isn't visible.
  Anim.value(layer, prop, App.state.time);
  Renderer.request();
}

export function remove(layerId: string, prop: string): void {
  App.edit("Xóa biểu thức", () => {
    const layer = App.getLayer(layerId);
    if (layer?.expr) delete layer.expr[prop];
  });
  recordError(keyOf(layerId, prop), null);
  close(layerId, prop);
}
