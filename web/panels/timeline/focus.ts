import { App } from "../../core/app";
import { util } from "../../core/util";
import { Engine } from "../../engine/playback/api";
import { Inplace } from "../../model/inplace/api";
import { Project } from "../../model/project/api";
import { mapTime } from "../../model/project/map-time";
import { UI } from "../../ui/api";
import type { DragFollower } from "../../ui/drag";
import { pressSteps, type TimelineSyncApi } from "./api";
import { xToTime } from "./scale";
import { activeComp, type Timeline } from "./timeline";

/**
 * After a press on a timeline has opened its composition, the rows are not redrawn for this many milliseconds, so
 * that the pressed row stays under the pointer.
 */
const SKIP_RENDER_MS = 120;

/** All open timelines, the oldest first. */
export const timelines: Timeline[] = [];

function warnLocked(): void {
  UI.toast(
    `Khung xem đang KHÓA vào bố cục "${Inplace.dispComp().name}": timeline này chỉ để xem / tua. Bỏ khóa (ổ khóa ở khung xem) để sửa.`,
    "warn",
  );
}

/**
 * Used while the viewer is locked to one composition: dragging on the ruler of another composition's timeline moves
 * the playhead of the locked composition.
 */
function scrubFrom(tl: Timeline, press: PointerEvent): DragFollower {
  const move = ({ clientX }: { clientX: number }) => {
    const t = mapTime(tl.inst.compId!, activeComp(), xToTime(tl, clientX));
    if (t !== null) Engine.seek(util.clamp(t - Inplace.off(), 0, Engine.maxTime()));
  };
  const { time } = App.state;
  move(press);
  return {
    move,
    end(how) {
      if (how === "cancel") Engine.seek(time);
    },
  };
}

/**
 * Makes the timeline's composition the edited one, unless the viewer is locked to another composition. `press`: the
 * press in the timeline that has caused this call.
 *
 * Returns false if the press must have its usual effect, and true if it must have none. If the press begins a drag of
 * the playhead, returns the callbacks for this drag.
 */
export function focus(tl: Timeline, press?: PointerEvent): DragFollower | boolean {
  const { inst, api } = tl;
  if (!inst.alive) return false;
  if (!inst.compId || tl.active) {
    App.Timeline = api;
    return false;
  }
  if (App.state.viewerLock) {
    if (!press) return false;
    press.preventDefault();
    if (tl.ruler.contains(press.target as Node)) return scrubFrom(tl, press);
    warnLocked();
    return true;
  }
  const time = mapTime(activeComp(), inst.compId, Inplace.hostTime());
  inst.skipUntil = performance.now() + SKIP_RENDER_MS;
  Project.openComp(inst.compId, { time });
  App.Timeline = api;
  return false;
}

pressSteps.add({ id: "focus", order: 10, press: (tl, event) => focus(tl as Timeline, event) });

/** Returns the timeline that contains the element; without an element, the timeline of the edited composition. */
export const timelineAt = (element?: Element | null): Timeline | undefined =>
  timelines.find((tl) => (element ? tl.body.contains(element) : tl.api === App.Timeline));

export const TimelineSync: TimelineSyncApi = {
  mapTime,
  focus(compId) {
    const tl = timelines.find((one) => one.inst.compId === compId);
    if (tl) focus(tl);
    return Boolean(tl);
  },
  instances: () => timelines.map((tl) => tl.inst),
};
App.TimelineSync = TimelineSync;
