/** Enlarges drawings when the user paints beyond their edge. */

import type { Layer } from "../../../core/records";
import { plugins } from "../../../core/registry";
import { Renderer } from "../../../engine/renderer/api";
import { Draw, type PaintOptions, paintHooks } from "../../../layers/drawing/api";
import type { HistoryEntry } from "../../../model/history/api";
import { Growth, paintableBox, widen } from "./growth";

const running = new WeakMap<object, Growth>();
/**
 * Set if a stroke has just enlarged its drawing, otherwise null. Converts the stroke's undo step into one that also
 * restores the drawing's former size.
 */
let addGrowthToStep: ((step: HistoryEntry) => HistoryEntry) | null = null;

function takeGrowth(layer: { rt: object }): Growth | undefined {
  const growth = running.get(layer.rt);
  running.delete(layer.rt);
  return growth;
}

/**
 * Whether the drawing can be enlarged after the stroke instead of before it. A deformed drawing can't show strokes
 * beyond its bitmap, so it must be enlarged first.
 */
const canWait = (layer: Layer, { late }: PaintOptions) => late && !Renderer.isHooked(layer);

paintHooks.add({
  id: "growth",
  order: 10,

  begin(layer, options) {
    addGrowthToStep = null;
    const growth = options.grow && !canWait(layer, options) ? Growth.begin(layer) : null;
    if (growth) running.set(layer.rt, growth);
  },

  room: (layer, options) => (options.grow && canWait(layer, options) ? paintableBox(layer) : null),

  widen(edit, box) {
    if (!running.has(edit.layer.rt)) addGrowthToStep = widen(edit, box);
  },

  end(edit, step) {
    const grown = addGrowthToStep?.(step);
    addGrowthToStep = null;
    return grown ?? takeGrowth(edit.layer)?.end(edit, step);
  },

  cancel(layer) {
    const growth = takeGrowth(layer);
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
