import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { util } from "../../../core/util";
import { moveKeys } from "../../../model/anim/moving";
import { shortestClip } from "../../../model/project/timing";
import type { RippleContext } from "../../../model/tracks/ripple";
import type { TimelineView } from "../api";
import { snapper } from "../snap";
import type { DragPlan, StepGuides } from "./drag-edit";
import { type HeldClip, hold, putBack } from "./held";
import { type Gap, gapsAround } from "./limits";
import { edgeNote, pointerTime, snapsNow } from "./pointer";

const { clamp } = util;

/** The earliest start that the row and the medium allow: the first frame that shows something of the file. */
export function earliestStart({ start, srcOffset, speed, length }: HeldClip, { lo }: Gap): number {
  const fps = util.fpsOf();
  const opened = Math.ceil((start - srcOffset / speed) * fps - 1e-6) / fps;
  return Math.max(lo, length ? Math.min(start, opened) : 0, 0);
}

/** The latest end that the row and the medium allow. */
export const latestEnd = ({ start, longest }: HeldClip, { hi }: Gap): number =>
  Math.min(hi, util.exactTime(start + longest));

/** The latest start and the earliest end that leave enough of the clip; a shorter one stays as it is. */
export const latestStart = ({ start, end }: HeldClip): number => Math.max(start, end - shortestClip());
export const earliestEnd = ({ start, end }: HeldClip): number => Math.min(end, start + shortestClip());

/** Where the source stands at the start once `cut` seconds of the head are gone. */
function offsetAfter({ srcOffset, speed }: HeldClip, cut: number): number {
  const offset = srcOffset + cut * speed;
  return Math.abs(offset) < 1e-9 ? 0 : offset;
}

/** Cuts or opens the head. What is seen later stays at its time, keyframes too. */
export function setStart(clip: HeldClip, to: number): void {
  const { layer, start, end, dur } = clip;
  layer.start = to;
  layer.dur = to === start ? dur : end - to;
  layer.srcOffset = offsetAfter(clip, to - start);
}

export function setEnd({ layer, start, end, dur }: HeldClip, to: number): void {
  layer.dur = to === end ? dur : to - start;
}

/** Cuts or opens the head while the clip stays where it begins: its content and all later clips follow. */
function slideHead(clip: HeldClip, cut: number, ripple: RippleContext): void {
  const { layer, start, dur } = clip;
  Object.assign(layer, { start, dur: dur - cut, srcOffset: offsetAfter(clip, cut) });
  moveKeys(clip.keys, -cut);
  ripple.apply(-cut);
}

/** How much of the head a rippling trim may cut, and (negative) open. */
function headRange(clip: HeldClip, { hi }: Gap, ripple: RippleContext): [number, number] {
  const content = clip.length ? clip.srcOffset / clip.speed : clip.start;
  const room = ripple.ownRow ? Number.POSITIVE_INFINITY : hi - clip.end;
  return [-Math.min(content, room), Math.min(latestStart(clip) - clip.start, -ripple.minDelta)];
}

export function trimClip(tl: TimelineView, press: PointerEvent, layer: Layer, side: "in" | "out"): DragPlan {
  const clip = hold(layer);
  const [gap] = gapsAround([clip], false) as [Gap];
  const ripple = App.Ripple?.prepare(layer, clip.end) ?? null;
  const movers = side === "out" ? (ripple?.movers.map((mover) => mover.layer.id) ?? []) : [];
  const snap = snapper([layer.id, ...movers]);
  const since = pointerTime(tl, press);

  /** Where the edge wants to be, within its limits, and the guide when it got there. */
  const place = (event: PointerEvent, edge: number, least: number, most: number) => {
    const wanted = edge + since(event);
    const hit = snapsNow(event) ? snap([wanted], tl.pps) : null;
    const to = clamp(util.snapTime(wanted + (hit?.delta ?? 0)), least, most);
    return { to, guide: hit && Math.abs(to - hit.t) < 1e-6 ? hit.t : null };
  };

  const trimIn = (event: PointerEvent): StepGuides => {
    const opens = since(event) < 0;
    if (ripple && !(ripple.closeOnly && opens)) {
      const [least, most] = headRange(clip, gap, ripple);
      const cut = util.snapTime(clip.start + since(event)) - clip.start;
      slideHead(clip, least > most ? 0 : clamp(cut, least, most), ripple);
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
    const most = latestEnd(clip, pushes ? { ...gap, hi: Number.POSITIVE_INFINITY } : gap);
    const least = Math.max(earliestEnd(clip), ripple ? clip.end + ripple.minDelta : 0);
    const { to, guide } = place(event, clip.end, least, most);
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
