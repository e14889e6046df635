/** Drawings that grow when somebody paints beyond their edge. */

import { plugins } from "../../../core/registry";
import { Draw, strokeParts } from "../../../layers/drawing/api";
import { Growth } from "./growth";

const running = new WeakMap<object, Growth>();

function take(layer: { rt: object }): Growth | undefined {
  const growth = running.get(layer.rt);
  running.delete(layer.rt);
  return growth;
}

strokeParts.add({
  id: "growth",
  order: 10,

  begin(layer, { grow }) {
    const growth = grow ? Growth.begin(layer) : null;
    if (growth) running.set(layer.rt, growth);
  },

  end: (edit, step) => take(edit.layer)?.end(edit, step),

  cancel(layer) {
    const growth = take(layer);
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
