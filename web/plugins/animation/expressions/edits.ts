import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { Renderer } from "../../../engine/renderer/api";
import { Anim, type LayerExpression } from "../../../model/anim/api";
import { History } from "../../../model/history/api";
import { record } from "./errors";
import { keyOf } from "./running";

/** The editors that are open, by layer and property. They outlive undo and are never saved. */
const opened = new Set<string>();

export const isOpen = (layerId: string, prop: string): boolean => opened.has(keyOf(layerId, prop));

export const expressionOf = (layerId: string, prop: string): LayerExpression | undefined =>
  App.getLayer(layerId)?.expr?.[prop];

/** Lets all panels build their rows anew, the editors among them. */
export function rebuild(): void {
  History.announce({ structure: true, source: "expr-ui" });
  Renderer.request();
}

function put(layer: Layer, prop: string, change: LayerExpression): void {
  layer.expr ??= {};
  layer.expr[prop] = { on: true, text: "", ...layer.expr[prop], ...change };
}

export function close(layerId: string, prop: string): void {
  opened.delete(keyOf(layerId, prop));
  rebuild();
}

/** Opens or closes the editor of a property, which gets an expression if it has none. */
export function toggle(layerId: string, prop: string): void {
  const layer = App.getLayer(layerId);
  if (!layer) return;
  const key = keyOf(layerId, prop);
  if (!layer.expr?.[prop]) {
    const change = { structure: true, source: "expr" };
    App.edit("Thêm biểu thức", () => put(layer, prop, { on: true, text: "value" }), { change });
    opened.add(key);
  } else if (!opened.delete(key)) opened.add(key);
  rebuild();
}

/** `typed` changes that follow one another quickly become one undo step. */
export function change(layerId: string, prop: string, to: LayerExpression, typed = false): void {
  const layer = App.getLayer(layerId);
  if (!layer) return;
  const coalesce = typed ? `expr:${keyOf(layerId, prop)}` : undefined;
  // The panel keeps its rows, and who types keeps the caret.
  App.edit("Biểu thức", () => put(layer, prop, to), { coalesce, change: { source: "expr" } });
  // The editor can tell at once what is wrong, even when the layer isn't on the picture.
  Anim.value(layer, prop, App.state.time);
  Renderer.request();
}

export function remove(layerId: string, prop: string): void {
  App.edit("Xóa biểu thức", () => {
    const layer = App.getLayer(layerId);
    if (layer?.expr) delete layer.expr[prop];
  });
  record(keyOf(layerId, prop), null);
  close(layerId, prop);
}
