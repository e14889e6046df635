/** Enlarges drawings when the user paints beyond their edge. */

import type { Layer } from "../../../core/records";
import { plugins } from "../../../core/registry";
import { Renderer } from "../../../engine/renderer/api";
import { Draw, type PaintOptions, paintHooks } from "../../../layers/drawing/api";
import type { HistoryEntry } from "../../../model/history/api";
import { Growth, paintableBox, widen } from "./growth";

/**
 * For each drawing that has a larger, temporary bitmap during the current brush stroke: the data that are needed to
 * remove this bitmap. The keys are the runtime data (`rt`) of the drawings.
 */
const enlargedDrawings = new WeakMap<object, Growth>();
/**
 * Set if the current brush stroke has enlarged the bitmap of its drawing, otherwise null. Replaces the stroke's undo
 * step by one that also restores the bitmap's former size.
 */
let addGrowthToStep: ((step: HistoryEntry) => HistoryEntry) | null = null;

function removeGrowth(layer: { rt: object }): Growth | undefined {
  const growth = enlargedDrawings.get(layer.rt);
  enlargedDrawings.delete(layer.rt);
  return growth;
}

/**
 * Whether the drawing can be enlarged after the stroke instead of before it. `late` means that the tool changes the
 * bitmap only at the end of the stroke. `isHooked` means that the layer is deformed, for example by puppet pins, and
 * can't show an unfinished stroke outside its bitmap.
 */
const canWait = (layer: Layer, { late }: PaintOptions) => late && !Renderer.isHooked(layer);

paintHooks.add({
  id: "growth",
  order: 10,

  begin(layer, options) {
    addGrowthToStep = null;
    const growth = options.grow && !canWait(layer, options) ? Growth.begin(layer) : null;
    if (growth) enlargedDrawings.set(layer.rt, growth);
  },

  room: (layer, options) => (options.grow && canWait(layer, options) ? paintableBox(layer) : null),

  widen(edit, box) {
    if (!enlargedDrawings.has(edit.layer.rt)) addGrowthToStep = widen(edit, box);
  },

  end(edit, step) {
    const grown = addGrowthToStep?.(step);
    addGrowthToStep = null;
    if (grown) return grown;
    const { rt } = edit.layer;
    // `end` throws an error if there is no memory for the new bitmap. `cancel` then still needs the entry in
    // `enlargedDrawings`, so the entry is deleted only afterwards.
    const ended = enlargedDrawings.get(rt)?.end(edit, step);
    enlargedDrawings.delete(rt);
    return ended;
  },

  cancel(layer) {
    const growth = removeGrowth(layer);
    if (!growth) return;
    growth.putBack(layer);
    Draw.pixelsChanged(layer);
  },
});

plugins.add({
  id: "draw-autogrow",
  name: "Lớp vẽ tự nới khung khi vẽ ra ngoài — v1.17.18",
  description:
    "Lớp vẽ (kể cả lớp tách bằng Ctrl+J / gộp) giữ khung ôm sát, tự nới rộng khi vẽ / tẩy / đổ màu ra ngoài; 1 bước hoàn tác.",
});
