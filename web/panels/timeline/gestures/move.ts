/*
 * Builds the drag plan for moving clips. The clips' times at the press are recorded once, and each
 * step derives one shift for the whole group from them: first snapping, then the start of the
 * timeline, then either a drop target or the free space in the current rows. Times change during
 * the drag, but a change of row waits for `drop`.
 */
import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { util } from "../../../core/util";
import type { TimelineView } from "../api";
import { snapper } from "../snap";
import { type ClipDropTarget, dropClips, findDrop, SAME_ROW } from "./clip-drop";
import type { DragPlan } from "./drag-edit";
import { type ClipBefore, putBack, shift, stateOf } from "./held";
import { gapsAround, withinGaps } from "./limits";
import { pointerTime, snapsNow } from "./pointer";

/** A clip edge counts as snapped if it differs from the guide by less than this many seconds. */
const GUIDE_TOLERANCE = 1e-6;

const none: readonly string[] = [];

/** Moves clips in time. Clips that are all in one row can also move to another row. */
export function moveClips(tl: TimelineView, press: PointerEvent, grabbed: Layer, group: Layer[]): DragPlan {
  const clips = group.map(stateOf);
  const ids = group.map(({ id }) => id);
  const grabbedClip = clips[group.indexOf(grabbed)] as ClipBefore;
  const earliest = Math.min(...clips.map(({ start }) => start));
  const oneRow = clips.every(({ layer }) => layer.row === grabbed.row);
  // All dragged clips shift by the same amount, so they are no obstacles to each other.
  const gaps = gapsAround(clips, true);
  const snap = snapper(ids);
  const since = pointerTime(tl, press);
  let target: ClipDropTarget = SAME_ROW;

  const show = (event: PointerEvent | null) => {
    const leaves = event !== null && target.kind !== "same";
    tl.dragUI = { ids: leaves ? ids : none, dy: leaves ? event.clientY - press.clientY : 0 };
  };

  return {
    label: "Dời clip",
    layer: grabbed,
    step(event) {
      const wanted = grabbedClip.start + since(event);
      const hit = snapsNow(event) ? snap([wanted, wanted + grabbedClip.dur], tl.pps) : null;
      // No clip may start before 0, so the earliest one limits the group. With starts at 1 and 4,
      // dragging the second clip by -3 gives max(1 - 4, -1) = -1.
      let delta = Math.max(util.snapTime(wanted + (hit?.delta ?? 0)) - grabbedClip.start, -earliest);
      target = oneRow ? findDrop(tl, event, clips, delta, grabbed.row!, press.clientY) : SAME_ROW;
      if (target.kind === "same") delta = withinGaps(clips, gaps, delta);
      for (const clip of clips) shift(clip, delta);
      show(event);
      // The limits may have kept the clip away from the snapped time, so the guide shows only if
      // an edge really lies there.
      const edges = [grabbedClip.start + delta, grabbedClip.end + delta];
      const guide = hit && edges.some((t) => Math.abs(t - hit.t) < GUIDE_TOLERANCE) ? hit.t : null;
      return { guide, drop: target.kind === "same" ? null : target };
    },
    note: () => util.fmtT(grabbed.start),
    revert: () => clips.forEach(putBack),
    drop() {
      if (target.kind === "same") return;
      dropClips(
        group.filter((layer) => App.project.layers.includes(layer)),
        target,
      );
    },
    done: () => show(null),
  };
}
