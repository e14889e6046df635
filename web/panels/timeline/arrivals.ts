import { App } from "../../core/app";
import type { Layer } from "../../core/records";
import { dragNumber } from "../../ui/drag";
import { type TimelineView, timelineParts } from "./api";
import { seenWidth } from "./scale";
import { START_PPS } from "./timeline";

/** What the timeline shows: its composition, the ids of its clips and when the last one ends. */
interface Known {
  comp: string;
  clips: ReadonlySet<string>;
  end: number;
}

const look = (tl: TimelineView): Known =>
  tl.inComp(() => ({
    comp: App.project.comp.id,
    clips: new Set(App.project.layers.map(({ id }) => id)),
    end: Math.max(0, ...App.project.layers.map(({ start, dur }) => start + dur)),
  })) ?? { comp: "", clips: new Set(), end: 0 };

/** Whether new clips are out of sight. Who saw the whole film goes on seeing all of it, others see something new. */
function outOfSight(tl: TimelineView, clips: readonly Layer[], before: Known): boolean {
  const from = tl.scroll.scrollLeft / tl.pps;
  const to = from + seenWidth(tl) / tl.pps;
  const whole = from <= 0 && before.end <= to;
  return clips.some(({ start, dur }) => start >= to || start + dur <= from || (whole && start + dur > to));
}

/** Brings the row of a clip into view. */
function reveal(tl: TimelineView, { row }: Layer): void {
  const el = tl.api.rowEls().find((one) => one.dataset["row"] === row);
  el?.scrollIntoView({ block: "nearest", inline: "nearest" });
}

/** A timeline shows the whole film when it is opened, and whatever is added out of sight. */
timelineParts.add({
  id: "arrivals",
  order: 50,
  attach(tl) {
    let known = look(tl);
    let opened = false;
    let due = false;

    const check = () => {
      due = false;
      if (!tl.inst.alive || tl.inst.stale || seenWidth(tl) <= 0) return;
      const before = known;
      known = look(tl);
      const added = tl.inComp(() => App.project.layers.filter(({ id }) => !before.clips.has(id))) ?? [];
      const other = before.comp !== known.comp;
      if (opened) tl.api.fit();
      else if (!other && added[0]) {
        if (outOfSight(tl, added, before)) tl.api.fit();
        reveal(tl, added[0]);
      }
      opened = false;
    };
    /** Several changes in a row are looked at once, when the rows have been drawn. */
    const schedule = () => {
      if (!due) requestAnimationFrame(() => setTimeout(check));
      due = true;
    };
    tl.on("project:loaded", () => {
      opened = true;
      schedule();
    });
    tl.on("project:changed", ({ structure, restored, reset }) => {
      if (restored || reset) known = look(tl);
      // What fitted the film before means nothing to an empty one.
      if (reset && !known.clips.size) {
        tl.api.setPps(START_PPS);
        tl.scroll.scrollLeft = 0;
      } else if (structure && !dragNumber()) schedule();
    });
  },
});
