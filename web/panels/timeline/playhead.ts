import { App } from "../../core/app";
import { util } from "../../core/util";
import { drawRuler } from "./ruler";
import { trackX } from "./scale";
import type { Timeline } from "./timeline";

/** How near the playhead comes to the right edge before the view moves on, and where it stands then. */
const EDGE = 30;
const LEAD = 40;

/** Shows the current time of the composition that is open now. */
export function movePlayhead(tl: Timeline): void {
  const { time } = App.state;
  const x = trackX(tl, time);
  tl.playhead.style.transform = `translateX(${x}px)`;
  // It lies above the row heads, and must not run across them.
  tl.playhead.classList.toggle("off", x < tl.seen.left - 1);
  tl.timeText.data = util.fmtT(time, App.project.comp.fps);
}

export function refreshPlayhead(tl: Timeline): void {
  if (!tl.hidden) tl.inComp(() => movePlayhead(tl));
}

/** After scrolling, zooming and resizing. */
export function refreshView(tl: Timeline): void {
  if (tl.hidden || !tl.inst.alive) return;
  tl.inComp(() => {
    tl.list.drawSeen();
    drawRuler(tl);
    movePlayhead(tl);
  });
}

/** Keeps the playhead in view while playing, and brings it back when a command has sent it out of sight. */
export function followPlayhead(tl: Timeline, playing: boolean): void {
  const { left, width } = tl.seen;
  const edge = playing ? EDGE : 0;
  const x = (tl.inComp(() => App.state.time) ?? 0) * tl.pps;
  if (x > left + width - edge || x < left) tl.scroll.scrollLeft = Math.max(0, x - LEAD);
}
