/*
 * Builds the drag plan for trimming several clips at once. The grabbed clip alone determines the
 * snapped change, which is then applied to each clip's times from the press within that clip's own
 * limits, so the clips may end up trimmed by different amounts. Later clips don't move along.
 */
import type { Layer } from "../../../core/records";
import { util } from "../../../core/util";
import type { TimelineView } from "../api";
import { snapper } from "../snap";
import type { DragPlan } from "./drag-edit";
import { putBack, stateOf } from "./held";
import { gapsAround } from "./limits";
import { edgeNote, pointerTime, snapsNow } from "./pointer";
import { earliestEnd, earliestStart, latestEnd, latestStart, setEnd, setStart } from "./trim";

/** Trims all clips of a group by the same amount. A clip that reaches its limit stops there. */
export function trimClips(
  tl: TimelineView,
  press: PointerEvent,
  grabbed: Layer,
  group: Layer[],
  side: "in" | "out",
): DragPlan {
  const { clamp, snapTime } = util;
  const clips = group.map(stateOf);
  const grabbedClip = clips[group.indexOf(grabbed)]!;
  const edge = side === "in" ? grabbedClip.start : grabbedClip.end;
  // The other clips of the group stay obstacles here, because trimming moves only one edge of each
  // clip.
  const gaps = gapsAround(clips, false);
  const snap = snapper(group.map(({ id }) => id));
  const since = pointerTime(tl, press);

  return {
    label: side === "in" ? "Cắt đầu nhiều clip" : "Cắt cuối nhiều clip",
    layer: grabbed,
    step(event) {
      const wanted = edge + since(event);
      const hit = snapsNow(event) ? snap([wanted], tl.pps) : null;
      const delta = snapTime(wanted + (hit?.delta ?? 0)) - edge;
      for (const [i, clip] of clips.entries()) {
        const gap = gaps[i]!;
        if (side === "in") {
          // Dragging starts by 1 s turns a clip from 2 to 6 into 3 to 6, while one from 0 to 1
          // stops at the minimum length.
          setStart(clip, clamp(clip.start + delta, earliestStart(clip, gap), latestStart(clip)));
        } else setEnd(clip, clamp(clip.end + delta, earliestEnd(clip), latestEnd(clip, gap)));
      }
      return { guide: hit?.t ?? null };
    },
    note: () => edgeNote(grabbed, side),
    revert: () => clips.forEach(putBack),
  };
}
