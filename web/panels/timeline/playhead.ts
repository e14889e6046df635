import { App } from "../../core/app";
import { util } from "../../core/util";
import { drawRuler } from "./ruler";
import { trackX } from "./scale";
import type { Timeline } from "./timeline";

/**
 * During playback, the timeline scrolls on when the playhead is less than `RIGHT_MARGIN` pixels from the right edge.
 * After that, the playhead is `LEFT_MARGIN` pixels from the left edge.
 */
const RIGHT_MARGIN = 30;
const LEFT_MARGIN = 40;

/** Moves the playhead to the current time of the open composition. */
export function movePlayhead(tl: Timeline): void {
  const { time } = App.state;
  const x = trackX(tl, time);
  tl.playhead.style.transform = `translateX(${x}px)`;
  // The playhead is drawn above the row headers, so hide it where it would cross them.
  tl.playhead.classList.toggle("off", x < tl.seen.left - 1);
  tl.timeText.data = util.fmtT(time, App.project.comp.fps);
}

export function refreshPlayhead(tl: Timeline): void {
  if (!tl.hidden) tl.inComp(() => movePlayhead(tl));
}

/** Updates everything that depends on the visible part, after scrolling, zooming or resizing. */
export function refreshView(tl: Timeline): void {
  if (tl.hidden || !tl.inst.alive) return;
  tl.inComp(() => {
    tl.list.drawSeen();
    drawRuler(tl);
    movePlayhead(tl);
  });
}

/** Scrolls so that the playhead stays visible during playback, or becomes visible after a command has moved it. */
export function followPlayhead(tl: Timeline, playing: boolean): void {
  const { left, width } = tl.seen;
  const edge = playing ? RIGHT_MARGIN : 0;
  const x = (tl.inComp(() => App.state.time) ?? 0) * tl.pps;
  if (x > left + width - edge || x < left) tl.scroll.scrollLeft = Math.max(0, x - LEFT_MARGIN);
}
