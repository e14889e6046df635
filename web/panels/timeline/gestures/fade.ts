import type { Layer } from "../../../core/records";
import { util } from "../../../core/util";
import type { TimelineView } from "../api";
import type { DragPlan } from "./drag-edit";
import { putBack, stateOf } from "./held";

/** Changes the length of a fade, whose end follows the pointer. */
export function dragFade(tl: TimelineView, layer: Layer, side: "in" | "out"): DragPlan {
  const clip = stateOf(layer);
  const field = side === "in" ? "fadeIn" : "fadeOut";
  const maxLength = clip.dur - (side === "in" ? clip.fadeOut : clip.fadeIn);
  return {
    label: side === "in" ? "Fade in" : "Fade out",
    layer,
    step(event) {
      const t = tl.api.xToTime(event.clientX);
      const length = side === "in" ? t - clip.start : clip.end - t;
      layer[field] = util.clamp(util.snapTime(length), 0, Math.max(0, maxLength));
      return { guide: null };
    },
    note: () => util.fmtT(layer[field]),
    revert: () => putBack(clip),
  };
}
