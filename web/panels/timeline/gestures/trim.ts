import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { util } from "../../../core/util";
import { moveKeys } from "../../../model/anim/moving";
import { shortestClip } from "../../../model/project/timing";
import type { RippleContext } from "../../../model/tracks/ripple";
import type { TimelineView } from "../api";
import { snapper } from "../snap";
import type { DragPlan, StepGuides } from "./drag-edit";
import { type ClipBefore, putBack, stateOf } from "./held";
import { type Gap, gapsAround } from "./limits";
import { edgeNote, pointerTime, snapsNow } from "./pointer";

const { clamp } = util;

/**
 * Returns the earliest possible start of a clip. Its neighbour limits it, and so does the beginning of the media
 * file.
 */
export function earliestStart({ start, srcOffset, speed, length }: ClipBefore, { lo }: Gap): number {
  const fps = util.fpsOf();
  const mediaStart = Math.ceil((start - srcOffset / speed) * fps - 1e-6) / fps;
  return Math.max(lo, length ? Math.min(start, mediaStart) : 0, 0);
}

/** Returns the latest possible end of a clip. Its neighbour limits it, and so does the end of the media file. */
export const latestEnd = ({ start, longest }: ClipBefore, { hi }: Gap): number =>
  Math.min(hi, util.exactTime(start + longest));

/**
 * Latest start and earliest end that keep the minimum length. A clip that is already shorter can't be trimmed
 * further.
 */
export const latestStart = ({ start, end }: ClipBefore): number => Math.max(start, end - shortestClip());
export const earliestEnd = ({ start, end }: ClipBefore): number => Math.min(end, start + shortestClip());

/** Returns the source offset after `cut` seconds were removed from the start of the clip. */
function offsetAfter({ srcOffset, speed }: ClipBefore, cut: number): number {
  const offset = srcOffset + cut * speed;
  return Math.abs(offset) < 1e-9 ? 0 : offset;
}

/** Moves the start of a clip. The rest of the clip and its keyframes keep their times. */
export function setStart(clip: ClipBefore, to: number): void {
  const { layer, start, end, dur } = clip;
  layer.start = to;
  layer.dur = to === start ? dur : end - to;
  layer.srcOffset = offsetAfter(clip, to - start);
}

export function setEnd({ layer, start, end, dur }: ClipBefore, to: number): void {
  layer.dur = to === end ? dur : to - start;
}

/**
 * Cuts `cut` seconds off the start of a clip and closes the gap by moving the rest of the clip and the later clips to
 * the left.
 */
function rippleTrimStart(clip: ClipBefore, cut: number, ripple: RippleContext): void {
  const { layer, start, dur } = clip;
  Object.assign(layer, { start, dur: dur - cut, srcOffset: offsetAfter(clip, cut) });
  moveKeys(clip.keys, -cut);
  ripple.apply(-cut);
}

/**
 * The user drags the start of a clip, and later clips move along. Returns the smallest and the largest number of
 * seconds that can be cut off. A negative number makes the clip longer. `gapEnd`: time at which the free space after
 * the clip ends.
 */
function rippleRange(clip: ClipBefore, { hi: gapEnd }: Gap, ripple: RippleContext): [number, number] {
  // At its start, a film can only be lengthened by the part that was cut off there before.
  const hiddenSeconds = clip.length ? clip.srcOffset / clip.speed : clip.start;
  // `ownRow` tells whether the later clips of this row can move. If not, the clip can only grow into the free space
  // after it.
  const spaceAfter = ripple.ownRow ? Number.POSITIVE_INFINITY : gapEnd - clip.end;
  // Later clips can move to the left until they touch other clips. `minDelta` is this distance as a negative number.
  return [-Math.min(hiddenSeconds, spaceAfter), Math.min(latestStart(clip) - clip.start, -ripple.minDelta)];
}

export function trimClip(tl: TimelineView, press: PointerEvent, layer: Layer, side: "in" | "out"): DragPlan {
  const clip = stateOf(layer);
  const [gap] = gapsAround([clip], false) as [Gap];
  const ripple =
    App.Ripple?.prepare(layer, clip.end, { shortened: side === "in" ? layer : undefined }) ?? null;
  const movers = side === "out" ? (ripple?.movers.map((mover) => mover.layer.id) ?? []) : [];
  const snap = snapper([layer.id, ...movers]);
  const since = pointerTime(tl, press);

  /** Returns the new time of an edge within its limits, and the guide if the edge has snapped. */
  const place = (event: PointerEvent, edge: number, earliest: number, latest: number) => {
    const wanted = edge + since(event);
    const hit = snapsNow(event) ? snap([wanted], tl.pps) : null;
    const to = clamp(util.snapTime(wanted + (hit?.delta ?? 0)), earliest, latest);
    return { to, guide: hit && Math.abs(to - hit.t) < 1e-6 ? hit.t : null };
  };

  const trimIn = (event: PointerEvent): StepGuides => {
    const opens = since(event) < 0;
    if (ripple && !(ripple.closeOnly && opens)) {
      const [minCut, maxCut] = rippleRange(clip, gap, ripple);
      const cut = util.snapTime(clip.start + since(event)) - clip.start;
      rippleTrimStart(clip, minCut > maxCut ? 0 : clamp(cut, minCut, maxCut), ripple);
      return { guide: null };
    }
    ripple?.apply(0);
    moveKeys(clip.keys, 0);
    const { to, guide } = place(event, clip.start, earliestStart(clip, gap), latestStart(clip));
    setStart(clip, to);
    return { guide };
  };

  const trimOut = (event: PointerEvent): StepGuides => {
    const pushes = ripple?.ownRow && !ripple.closeOnly;
    const latest = latestEnd(clip, pushes ? { ...gap, hi: Number.POSITIVE_INFINITY } : gap);
    const earliest = Math.max(earliestEnd(clip), ripple ? clip.end + ripple.minDelta : 0);
    const { to, guide } = place(event, clip.end, earliest, latest);
    setEnd(clip, to);
    const moved = util.exactTime(to - clip.end);
    ripple?.apply(ripple.closeOnly ? Math.min(0, moved) : moved);
    return { guide };
  };

  return {
    label: side === "in" ? "Cắt đầu clip" : "Cắt cuối clip",
    layer,
    step: side === "in" ? trimIn : trimOut,
    note: () => edgeNote(layer, side),
    revert() {
      putBack(clip);
      ripple?.apply(0);
    },
  };
}
